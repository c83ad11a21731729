/*
 * Pins down how paths are sorted into preview kinds and how byte counts are written, mostly at the
 * edges.
 */
import { expect, test } from 'vitest'
import { formatByteSize, remoteFilePreviewKind } from './preview-kinds'

test.each([
  ['src/', 'unknown'],
  ['docs.old/', 'binary'],
  ['Dockerfile', 'text'],
  ['README', 'unknown'],
  ['.bashrc', 'binary'],
  ['app/.env.local', 'text'],
  ['C:\\work\\Report.PDF', 'pdf'],
  ['Slides.PPTX', 'office'],
  ['diagram.drawio.svg', 'drawio'],
  ['archive.tar.gz', 'binary'],
  ['  ', 'unknown'],
])('%j is read as %s', (path, kind) => expect(remoteFilePreviewKind(path)).toBe(kind))

test('sizes move on to the next unit before they would read 1024', () => {
  // 1,048,575 bytes would round to "1024.0 KB" and so become "1.0 MB", while 5e13 stays in GB for
  // want of a larger unit.
  expect([0, -1, Number.NaN, 1023, 1024, 1_048_575, 5e13].map(formatByteSize)).toEqual([
    ...['', '', '', '1023 B', '1.0 KB', '1.0 MB', '46566.1 GB'],
  ])
})
