/*
 * Pins down how recipient lists are split and labelled, and how many chips fit on one line.
 */
import { expect, test } from 'vitest'
import { fitWispCardRecipients, wispCardRecipients } from './card-recipients.ts'

test.each([
  ['"Field, Rosa" <rosa@seeds.example>, fern@garden.example', ['Field, Rosa', 'fern@garden.example']],
  ['Fern (the plant, green) <fern@garden.example>;; ', ['Fern (the plant, green)']],
  ['"A \\"B\\" C" <a@b.example>', ['A "B" C']],
  ['', []],
])('%s names %j', (text, labels) => {
  expect(wispCardRecipients(text).map(({ label }) => label)).toEqual(labels)
})

test('the widest list gives way first, and what is free again goes to the next', () => {
  const groups = [
    { label: 20, chips: [50, 60, 70], more: [10, 13, 16, 19] },
    { label: 20, chips: [40], more: [10, 13] },
    { label: 20, chips: [], more: [10] },
  ]
  // Everything shown needs 310, nothing 114. From there the first list's chip would make 165, the
  // second's makes 141.
  expect(fitWispCardRecipients(150, groups)).toEqual([0, 1, 0])
  expect(fitWispCardRecipients(1_000, groups)).toEqual([3, 1, 0])
})
