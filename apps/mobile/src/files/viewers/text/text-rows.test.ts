/*
 * Checks how `textRows` cuts text into rows and blocks, and how lines map to rows.
 */
import { expect, test } from 'vitest'
import { textRows } from './text-rows'

test('a line is found again below lines that take several rows', () => {
  const long = 'x'.repeat(1_000)
  const { blocks, rowOfLine, lineCount } = textRows(`one\n${long}\nthree\n`)
  expect(lineCount).toBe(3)
  // At 400 columns the long line takes three rows, so 1 + 3 + 1 = 5, with blanks in the numbers
  // for continued rows.
  expect(blocks[0]).toMatchObject({ rowCount: 5, numbers: '1\n2\n\n\n3' })
  expect([1, 2, 3, 99].map(rowOfLine)).toEqual([0, 1, 4, 4])
})

test('every row of a long text is in exactly one block', () => {
  const lines = Array.from({ length: 5_000 }, (_, at) => (at % 50 === 40 ? '' : `line ${at}`))
  const { blocks } = textRows(lines.join('\n'))
  expect(blocks.map(({ text }) => text).join('\n')).toBe(lines.join('\n'))
  let next = 0
  for (const { firstRow, rowCount } of blocks) {
    expect(firstRow).toBe(next)
    next += rowCount
  }
})

test('a program of one line is cut into rows, and Chinese letters count for two', () => {
  expect(textRows('a'.repeat(1_000_000)).columns).toBe(400)
  // Three letters make 6, the tab brings it to 8, and `ok` to 10.
  expect(textRows('胡萝卜\tok').columns).toBe(10)
})
