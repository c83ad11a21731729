/*
 * Compares compareNames with the system's collator over all pairs of 300 generated names, then
 * sorts a small fixed list.
 */
import { expect, test } from 'vitest'
import { compareNames } from './name-order'

test('names stand in the order of the system’s collator, numbers by their value', () => {
  const parts = ['IMG_', 'img_', '0', '00', '1', '2', '10', '٣', 'é', 'e', '.', '-', '\u0301', ' ']
  let seed = 7
  const pick = () => {
    // The fixed seed yields the same names on each run: 7 * 48271 = 337897 picks parts[7] first.
    seed = (seed * 48_271) % 2_147_483_647
    return parts[seed % parts.length]
  }
  const names = Array.from({ length: 300 }, () => [pick(), pick(), pick(), pick(), pick()].join(''))
  const collator = new Intl.Collator(undefined, { numeric: true, sensitivity: 'base' })
  const wrong = names.flatMap((a) =>
    names.filter((b) => Math.sign(compareNames(a, b)) !== Math.sign(collator.compare(a, b))).map((b) => [a, b]),
  )
  expect(wrong).toEqual([])
  // "b10" and "b010" compare as equal, so the stable sort keeps their given order.
  expect(['b10', 'B9', 'a', 'b010', 'b002'].sort(compareNames)).toEqual(['a', 'b002', 'B9', 'b10', 'b010'])
})
