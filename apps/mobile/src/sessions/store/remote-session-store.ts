/*
 * Joins the methods of many parts into one flat store object. Some are handed out merely bound to
 * their part; the others also run inside core.batch, so that the several emits of one call reach
 * listeners as one. A remote push goes to applyRemotePush with the whole set of parts instead of
 * to a single one. The module also creates the shared store instance, works out which computer and
 * which list a change of a session's title, status or pin concerns, and empties the shared store
 * when the signed-in account changes.
 */
import { getMobileAuthOwner, subscribeMobileAuthOwner } from '@/auth/auth-owner'
import { applyRemotePush } from './activity/push-handling'
import { sessionPendingWrites } from './lists/session-meta-writes'
import { sessionMessageLifecycle } from './messages/session-message-lifecycle'
import type { RemoteSession } from './remote-session'
import { createSessionParts, type SessionStoreOptions } from './session-parts'

/**
 * Parameters are never[] so that a function with any parameter list fits; with unknown[] a method
 * that asks for a string would be refused under strict function types.
 */
type Method = (...args: never[]) => unknown
/**
 * A member that is no function maps to never and drops out of the union, so naming a plain field
 * in the lists below fails to compile. Arrow functions kept in fields count as methods here.
 */
type MethodName<Part> = { [Name in keyof Part]: Part[Name] extends Method ? Name : never }[keyof Part]

/** The named readers of a part. */
function readers<Part extends object, Name extends MethodName<Part>>(part: Part, ...names: Name[]): Pick<Part, Name> {
  // Bound because many of these methods read their part through this and would lose it when taken
  // off the store or passed as a callback. Binding happens once per store, so a reader keeps the
  // same identity for the life of the store.
  return Object.fromEntries(names.map((name) => [name, (part[name] as Method).bind(part)])) as Pick<Part, Name>
}

/**
 * Derived from the returned object: a name added to the lists below is part of the type without
 * further work.
 */
export type RemoteSessionStore = ReturnType<typeof createRemoteSessionStore>

/** The phone's picture of every session on every computer, fed by reads and pushes that may overtake each other. */
export function createRemoteSessionStore(options: SessionStoreOptions = {}) {
  const parts = createSessionParts(options)
  // Batching has to use the same core through which the parts emit, or their notices would not be
  // held together.
  const { core } = parts

  /** The named operations of a part: whatever one of them changes, listeners hear of it once, at its end. */
  function writers<Part extends object, Name extends MethodName<Part>>(part: Part, ...names: Name[]): Pick<Part, Name> {
    const batched = (name: Name) => {
      const write = (part[name] as (...args: unknown[]) => unknown).bind(part)
      // The result of write is passed on, because callers act on it: setInputProjectionIfCurrent
      // answers false for a refused read. An example of what the batch joins is the first
      // setPendingInteractions of a session with one request, which emits once for being loaded
      // and once for the new list.
      return (...args: unknown[]) => core.batch(() => write(...args))
    }
    return Object.fromEntries(names.map((name) => [name, batched(name)])) as Pick<Part, Name>
  }

  // All names land in one object, and a later spread replaces an earlier one of the same name
  // without a word, so a name must be unique across the parts. A method that emits belongs under
  // writers; batch itself is handed out for callers that group several writes.
  return {
    ...readers(core, 'subscribe', 'subscribeHomeStatus', 'subscribeSessionMessagePreview', 'batch'),
    ...readers(core, 'getStoreVersion', 'getMessageVersion', 'getHomeStatusVersion'),

    // Lists of sessions
    ...readers(parts.lists, 'getSessions', 'getVisibleSessions', 'getHomeSessions', 'getSession', 'getSessionDeviceId'),
    ...writers(parts.lists, 'setDeviceSessions', 'hydrateDeviceSessionsIfEmpty', 'upsertDeviceSession'),
    ...writers(parts.lists, 'applySessionPatch', 'beginSessionListRemovalPreview', 'renameDevice'),
    ...writers(parts.lists, 'setPendingTitlePreview', 'clearPendingTitlePreview'),
    ...readers(parts.notices, 'onSessionHistoryPrefetchRequested', 'onSessionRemoved', 'onQueueNews'),
    ...readers(parts.notices, 'registerReseedHandler', 'requestReseed'),
    ...readers(parts.epochs, 'captureDeviceSessionListMutationEpoch', 'isDeviceSessionListMutationEpochCurrent'),
    ...readers(parts.previews, 'getSessionListMessagePreview'),

    // Computers
    ...readers(parts.directory, 'getDeviceIdentity', 'getConversationSearchDeviceModels'),
    ...writers(parts.directory, 'setDeviceIdentity', 'setConversationSearchDeviceModels'),
    ...readers(parts.worktrees, 'getNewTamberWorktreePreference', 'getNewTamberWorktreeBranchPreference'),
    ...writers(parts.worktrees, 'setNewTamberWorktreePreference', 'setNewTamberWorktreeBranchPreference'),
    ...writers(parts.worktrees, 'clearNewTamberWorktreeBranchPreference'),
    ...writers(parts.departures, 'markDevicesOffline', 'noteLiveStreamInterrupted', 'removeDevice', 'clear'),

    // Messages
    ...readers(parts.windows, 'getMessages', 'isSessionMessageWindowSynced', 'getHistoryInvalidation'),
    ...writers(parts.windows, 'markSessionMessagesSynced'),
    ...readers(parts.access, 'getSessionRetention', 'hasSessionMessageDetailEntered', 'acquireSessionMessageWork'),
    ...readers(parts.access, 'captureSessionMessageAuthority', 'isSessionMessageAuthorityCurrent'),
    ...readers(parts.access, 'captureUnenteredSessionMessageAuthority', 'canCommitUnenteredSessionMessageWindow'),
    ...writers(parts.access, 'enterSessionMessageDetail'),
    ...writers(parts.latestPages, 'setLatestMessageWindow', 'latestMessageWindowNeedsBridge'),
    ...writers(parts.writes, 'setMessages', 'hydrateMessagesIfEmpty', 'mergeMessages', 'mergeEarlierMessages'),
    ...writers(parts.writes, 'patchMessageAgentMeta'),
    ...writers(parts.arriving, 'appendMessage', 'appendLocalSystemCard'),
    ...writers(parts.removal, 'removeMessages', 'invalidateSessionMessageWindow'),
    ...readers(parts.coverage, 'noteLiveStreamStarted'),

    // What sessions do and wait for
    ...readers(parts.runs, 'getSessionRunStatus', 'isSessionRunning'),
    ...writers(parts.runs, 'setSessionRunning'),
    ...readers(parts.activities, 'getSessionLiveActivity', 'captureActiveSessionSnapshotEpoch'),
    ...writers(parts.activities, 'applySessionActivity'),
    ...writers(parts.snapshots, 'setActiveSessionSnapshots'),
    ...readers(parts.tasks, 'getAgentTaskUpdates'),
    ...readers(parts.goals, 'getGoalStatus'),
    ...writers(parts.goals, 'setGoalStatus'),
    ...readers(parts.interactions, 'getPendingInteractions'),
    ...writers(parts.interactions, 'setPendingInteractions', 'applyInteractionRequest', 'dismissInteraction'),
    ...writers(parts.interactions, 'markInteractionRevisionResolved', 'withdrawInteraction'),
    ...writers(parts.interactions, 'beginOptimisticInteractionDismiss', 'settleOptimisticInteractionDismiss'),
    ...readers(parts.questions, 'getVisiblePendingInteractions'),
    ...writers(parts.questions, 'protectAsyncQuestion', 'confirmProtectedQuestion', 'releaseProtectedQuestion'),
    ...readers(parts.projections, 'getInputProjection', 'hasAuthoritativeQueuedItemSince'),
    ...readers(parts.projections, 'captureInputProjectionAuthorityEpoch', 'captureInputProjectionRemoteEpoch'),
    ...writers(parts.projections, 'setInputProjection', 'setInputProjectionIfCurrent'),
    ...writers(parts.projections, 'setInputProjectionOptimistically'),

    /** Every push of a computer that no other store takes. */
    applyRemotePush: (deviceId: string, channel: string, payload: unknown): void =>
      applyRemotePush(parts, deviceId, channel, payload),
  }
}

export const remoteSessionStore = createRemoteSessionStore({
  lifecycle: sessionMessageLifecycle,
  pendingWrites: sessionPendingWrites,
})

/**
 * Where a change of a session's title, status or pin goes: the computer to call, and the list that holds its row. Null
 * when nothing names a computer.
 */
export function resolveSessionWriteDevices(
  sessionId: string,
  session: RemoteSession | null | undefined,
  preferredDeviceId: string | null | undefined,
): { rpcDeviceId: string; shardId: string } | null {
  // The list that holds the row now comes first, then what the session record says, then the
  // caller's preference. With || an empty id counts as missing and falls through to the next.
  const shardId =
    remoteSessionStore.getSessionDeviceId(sessionId) || session?.deviceLinkDeviceId || preferredDeviceId || null
  // The call goes to the canonical computer even if the row sits in a list under an older id: a
  // row in list "old" with canonicalDeviceId "new" gives rpcDeviceId "new" and shardId "old".
  const rpcDeviceId = session?.canonicalDeviceId || preferredDeviceId || shardId
  // rpcDeviceId falls back to shardId, so it is a missing shardId that makes this null; a
  // canonicalDeviceId without a list for the row is not enough.
  return shardId && rpcDeviceId ? { rpcDeviceId, shardId } : null
}

// Another account must never see what the last one left.
let accountKey = getMobileAuthOwner().accountKey
subscribeMobileAuthOwner(() => {
  const next = getMobileAuthOwner().accountKey
  // A notice that leaves the account key as it was must not cost the user the sessions and
  // messages already held.
  if (next === accountKey) return
  // Set before the clearing, so that a further notice for the same account, even one set off by
  // listeners of clear, ends at the comparison above.
  accountKey = next
  remoteSessionStore.clear()
})
