/*
 * Checks which row counts as the error a conversation ends in, and when a turn that was cut off is
 * offered for continuing. Both tables call the pure functions with hand-made rows and state.
 */
import { CONTINUE_AFTER_APP_EXIT_PROMPT } from 'tamber-shared/conversation/continuation-messages'
import type { MessageRow } from 'tamber-shared/records'
import { expect, test } from 'vitest'
import type { QueuedRemoteMessage } from '../../composer/queue/queued-remote-message'
import type { RemoteSession } from '../../store/remote-session'
import { findErrorTailClientId, resolveSessionTailBanner } from './tail-state'

/**
 * The minute must be a single digit: 2 gives 10:02, while 12 would give the malformed 10:012.
 */
const at = (minute: number, role: string, clientId: string, content: unknown = 'x') =>
  ({ id: clientId, clientId, role, content, createdAt: `2026-01-01T10:0${minute}:00.000Z` }) as MessageRow

// Time decides before position: the error of minute 3 wins though it is listed first. At equal
// times the later entry wins.
test.each([
  ['an error at the end', [at(1, 'user', 'a'), at(2, 'error', 'b')], 'b'],
  ['the latest row, wherever it stands', [at(3, 'error', 'b'), at(1, 'user', 'a')], 'b'],
  ['the last of one moment', [at(1, 'error', 'a'), at(1, 'error', 'b')], 'b'],
  ['an error before a card of the phone', [at(1, 'error', 'a'), at(2, 'system', 'mobile-system-1')], 'a'],
  ['an error that something followed', [at(1, 'error', 'a'), at(2, 'assistant', 'b')], null],
  ['an error that was put away', [at(1, 'error', 'a', { dismissed: true })], null],
  ['nothing', [], null],
])('a conversation with %s', (_, rows, found) => {
  expect(findErrorTailClientId(rows)).toBe(found)
})

test.each([
  ['can be taken up again, whatever else waits', 'And the tests?', { kind: 'interrupted' }],
  ['is not offered twice while the request to go on waits in a queue', CONTINUE_AFTER_APP_EXIT_PROMPT, null],
])('a turn that was cut off %s', (_, text, shown) => {
  // The turn began at 2 and the last one ended at 1, so it counts as open. With no messages there
  // is no error tail to go first, and the queued text alone decides.
  const state = resolveSessionTailBanner({
    projection: { error: null, credentialSwitchWait: null, pendingQueue: [{ text } as QueuedRemoteMessage] },
    session: { id: 's', activeTurnStartedAt: 2, lastTurnEndedAt: 1 } as unknown as RemoteSession,
    ...{ messages: [], isFollowed: true, hiddenErrorClientIds: new Set(), interruptAcked: false },
    ...{ isSessionStreaming: false, continuationInFlight: false, sessionMetadataSyncedForConnection: true },
  })
  expect(state).toEqual(shown)
})
