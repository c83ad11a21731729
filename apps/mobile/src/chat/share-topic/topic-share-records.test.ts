/*
 * Checks which messages of a group reach a shared picture and what becomes of their attachments,
 * with and without a way to resolve them.
 */
import type { BotGroupAttachment, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { expect, test } from 'vitest'
import { topicShareRecords } from './topic-share-records'

/**
 * Without an address of its own, so a `uri` in the results can only have come from `resolve`.
 */
const picture: BotGroupAttachment = {
  ...{ id: 'p1', name: 'bed.png', category: 'image', mimeType: 'image/png', size: 9, url: null, path: null },
}
const said = (message: Partial<BotGroupMessage>) =>
  ({ kind: 'message', content: '', authorKind: 'user', attachments: [], ...message }) as BotGroupMessage
const copy = (status: 'available' | 'deleted') => ({ status, content: 'From the thread', attachments: [picture] })

test('the picture of a group shows what can be read, in the colours of who said it', async () => {
  // Three of five remain: m2 is deleted, and so is the thread copy that m5 carries. For m4 the
  // words and attachments come from its copy, as its own content is empty.
  const messages = [
    said({ id: 'm1', content: 'Mine', isSelf: true }),
    said({ id: 'm2', content: 'Gone', deleted: true }),
    said({ id: 'm3', content: 'Grace said', attachments: [picture, { ...picture, id: 'lost', name: 'lost.png' }] }),
    said({ id: 'm4', authorKind: 'bot', threadShare: copy('available') as BotGroupMessage['threadShare'] }),
    said({ id: 'm5', authorKind: 'bot', threadShare: copy('deleted') as BotGroupMessage['threadShare'] }),
  ]
  // One attachment fails on purpose: it has to stay in m3 by its name, without failing the whole.
  const resolve = async (id: string) => {
    if (id === 'lost') throw new Error('gone')
    return { ...picture, url: 'https://chat.example/p1' }
  }
  const { signal } = new AbortController()
  const shown = await topicShareRecords(messages, resolve, signal)
  const found = { kind: 'image', name: 'bed.png', uri: 'https://chat.example/p1' }
  expect(shown.messages).toEqual([
    { clientId: 'm1', kind: 'user', ownUserBubble: true, body: 'Mine', attachments: [] },
    { clientId: 'm3', kind: 'user', body: 'Grace said', attachments: [found, { kind: 'image', name: 'lost.png' }] },
    { clientId: 'm4', kind: 'assistant', body: 'From the thread', attachments: [found] },
  ])
  // The slice holds m3 alone. With no resolver nothing is asked for, so no picture is collected.
  const byName = await topicShareRecords(messages.slice(2, 3), undefined, signal)
  expect([byName.pictures.size, byName.messages[0]?.attachments?.[0]]).toEqual([0, { kind: 'image', name: 'bed.png' }])
})
