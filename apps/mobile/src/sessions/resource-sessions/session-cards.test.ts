/*
 * Checks what becomes of a session card whose read fails. `read` fakes the link with one answer
 * for each collection, and an `Error` among the answers is thrown in place of being returned. The
 * cards that come back then go to `sessionResourceInputBlocked`, as that is where a lost or kept
 * card makes a difference.
 */
import { expect, test } from 'vitest'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { CodedError } from '@/lib/coded-error'
import { readSessionCards, sessionResourceInputBlocked } from './session-cards'

/**
 * Never stale, so that a failure is reported and not dropped.
 */
const run = { isStale: () => false } as RemoteSyncRun
const host = { deviceId: 'pc', deviceName: 'PC' }
const card = (collectionId: string, input: string) => ({
  ref: { collectionId, kind: 'card', id: 't' },
  ...{ revision: '1', display: { title: collectionId }, links: [] },
  blocks: [{ id: 'c', primitive: 'session-controls', fallbackMarkdown: '', data: { input, busy: false } }],
})

async function read(answers: Record<string, unknown>, known: ReturnType<typeof card>[] = []) {
  const invoke = async (_device: string, _channel: string, [request]: unknown[] = []) => {
    const answer = answers[(request as { ref: { collectionId: string } }).ref.collectionId]
    if (answer instanceof Error) throw answer
    return answer
  }
  const link = { invoke, openLink: async () => ({}) } as unknown as Parameters<typeof readSessionCards>[1]
  const collections = Object.keys(answers).map((id) => ({ id, resourceKind: 'card', title: id }))
  return readSessionCards(run, link, host, { sessionId: 't', language: 'en' }, collections, known)
}

test('a card that can’t be read closes nothing, unless it did so before', async () => {
  const broken = new Error('tunnel')
  // 'pump' has no earlier answer and 'none' is not found, so only 'bed' is left; the failure told
  // is the tunnel's, not the missing card's.
  const first = await read({ pump: broken, bed: card('bed', 'available'), none: new CodedError('NOT_FOUND') })
  expect(first.cards.map(({ ref }) => ref.collectionId)).toEqual(['bed'])
  expect(first.failure).toBe(broken)
  expect(sessionResourceInputBlocked(first.cards)).toBe(false)
  // Now an earlier 'pump' is known. It stands in for the failed read, and its 'blocked' closes the
  // input.
  const later = await read({ pump: broken, bed: card('bed', 'available') }, [card('pump', 'blocked')])
  expect(sessionResourceInputBlocked(later.cards)).toBe(true)
})
