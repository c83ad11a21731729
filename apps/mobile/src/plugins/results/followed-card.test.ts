/*
 * Runs `readFollowedCard` over small maps of cards held in memory, to check that a chain of
 * replacements ends at its last card and that a circle, another draft or a missing card rejects.
 */
import { expect, test } from 'vitest'
import { CARD_ACTIONS, readFollowedCard } from './followed-card'

const FIELDS = ['to', 'cc', 'bcc', 'subject', 'body'].map((name) => ({ name, label: name, value: '' }))
const draft = (supersededBy?: string, draftId = 'draft') => {
  const texts = { from: '', fromLabel: '', status: '', sendLabel: '' }
  const mail = {
    accountId: 'ada',
    draftId,
    key: 'a'.repeat(36),
    state: 'draft',
    attachments: [],
    fields: FIELDS,
    ...texts,
  }
  const data = { pluginId: 'mail', mail: { ...mail, ...(supersededBy && { supersededBy }) } }
  return [{ id: 'actions', primitive: CARD_ACTIONS, fallbackMarkdown: '', data }]
}
/**
 * An id absent from the map reads as no blocks. With only `a` pointing to `b`, the step to `b`
 * finds no mail to match and the result is `'nowhere'`.
 */
const follow = (cards: Record<string, ReturnType<typeof draft>>) =>
  readFollowedCard('a', async (callId) => cards[callId] ?? []).then(
    ({ callId }) => callId,
    () => 'nowhere',
  )

test('a mail that was written anew is found at its newest card, and nowhere else', async () => {
  expect(await follow({ a: draft('b'), b: draft('c'), c: draft() })).toBe('c')
  expect(await follow({ a: draft('b'), b: draft('a') })).toBe('nowhere')
  expect(await follow({ a: draft('b'), b: draft(undefined, 'another') })).toBe('nowhere')
  expect(await follow({ a: draft('b') })).toBe('nowhere')
})
