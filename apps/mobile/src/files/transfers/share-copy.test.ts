/*
 * Checks that titles become single file names which fit into 255 bytes.
 */
import { expect, test } from 'vitest'
import { shareFileName } from './share-copy'

test.each([
  ['../../secret', '.._.._secret'],
  ['..', 'file'],
  ['  ', 'file'],
  ['100% done.txt', '100% done.txt'],
])('%j is shared as %s', (title, name) => expect(shareFileName(title)).toBe(name))

test('a name too long for Android keeps its ending', () => {
  // At three bytes each, 200 characters make 600 bytes, so the cut must happen.
  const name = shareFileName(`${'胡'.repeat(200)}.pdf`)
  expect(new TextEncoder().encode(name).length).toBeLessThanOrEqual(255)
  expect(name.endsWith('胡.pdf')).toBe(true)
})
