/*
 * Checks where long texts are cut and what can be shown of unfinished JSON.
 */
import { expect, test } from 'vitest'
import { extractJsonStringFieldSnapshot, takeRefinementContextTail, truncateRefinementReply } from './refinement-text'

test('a long message keeps both ends', () => {
  // Three of the ten characters go to the gap; the other seven split into 3 and 4.
  expect(truncateRefinementReply('abcdefghijklmnop', 10)).toBe('abc\n…\nmnop')
  expect(truncateRefinementReply('abcdefghijklmnop', 3)).toBe('abc')
  expect(takeRefinementContextTail('a\r\nb', 2)).toBe('\nb')
  expect(takeRefinementContextTail('a\r\nb', 0)).toBe('')
})

// Half an escape is held back. An opened but empty string gives null, a closed one ''.
test.each([
  ['{"text":"Hel', 'Hel'],
  ['{"text": "a\\"b","more":1}', 'a"b'],
  ['{"text":"x\\u00', 'x'],
  ['{"text":"ab\\', 'ab'],
  ['{"text":"', null],
  ['{"text":""}', ''],
  ['{"other":"x"}', null],
])('of %s so much can be shown', (json, shown) => {
  expect(extractJsonStringFieldSnapshot(json, 'text')).toBe(shown)
})
