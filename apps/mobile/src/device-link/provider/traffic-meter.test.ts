/*
 * Compares `utf8Length` with `TextEncoder`, which turns a lone surrogate into a three-byte
 * replacement character.
 */
import { expect, test } from 'vitest'
import { utf8Length } from './traffic-meter'

test('bytes are counted as they travel', () => {
  for (const text of ['a€😀', '\ud800x', 'é\ud83d', '']) {
    expect(utf8Length(text), text).toBe(new TextEncoder().encode(text).length)
  }
})
