/*
 * Drives the hook through the real store and checks that a resync push makes it call back for the
 * session it watches.
 */
import { act, renderHook } from '@testing-library/react'
import { expect, test } from 'vitest'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { useHistoryInvalidation } from './use-history-invalidation'

test('an open session is read again when its computer says that something was missed', () => {
  const missed = (sessionId: string) =>
    act(() => store.applyRemotePush('desk', 'tamber:session-sync', { sessionId, resyncRequired: true }))
  missed('a')
  let reads = 0
  const { rerender } = renderHook(({ sessionId }) => useHistoryInvalidation(sessionId, () => reads++), {
    initialProps: { sessionId: 'a' },
  })
  expect(reads).toBe(0)
  // The push for 'b' goes uncounted here, and opening 'b' afterwards does not make up for it.
  missed('a')
  missed('b')
  rerender({ sessionId: 'b' })
  expect(reads).toBe(1)
  missed('b')
  expect(reads).toBe(2)
})
