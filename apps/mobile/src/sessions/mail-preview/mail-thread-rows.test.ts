/*
 * Writes the rows as one line of text, a mail by its id and a gap by the number of mails it hides,
 * in brackets, so that a whole thread compares as a string.
 */
import { expect, test } from 'vitest'
import { mailThreadRows } from './mail-thread-rows'

const thread = (length: number) =>
  Array.from({ length }, (_, at) => ({
    ...{ messageId: String(at + 1), url: '', from: '', date: '', subject: '', snippet: '' },
  }))
const drawn = (length: number, opened: number, revealed: string[] = []) =>
  mailThreadRows(thread(length), String(opened), new Set(revealed))
    .map((row) => (row.type === 'gap' ? `(${row.hidden.length})` : row.summary.messageId))
    .join(' ')

// Seven mails opened at 4 leave no gap: 2 to 6 are near the opened one, and 1, 6 and 7 are edges.
test.each([
  [10, 10, '1 (6) 8 9 10'],
  [6, 6, '1 2 3 4 5 6'],
  [7, 4, '1 2 3 4 5 6 7'],
  [20, 10, '1 (6) 8 9 10 11 12 (6) 19 20'],
])('%i mails, opened at %i', (length, opened, expected) => {
  expect(drawn(length, opened)).toBe(expected)
})

test('what was asked for stays', () => {
  expect(drawn(10, 10, ['2', '3', '4', '5', '6', '7'])).toBe('1 2 3 4 5 6 7 8 9 10')
})
