/*
 * Checks the plain text shown for a mixed list of tokens, with quotes at both ends.
 */
import { expect, test } from 'vitest'
import { type SentInlineToken, sentInlineTokensDisplayText } from './sent-inline-tokens'

test('a quote stands on lines of its own in a text without pieces', () => {
  const tokens: SentInlineToken[] = [
    { kind: 'quote', quote: { text: 'first' } },
    { kind: 'slash', text: '/plan' },
    { kind: 'text', text: ' see ' },
    { kind: 'pasted', text: 'a\nb', display: 'Pasted text (2 lines)' },
    { kind: 'quote', quote: { text: 'last\n' } },
  ]
  // The last quote ends in a line break already, and the trimming at the end removes it.
  expect(sentInlineTokensDisplayText(tokens)).toBe('first\n/plan see Pasted text (2 lines)\nlast')
})
