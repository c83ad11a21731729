/*
 * Feeds frames to routeFrame and watches where they come out: at push listeners, at the session
 * mirror, at the history view or at the provider's handlers. The mirror and view are mocks shared
 * by the tests, connected before each one and cleared of their calls after it. Besides the
 * destination, the tests pin down the order of effects and which malformed or foreign pushes are
 * held back.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { subscribeRemoteProjectOrderChanged } from '../host-project-order'
import {
  onFileBrowserWatchEvent,
  remoteResourceChanged,
  subscribeCredentialSwitchOutcome,
  subscribeRemoteBrumeWorkerChanged,
  subscribeRemoteFavoritesChanged,
  subscribeRemoteTaskTagsChanged,
} from '../push-listeners'
import { connectSessionMirror, type HistoryView, type SessionMirror } from '../session-mirror'
import { type FrameHandlers, routeFrame } from './push-routes'

const applyRemotePush = vi.fn()
const view = {
  isActive: true,
  invalidate: vi.fn(),
  reset: vi.fn(),
  setActive: vi.fn(),
  applyWorkPatch: vi.fn(),
  // A view that is not ready would not be invalidated when a message is created.
  getSnapshot: () => ({ ready: true, error: null }),
} as unknown as HistoryView
const invalidateSessionMessageWindow = vi.fn()
const removeDevice = vi.fn()
/**
 * The extra fields land beside channel inside the frame's payload, which is where routeFrame looks
 * for ownerStamp.
 */
const push = (channel: string, payload: unknown, extra: object = {}): DeviceLinkEnvelope => ({
  v: 1,
  kind: 'push',
  src: 'mac',
  payload: { channel, payload, ...extra },
})

beforeEach(() => {
  const mirror = { applyRemotePush, invalidateSessionMessageWindow, removeDevice } as unknown as SessionMirror
  // Only s1 has a view, so a push about another session finds null.
  connectSessionMirror(mirror, { find: (_deviceId, sessionId) => (sessionId === 's1' ? view : null) })
})
// The counts below are exact, and calls left from an earlier test would add to them.
afterEach(() => vi.clearAllMocks())

// Each row gives the channel, its data, the listener's subscribe function, the arguments it should
// hear (null for no call) and whether the session mirror gets the push too. A push can be held
// back from its listener and still reach the mirror, as task tags without a list do.
test.each([
  ['local-db:task-tags:changed', {}, subscribeRemoteTaskTagsChanged, null, true],
  ['local-db:task-tags:changed', { tags: [] }, subscribeRemoteTaskTagsChanged, ['mac', []], true],
  ['tamber:model-favorites:changed', {}, subscribeRemoteFavoritesChanged, ['mac'], false],
  ['tamber:brume:worker-changed', { leadSessionId: 's1' }, subscribeRemoteBrumeWorkerChanged, ['mac', 's1'], false],
  ['tamber:brume:worker-changed', {}, subscribeRemoteBrumeWorkerChanged, null, false],
  ['tamber:file-browser:event', { workdir: '/w', relPath: 1 }, onFileBrowserWatchEvent, [{ workdir: '/w' }], false],
  [
    'tamber:remote-resources:changed',
    { collectionId: 'teammates' },
    remoteResourceChanged.subscribe,
    ['mac', { collectionId: 'teammates' }],
    false,
  ],
  [
    'tamber:session-credential-switch-failed',
    { sessionId: 's1', reason: 'apply-failed' },
    subscribeCredentialSwitchOutcome,
    [{ deviceId: 'mac', sessionId: 's1', kind: 'failed', reason: 'apply-failed' }],
    true,
  ],
  [
    'tamber:session-credential-switch-failed',
    { sessionId: 's1', reason: 'timeout' },
    subscribeCredentialSwitchOutcome,
    null,
    true,
  ],
] as const)('%s %j reaches its owner', (channel, data, subscribe, heard, sessionsToo) => {
  const listener = vi.fn()
  // The subscribe functions take differently typed listeners, so the cast gives them one shape for
  // the table.
  const unsubscribe = (subscribe as (call: typeof listener) => () => void)(listener)
  routeFrame(push(channel, data), {})
  unsubscribe()
  // Comparing the whole list of calls also catches a push that is heard twice.
  expect(listener.mock.calls).toEqual(heard ? [heard] : [])
  expect(applyRemotePush).toHaveBeenCalledTimes(sessionsToo ? 1 : 0)
})

test('a changed project order is taken from the account that is signed in, or from a host that stamps nothing', () => {
  const listener = vi.fn()
  const unsubscribe = subscribeRemoteProjectOrderChanged(listener)
  const order = { authoritative: true, projectOrder: 'custom', manualProjectOrder: ['local:/p'] }
  const route = (extra: object) =>
    routeFrame(push('sidebar-settings:project-order-changed', order, extra), { currentDataOwnerId: 'anna' })
  // A stamp that is present but null is refused, unlike one that is absent: the router passes on
  // whether the key exists, not just its value.
  route({ ownerStamp: null })
  route({ ownerStamp: { dataOwnerId: 'ben', ownerGeneration: 1 } })
  expect(listener).not.toHaveBeenCalled()
  // No ownerStamp key at all, so the order is taken although nobody vouches for the account.
  route({})
  expect(listener).toHaveBeenCalledOnce()
  unsubscribe()
})

test('what happens to a session reaches its history view after the store', () => {
  const patch = (change: object) =>
    routeFrame(push('local-db:sessions:patched', { sessionId: 's1', patch: change }), {})
  // A patch without status or clearedAt leaves the loaded history alone.
  patch({ title: 'New' })
  expect(view.reset).not.toHaveBeenCalled()
  patch({ clearedAt: '2026-01-01T00:00:00.000Z' })
  expect(invalidateSessionMessageWindow).toHaveBeenCalledWith('s1', 'mac')
  patch({ status: 'archived' })
  expect(view.setActive).toHaveBeenCalledWith(false)
  // One reset comes from clearedAt and one from archived; the title added none.
  expect(view.reset).toHaveBeenCalledTimes(2)
  routeFrame(push('local-db:messages:created', { sessionId: 's1' }), {})
  // No view exists for this session, so the count of invalidations stays at one.
  routeFrame(push('local-db:messages:created', { sessionId: 'other' }), {})
  expect(view.invalidate).toHaveBeenCalledOnce()
})

test('a revoking close is a close first and a revocation then; nothing else of it is routed', () => {
  const order: string[] = []
  const handlers: FrameHandlers = {
    onLinkClosed: (_deviceId, reason) => order.push(`closed ${reason}`),
    onAccessRevoked: () => order.push('revoked'),
  }
  // The mirror's removeDevice writes into the same list as the handlers, which shows that the
  // sessions are forgotten before onAccessRevoked runs.
  removeDevice.mockImplementation(() => order.push('forgotten'))
  routeFrame({ v: 1, kind: 'link-close', src: 'mac', payload: { reason: 'revoked' } }, handlers)
  routeFrame({ v: 1, kind: 'link-close', src: 'mac', payload: { reason: 'toggle-off' } }, handlers)
  expect(order).toEqual(['closed revoked', 'forgotten', 'revoked', 'closed toggle-off'])
})
