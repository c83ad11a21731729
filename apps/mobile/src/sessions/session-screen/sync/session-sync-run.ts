/*
 * Runs one sync of an open session. It first opens the link and subscribes to the session's
 * topics, then reads the message window with the session record, the pending interactions, the
 * input projection and the goal status side by side. Answers go into the shared session store as
 * they arrive, guarded by isCurrent, which fails once the run is stale or the message authority
 * captured at the start has changed. Transport reads are retried over a reopened link, and a
 * failure of one part is thrown only after the others have settled.
 */
import type { SessionRecord } from 'tamber-shared/records'
import { isChannelRefused } from 'tamber-shared/remote-errors'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import {
  runSessionMessagesSnapshotSingleFlight,
  runSessionPendingInteractionsSnapshotSingleFlight,
  runSessionProjectionSnapshotSingleFlight,
} from '@/device-link/provider/snapshot-reads'
import {
  bridgeLatestMessagePage,
  createPageSizes,
  listMessagesWithPayloadRetry,
  MESSAGE_FETCH_PAGE_SIZE,
  type MessagePage,
  shouldKeepOlderMessagesAffordance,
} from '@/device-link/remote-sync/message-window-paging'
import { supersededError } from '@/device-link/remote-sync/superseded'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import {
  createRemoteSyncReopenCoordinator,
  retryRemoteSyncRead,
  waitForCachedSubscription,
} from '@/device-link/remote-sync/sync-reads'
import { log } from '@/lib/log'
import type { HistoryView } from '../../history-view/history-view-controller'
import { hasOlderMessagesAfterReopen } from '../../history-view/reads/older-messages'
import {
  type createTransientTopicSubscriptionCoordinator,
  type SessionWindowSync,
  syncSessionMessageWindow,
} from '../../history-view/window/session-window-sync'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import { type SessionPlace, sessionTopicOwner, sessionTopics } from '../session-place'

export interface SessionSyncSource extends SessionPlace {
  /**
   * Goes into the subscription identity and the snapshot requests, to tell the work of one
   * connection from that of the next.
   */
  connectionEpoch: number
  /** The conversation is on screen since an earlier connection. */
  isCatchingUp: boolean
  link: Pick<DeviceLinkContextValue, 'openLink' | 'reopenLink' | 'subscribe' | 'getSubscriptionIdentity'>
  transport: MobileTamberTransport
  view: HistoryView
  subscriptions: ReturnType<typeof createTransientTopicSubscriptionCoordinator>
  historyConfirmation: SessionWindowSync['historyConfirmation']
  /** Whether the conversation offers earlier messages; null when the history view knows. */
  onHistoryLoaded: (hasOlderMessages: boolean | null) => void
}

/**
 * Returned when the history view serves the messages. It does not mean an empty conversation, so
 * commitMessages must test isServedByView before it looks at the page.
 */
const NOTHING: MessagePage = { messages: [], limit: MESSAGE_FETCH_PAGE_SIZE, reducedByPayloadTooLarge: false }

/** Brings an open session in step with its computer: its record, its newest messages, and what waits in it. */
export async function runSessionSync(run: RemoteSyncRun, source: SessionSyncSource): Promise<void> {
  const { connectionEpoch, deviceId, deviceName, link, sessionId, transport, view } = source
  // Captured before the first read, so that answers which arrive after a change of authority can
  // be recognised.
  const authority = store.captureSessionMessageAuthority(sessionId)
  const stored = store.getSession(sessionId) ?? null
  // A run that replaces the messages never counts as a reopening, whatever is stored.
  const isReopen = !run.replaceMessages && stored !== null && store.isSessionMessageWindowSynced(sessionId, stored)
  const isCurrent = () => !run.isStale() && store.isSessionMessageAuthorityCurrent(authority)
  const subscriptionIdentity = () => link.getSubscriptionIdentity(deviceId, sessionTopics(sessionId))
  const startedAt = Date.now()
  // Set by readLatest and tested by commitMessages and commit, which therefore have to run after
  // it.
  let isServedByView = false

  const links = createRemoteSyncReopenCoordinator(() => link.reopenLink(deviceId))
  /** Reads again through passing failures, over a new link once the old one has failed. */
  function retryRead<Result>(start: () => Promise<Result>): Promise<Result> {
    // The link version the last failed attempt ran on. It is null for the first attempt, which
    // uses the link as it is; later attempts first ask for a reopening after that version.
    let failedVersion: number | null = null
    return retryRemoteSyncRead(run, async () => {
      if (failedVersion !== null) await links.reopenAfter(failedVersion)
      // The run may have been overtaken while the link was reopened; then no further request is
      // sent.
      if (run.isStale()) throw supersededError()
      // Taken before the read and not in the catch, because a parallel read may have reopened the
      // link by the time this one fails.
      const version = links.captureVersion()
      try {
        return await start()
      } catch (error) {
        failedVersion = version
        throw error
      }
    })
  }

  async function prepareLinkAndSubscription(): Promise<void> {
    await retryRemoteSyncRead(run, () => link.openLink(deviceId))
    // Shared by the two callbacks below: subscribe renews it with each attempt, so reopenLink
    // names the version that the latest attempt used.
    let version = links.captureVersion()
    const subscription = source.subscriptions.start({
      identity: JSON.stringify([deviceId, sessionId, connectionEpoch]),
      isStale: run.isStale,
      reopenLink: () => links.reopenAfter(version),
      subscribe: () => {
        version = links.captureVersion()
        return link.subscribe(sessionTopicOwner(sessionId), deviceId, sessionTopics(sessionId))
      },
    })
    // What is read before the computer pushes has to be read again after.
    const isAwaited = (isReopen || source.isCatchingUp) && subscriptionIdentity() === null
    // isAwaited is true only for a reopened or catching-up conversation that has no subscription
    // identity yet; a first opening passes false.
    await waitForCachedSubscription(run, isAwaited, subscription, () => subscriptionIdentity() !== null)
  }

  // A function and not a fixed object, because the subscription identity can change between two
  // attempts.
  const request = () => ({
    ...{ deviceId, sessionId, connectionEpoch, signal: run.signal },
    subscriptionIdentity: subscriptionIdentity(),
  })

  // Asks the history view first and turns to paged reads only when its error says that the view is
  // unavailable. Any other error is thrown, and a view that is neither ready nor failed counts as
  // superseded.
  async function readLatest(): Promise<MessagePage> {
    if (run.replaceMessages && view.getSnapshot().ready) view.reset()
    await view.refresh(false, subscriptionIdentity() !== null)
    const { error, ready } = view.getSnapshot()
    if (ready && !error) {
      isServedByView = true
      return NOTHING
    }
    // Nobody shows the view any more, or the network went: whoever comes next reads it.
    if (!isHistoryViewUnavailable(error)) throw error ?? supersededError()
    // The newest page and the bridging pages share these sizes.
    const sizes = createPageSizes()
    // retryRead handles failures of the link, the payload retry inside it picks the limit, and the
    // single flight lets equal reads share one request.
    const page = await retryRead(() =>
      listMessagesWithPayloadRetry(
        (limit) =>
          runSessionMessagesSnapshotSingleFlight(request(), limit, { kind: 'detail', authority }, () =>
            transport.listMessages(sessionId, { limit }),
          ),
        sizes,
      ),
    )
    // The stored rows are about to be replaced, so there is nothing to join the page to.
    if (run.replaceMessages) return page
    return bridgeLatestMessagePage(page, {
      isCurrent,
      // The store decides whether older pages are needed to join the newest page to the rows it
      // already has.
      needsBridge: (rows, more) => store.latestMessageWindowNeedsBridge(sessionId, rows, more),
      readBefore: (before) =>
        retryRead(() =>
          listMessagesWithPayloadRetry((limit) => transport.listMessages(sessionId, { limit, before }), sizes),
        ),
    })
  }

  function commitMessages(page: MessagePage): void {
    if (isServedByView) {
      source.onHistoryLoaded(null)
      return
    }
    const moreBeyondWindow = shouldKeepOlderMessagesAffordance(page)
    if (run.replaceMessages) store.setMessages(sessionId, page.messages, { authority })
    else store.setLatestMessageWindow(sessionId, page.messages, { authority, moreBeyondWindow })
    source.onHistoryLoaded(moreBeyondWindow)
  }

  // A page from the history view is not marked as synced, since its messages did not go into the
  // store. A null page means that no messages were read, so the offer of earlier ones is worked
  // out from the record's message count and the stored rows.
  function commit(session: SessionRecord, page: MessagePage | null): void {
    if (page && !isServedByView) store.markSessionMessagesSynced(sessionId, session)
    const count = (session._count as { messages?: unknown } | undefined)?.messages
    if (!page) source.onHistoryLoaded(hasOlderMessagesAfterReopen(count, store.getMessages(sessionId)))
  }

  /** Applies an answer the moment it is there, unless the run was overtaken meanwhile. */
  async function commitRead<Result>(phase: string, start: () => Promise<Result>, apply: (result: Result) => void) {
    const readAt = Date.now()
    const reportSyncPhase = (more: object) => {
      if (!isCurrent()) return
      const { reasons } = run
      // The wall clock can be set back during a run; the total then stays at 0 instead of going
      // negative.
      const totalMs = Math.max(0, Date.now() - startedAt)
      log('debug', 'recovery', 'detail sync phase', { startedAt, phase, reasons, totalMs, ...more })
    }
    try {
      const result = await retryRead(start)
      // An overtaken answer is dropped without an error, so this part still settles as fulfilled.
      if (!isCurrent()) return
      // Separates waiting from applying: read at 100, arrived at 340 and applied by 350 gives a
      // readMs of 240 and a commitMs of 10.
      const arrivedAt = Date.now()
      apply(result)
      reportSyncPhase({ readMs: arrivedAt - readAt, commitMs: Date.now() - arrivedAt, outcome: 'applied' })
    } catch (error) {
      reportSyncPhase({ readMs: Date.now() - readAt, outcome: 'failed' })
      // Thrown on after logging, so that allSettled records this part as rejected.
      throw error
    }
  }

  await prepareLinkAndSubscription()
  // Captured before the projection is read and handed back with the answer, so that the store can
  // compare it with its state at that moment.
  const authorityEpochAtStart = store.captureInputProjectionAuthorityEpoch(sessionId)
  const fetchProjection = () =>
    runSessionProjectionSnapshotSingleFlight(request(), authorityEpochAtStart, () =>
      transport.input.getProjection(sessionId),
    )
  const interactions = store.getPendingInteractions(sessionId)
  // With allSettled a failed goal read does not keep the messages from being applied, and no part
  // is still running when the run ends.
  const parts = await Promise.allSettled([
    syncSessionMessageWindow({
      ...{ isReopen, isCurrent, storedSession: stored, readLatest, commitMessages, commit },
      historyConfirmation: source.historyConfirmation,
      isWindowSynced: (fresh) => store.isSessionMessageWindowSynced(sessionId, fresh),
      async readMetadata() {
        const session = await retryRead(() => transport.getSession(sessionId))
        // A stale run skips only the store write; the record is still returned to the window sync.
        if (isCurrent()) store.upsertDeviceSession(deviceId, deviceName, session)
        return session
      },
    }),
    commitRead(
      'pending',
      () =>
        runSessionPendingInteractionsSnapshotSingleFlight(request(), interactions, () =>
          transport.getPendingInteractions(sessionId),
        ),
      (list) => {
        // An answer that is not an array leaves the stored interactions as they are.
        if (Array.isArray(list)) store.setPendingInteractions(sessionId, list, { finalizeStreaming: true, deviceId })
      },
    ),
    commitRead('projection', fetchProjection, (projection) =>
      store.setInputProjectionIfCurrent(sessionId, projection, authorityEpochAtStart),
    ),
    commitRead(
      'goal',
      () =>
        transport.getGoalStatus(sessionId).catch((error) => {
          // Older computers know no goals.
          if (isChannelRefused(error)) return null
          // Other errors go on to retryRead, whereas a refused channel counts as the answer null
          // and is not tried again.
          throw error
        }),
      (status) => store.setGoalStatus(sessionId, status),
    ),
  ])
  // If several parts failed, the first in the order above is thrown, so a failure of the message
  // window goes before the rest.
  const failure = parts.find((part) => part.status === 'rejected')
  if (failure) throw failure.reason
}
