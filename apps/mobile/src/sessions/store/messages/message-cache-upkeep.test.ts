/*
 * Runs the upkeep of the disk copy against a real store, a cache made of stubs and a clock moved
 * by hand. Rows reach the store from the cache through a restore, and go the other way through
 * noted rows, either after a delay or when the screen closes. Each test checks one of these
 * directions by the store's rows or by the list of what was written.
 */
import { expect, test } from 'vitest'
import { settle } from '@/lib/manual-clock'
import { readMessageStreaming } from '../../conversation/messages/message-base'
import { createTestStore, row, rows } from '../store-fixtures'
import { MessageCacheUpkeep, type OpenConversation, type SessionMessageCache } from './message-cache-upkeep'
import type { RemoteMessage } from './message-identity'

/**
 * Builds one opened session with everything around it. Both ways of writing to the cache add to
 * the same list, so its length and order show every write, whichever call made it.
 */
function open(stored: RemoteMessage[] = []) {
  const { store, clock } = createTestStore()
  const written: (readonly RemoteMessage[])[] = []
  let isOwnerCurrent = true
  const cache: SessionMessageCache = {
    captureSessionMessageCacheWriteAuthority: (deviceId, sessionId) => ({ deviceId, sessionId }) as never,
    isSessionMessageCacheWriteAuthorityCurrent: () => isOwnerCurrent,
    getCachedSessionMessages: async () => stored,
    // Pushing returns the new length, which is at least 1, so the stub records the rows and
    // reports success at once.
    cacheSessionMessagesIfCurrent: async (_authority, next) => written.push(next) > 0,
    replaceCachedSessionMessages: async (_deviceId, _sessionId, next) => written.push(next) > 0,
  }
  const upkeep = new MessageCacheUpkeep(store, cache, clock)
  const shown: OpenConversation = { deviceId: 'desk', sessionId: 's', retention: 'regular' }
  store.enterSessionMessageDetail('s')
  const signOut = () => {
    isOwnerCurrent = false
  }
  return { store, clock, upkeep, shown, written, signOut }
}

test('a conversation opens with its copy, in which no old answer is still being written', async () => {
  // The three places where a mark of unfinished text can stand: two names in the metadata, and one
  // in the content of a thinking row. The upkeep hands the rows on as they are, so the marks are
  // cleared on the store's side.
  const half = [
    { agentMeta: { isStreaming: true } },
    { agentMeta: { streaming: true } },
    { role: 'thinking', content: { text: 'Hm', isStreaming: true } },
  ]
  const { store, upkeep, shown } = open(half.map((more, at) => row(at, more)))
  upkeep.restore(shown)
  await settle()
  expect(store.getMessages('s').map(readMessageStreaming)).toEqual([false, false, false])
})

test('a copy that comes after the screen or the account has changed fills nothing', async () => {
  for (const change of ['screen', 'account', 'visit']) {
    const { store, upkeep, shown, signOut } = open(rows(1))
    // The read has begun but its result is handled only once the test settles, so each change
    // falls in between. Cancelling, a cache authority that is out of date and a new visit to the
    // session must each stop the fill.
    const cancel = upkeep.restore(shown)
    if (change === 'screen') cancel()
    else if (change === 'account') signOut()
    else store.enterSessionMessageDetail('s')
    await settle()
    expect(store.getMessages('s'), change).toEqual([])
  }
})

test('the copy is written once rows have settled, never while an answer grows, and at once when the screen goes', async () => {
  const { store, clock, upkeep, shown, written } = open()
  upkeep.noteRows(shown, rows(1))
  // Restarts the delay and drops the rows noted before, so a single write with both rows follows.
  upkeep.noteRows(shown, rows(1, 2))
  await clock.advance(5_000)
  expect(written).toEqual([rows(1, 2)])
  const growing = row(3, { agentMeta: { isStreaming: true } })
  // Closing takes its rows from the store rather than from the last note, so the growing answer
  // has to stand there too.
  store.setMessages('s', [row(1), growing])
  upkeep.noteRows(shown, store.getMessages('s'))
  await clock.advance(5_000)
  expect(written).toHaveLength(1)
  // The unfinished answer set no timer but left a write owed, which closing makes without waiting.
  // That also clears the debt, so the second close adds nothing.
  upkeep.close()
  expect(written[1]).toEqual([row(1), growing])
  upkeep.close()
  expect([written.length, clock.pending]).toEqual([2, 0])
})

test('what a schedule did is never kept, also when its computer is only known later', async () => {
  const { clock, upkeep, shown, written } = open()
  // Without a computer there is no copy to empty, yet the conversation is remembered. The next
  // note differs in its computer, so it empties the copy; the third matches the second and writes
  // nothing.
  upkeep.noteRows({ ...shown, deviceId: '', retention: 'schedule' }, rows(1))
  upkeep.noteRows({ ...shown, retention: 'schedule' }, rows(1))
  upkeep.noteRows({ ...shown, retention: 'schedule' }, rows(1, 2))
  await clock.advance(5_000)
  expect(written).toEqual([[]])
})
