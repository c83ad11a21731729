/*
 * Checks the precedence between special names, extensions and MIME types.
 */
import { expect, test } from 'vitest'
import { getFileVisualKind } from './file-visual-kind'

// The JPG row carries a contradicting type to show that the extension wins; the export rows have
// no extension, so their type decides.
test.each([
  ['src\\Makefile', '', 'code'],
  ['CMakeLists.txt', '', 'code'],
  ['.env.local', '', 'code'],
  ['README', '', 'text'],
  ['photo.JPG', 'text/plain', 'image'],
  ['export', 'text/plain; charset=utf-8', 'text'],
  ['export', 'application/vnd.ms-excel', 'sheet'],
  ['export', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'document'],
  ['export', 'application/octet-stream', 'file'],
])('%s (%s) is drawn as %s', (name, mimeType, kind) => {
  expect(getFileVisualKind({ name, mimeType })).toBe(kind)
})
