/*
 * Checks how links to sessions become context for an agent, from finding them in a text to fitting
 * what they point to into the message and token budgets. A fake invoke function plays the source
 * and target computers and pages through 60 generated messages per session. The last test swaps in
 * versions of it that fail on one channel, to tell failures that strip the context from those that
 * reject.
 */
import { HOST } from 'tamber-shared/channels'
import { describe, expect, test } from 'vitest'
import { buildQueuedTextMessage } from '../../composer/queue/queued-text-message'
import {
  estimateMobileReferenceTokens,
  fitMessagesToTokenBudget,
  MAX_MOBILE_REFERENCE_PAYLOAD_TOKENS,
  serializeMobileSessionReferencePayload,
  sliceTailToTokenBudget,
} from './session-reference-budget'
import type { SourceInvoke } from './session-reference-types'
import {
  extractMobileSessionReferences,
  prepareMobileQueuedSessionReferences,
  resolveMobileSessionReferences,
} from './session-references'

/** A computer whose sessions have 60 messages each; `texts` says what stands in them. */
function computer(textOf: (sessionId: string, index: number) => string = (_id, index) => `message ${index}`) {
  const rowsOf = (sessionId: string) =>
    Array.from({ length: 60 }, (_, index) => ({
      id: `r${index}`,
      rowid: index + 1,
      sessionId,
      clientId: `c${index}`,
      role: index % 2 ? 'assistant' : 'user',
      content: textOf(sessionId, index),
      createdAt: 1_000 + index,
    }))
  const invoke: SourceInvoke = async (_deviceId, channel, [first, clientId]) => {
    if (channel === HOST.sessionReferenceCapability.channel) return { supported: true, version: 1 }
    if (channel === HOST.getSession.channel) return { id: first, title: 'Garden' }
    if (channel === 'local-db:messages:around-client-id')
      return rowsOf(String(first)).filter((row) => row.clientId === clientId)
    const { sessionId, order, limit, cursor } = first as { sessionId: string; order: string; limit: number } & {
      cursor: { createdAt: number } | null
    }
    const rows = rowsOf(sessionId)
    // The cursor carries the createdAt of the last row handed out, and the comparison is strict,
    // so that row is not repeated; no row is lost, since createdAt differs for each. reverse works
    // in place, but on an array that rowsOf built for this call.
    const wanted = (order === 'desc' ? rows.reverse() : rows).filter(
      ({ createdAt }) => !cursor || (order === 'desc' ? createdAt < cursor.createdAt : createdAt > cursor.createdAt),
    )
    const items = wanted.slice(0, limit)
    const { createdAt, id, rowid } = items.at(-1) ?? { createdAt: 0, id: '', rowid: 1 }
    return { items, hasMore: wanted.length > items.length, nextCursor: { createdAt, id, rowid } }
  }
  return invoke
}
const link = (sessionId: string) => ({ sessionId, deviceId: 'desk' })

test('several links share the budgets, and the last ones get what the first ones leave', async () => {
  const invoke = computer((sessionId, index) => (sessionId === 'long' ? '长'.repeat(3_000) : `short ${index}`))
  const contexts = await resolveMobileSessionReferences(['long', 'short'].map(link), invoke)
  // With two links the first may take 10 of the 20 messages, but the token budget lets only 2 of
  // its long ones through. The other 18 then go to the second link, which has no one left to share
  // with.
  expect(contexts.map(({ messageCount, truncated }) => [messageCount, truncated])).toEqual([
    [2, true],
    [18, true],
  ])
  const payload = serializeMobileSessionReferencePayload(contexts)
  expect(estimateMobileReferenceTokens(payload)).toBeLessThanOrEqual(MAX_MOBILE_REFERENCE_PAYLOAD_TOKENS)
})

test('a link to a message shows what stood around it', async () => {
  const [context] = await resolveMobileSessionReferences([{ ...link('s'), messageClientId: 'c30' }], computer())
  const contents = context?.messages.map(({ content }) => Number(content.split(' ')[1]))
  // Of the 20 messages, 9 stand before c30 and 10 after it, which gives 21 to 40.
  expect(contents).toEqual(Array.from({ length: 20 }, (_, at) => 21 + at))
  expect(context).toMatchObject({ range: 'around-anchor', truncated: true })
})

describe('shortening', () => {
  // Four ASCII letters cost one token, a Japanese character one each, and the ellipsis one. So
  // abcdefghi at 2 tokens keeps the ellipsis and fghi.
  test.each([
    ['', 5, ''],
    ['abcdefgh', 2, 'abcdefgh'],
    ['abcdefghi', 2, '…fghi'],
    ['水をやる花', 3, '…る花'],
    ['anything', 1, '…'],
  ])('%j to %i tokens', (text, budget, expected) => expect(sliceTailToTokenBudget(text, budget)).toBe(expected))

  test('goes outward from the linked message', () => {
    const window = ['1111', '2222', '3333', '4444'].map((content) => ({ role: 'user' as const, content }))
    // Each text costs one token. With index 1 as the anchor and 3 tokens, both neighbours fit and
    // 4444 does not.
    const fitted = fitMessagesToTokenBudget(window, 3, 1)
    expect(fitted).toMatchObject({ messages: window.slice(0, 3), anchorAt: 1, truncated: true })
  })
})

test('the text goes out alone where a source cannot be read or the target takes no context', async () => {
  const item = buildQueuedTextMessage(
    {},
    'See zephyn://session/s1, zephyn://session/s1 and zephyn://session/s2?message=m',
  )
  expect(extractMobileSessionReferences(item.text, (id) => (id === 's1' ? 'desk' : null))).toEqual([
    { sessionId: 's1', deviceId: 'desk' },
    { sessionId: 's2', messageClientId: 'm' },
  ])
  // The empty entry in sessionRefs would still be there if the side channels were not stripped, so
  // equality with item shows that they are gone.
  const prepare = (invoke: SourceInvoke) =>
    prepareMobileQueuedSessionReferences({ ...item, sessionRefs: [{}] }, invoke, () => 'desk', 'target')
  const failing =
    (channel: string, code: string): SourceInvoke =>
    async (...call) => {
      if (call[1] === channel) throw Object.assign(new Error('no'), { code })
      return computer()(...call)
    }
  expect(await prepare(failing(HOST.getSession.channel, 'DEVICE_OFFLINE'))).toEqual(item)
  expect(await prepare(failing(HOST.sessionReferenceCapability.channel, 'CHANNEL_NOT_ALLOWED'))).toEqual(item)
  // Out of reach is no answer: the input waits.
  await expect(prepare(failing(HOST.sessionReferenceCapability.channel, 'DEVICE_OFFLINE'))).rejects.toThrow('OFFLINE')
})
