/*
 * Checks how a message becomes a quote and how that quote is shown later, then how the store of
 * pending quotes clears one. The first two tests call pure functions; the last goes through the
 * shared store under the key "talk" and leaves it empty again.
 */
import { expect, test } from 'vitest'
import {
  clearSentCompanionReplyQuote,
  getPendingCompanionReplyQuote,
  setPendingCompanionReplyQuote,
} from '@/sessions/composer/quotes/pending-reply-quotes'
import { companionReplyQuoteDisplay, companionReplyQuoteFor } from './reply-quotes'

/**
 * The extra fields are spread last, so a case can replace the source itself. The cast lets so bare
 * an object pass for a whole message.
 */
const message = (kind: string, body: string, more: object = {}) =>
  ({ kind, body, source: { clientId: 'c', id: 'i' }, ...more }) as never
/**
 * The first name is empty on purpose: it is skipped, so the quote names bed.png and counts 2
 * files, not 3.
 */
const files = { attachments: [{ name: '' }, { name: 'bed.png' }, { name: 'list.txt' }] }
const names = { companion: 'Fern', owner: 'You' }

test.each([
  ['what was said', message('assistant', ' Hello \n there '), 'Hello there'],
  ['a long text, cut', message('user', 'x'.repeat(281)), `${'x'.repeat(279)}…`],
  ['files without words', message('user', '', files), 'bed.png'],
  ['work', message('tool', 'ls'), undefined],
  ['a message without a name', message('user', 'Hi', { source: { clientId: '', id: 'i' } }), undefined],
])('a quote of %s', (_, quoted, excerpt) => {
  // The optional chaining turns a refused quote, which is null, into the undefined that the table
  // expects.
  expect(companionReplyQuoteFor(quoted)?.excerpt).toBe(excerpt)
})

test('a quote shows the message as it is, and what was kept once that is gone', () => {
  const quote = { clientId: 'c', role: 'assistant' as const, excerpt: 'kept' }
  expect(companionReplyQuoteDisplay(quote, null, names)).toMatchObject({ state: 'snapshot', excerpt: 'kept' })
  expect(companionReplyQuoteDisplay(quote, message('assistant', 'now', files), names)).toEqual({
    ...{ state: 'live', authorName: 'Fern', excerpt: 'now', attachmentCount: 2, attachmentName: 'bed.png' },
  })
})

test('a quote chosen while another one is being sent stays', () => {
  const quote = () => ({ clientId: 'c', role: 'user' as const, excerpt: 'Hi' })
  // Both have the same content and differ only as objects, so clearing has to go by identity for
  // the newer one to survive.
  const [sent, newer] = [quote(), quote()]
  setPendingCompanionReplyQuote('talk', newer)
  clearSentCompanionReplyQuote('talk', sent)
  expect(getPendingCompanionReplyQuote('talk')).toBe(newer)
  clearSentCompanionReplyQuote('talk', newer)
  expect(getPendingCompanionReplyQuote('talk')).toBeNull()
})
