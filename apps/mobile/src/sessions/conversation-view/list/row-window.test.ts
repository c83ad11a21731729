/*
 * Checks that a window grown too long is cut only when shrinking is allowed.
 */
import { expect, test } from 'vitest'
import { drawnRows, nextWindow, RowPlaces } from './row-window'

test('who reads on through a long history does not drag all of it along', () => {
  const rows = Array.from({ length: 1000 }, (_, index) => ({ key: `r${index}` }))
  const places = new RowPlaces(rows, new Map(rows.map(({ key }) => [key, 100])))
  const all = { first: null, last: null }
  expect(nextWindow(places, all, 20_000, 500, false)).toBe(all)
  // Two screens of 500 each way reach from 19,000 to 21,500: rows 190 to 215, with 19,000 above
  // and 78,400 below.
  const { rows: drawn, above, below } = drawnRows(places, nextWindow(places, all, 20_000, 500, true))
  expect(drawn.length).toBeLessThan(30)
  expect(above + drawn.length * 100 + below).toBe(100_000)
  expect(above).toBeLessThanOrEqual(19_500)
})
