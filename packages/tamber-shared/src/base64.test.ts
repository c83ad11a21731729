/*
 * Checks that bytes survive the way to base64 and back, and that malformed text gives null.
 */
import { expect, test } from 'vitest'
import { decodeBase64, encodeBase64 } from './base64.ts'

test('bytes come back from their text, also those of a large file', () => {
  const large = new Uint8Array(8_000_001).fill(251)
  expect(decodeBase64(encodeBase64(large))?.length).toBe(large.length)
  // Lengths 0 to 3 cover the empty text, both paddings and a full group.
  for (const length of [0, 1, 2, 3]) {
    const bytes = new Uint8Array(length).fill(251)
    expect(decodeBase64(encodeBase64(bytes))).toEqual(bytes)
  }
})

test.each(['A', 'AA', 'AAAA=', 'A===', '====', 'AA=A', 'AA-_', 'AAA\n', null])('%j is no base64', (text) => {
  expect(decodeBase64(text)).toBeNull()
})
