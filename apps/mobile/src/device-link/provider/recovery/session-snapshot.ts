/*
 * Reloads history, pending interactions, input projection and goal status of one session and
 * writes them to the session mirror. What the store currently holds is captured before the reads
 * go out, so that each write can be refused if something newer came in between. History goes
 * through a live history view when there is one, and through a plain page of messages when there
 * is none or the host doesn't support it. The four results are judged together at the end, after
 * the good ones have already been applied.
 */
import { MESSAGE_PAGE_SIZES } from 'tamber-shared/channels'
import type { GoalStatus, InputProjection, MessageRow, PendingInteraction } from 'tamber-shared/records'
import { CodedError } from '@/lib/coded-error'
import { isTransientRemoteError } from '@/lib/remote-error'
import {
  bridgeLatestMessagePage,
  createPageSizes,
  listMessagesWithPayloadRetry,
  type MessagePage,
  readMessagePage,
  shouldKeepOlderMessagesAffordance,
} from '../../remote-sync/message-window-paging'
import { sendInvokeWithAccessHandling } from '../calls/device-invoke'
import { isHistoryViewUnavailable } from '../calls/history-view-availability'
import type { LinkClient } from '../connection/link-client'
import { type SettledSnapshot, settleMeasuredSnapshot } from '../progressive-snapshot'
import { type HistoryView, historyViews, sessionMirror } from '../session-mirror'
import {
  type MessageAuthority,
  runSessionMessagesSnapshotSingleFlight,
  runSessionPendingInteractionsSnapshotSingleFlight,
  runSessionProjectionSnapshotSingleFlight,
  type SessionSnapshotRequest,
  SnapshotReadSupersededError,
} from '../snapshot-reads'
import { createDeviceSendCohort } from '../unresponsive-devices'
import type { RecoveryRecorder } from './recovery-diagnostics'

const PAGE_SIZE = MESSAGE_PAGE_SIZES[0] as number

export interface RebuildSessionOptions {
  responsivenessCohort?: number
  subscriptionIdentity?: number | null
  record?: RecoveryRecorder
}

/**
 * Brings one session back in step after an outage, from four reads that run together. Each is applied the moment it
 * arrives, and only while `isCurrent` holds: an answer that belongs to a lost connection changes nothing.
 */
export async function rebuildSessionSnapshot(
  client: LinkClient,
  deviceId: string,
  sessionId: string,
  connectionEpoch: number,
  options: RebuildSessionOptions,
  isCurrent: () => boolean,
): Promise<void> {
  const store = sessionMirror()
  const record = options.record ?? (() => {})
  const responsivenessCohort = options.responsivenessCohort ?? createDeviceSendCohort(deviceId)
  // This epoch, the message authority and the pending interactions must be captured before the
  // first read is sent. Taken later, they would already include changes made during the read, and
  // an old answer would pass as current.
  const projectionEpoch = store.captureInputProjectionAuthorityEpoch(sessionId)
  const authority: MessageAuthority = store.hasSessionMessageDetailEntered(sessionId)
    ? { kind: 'detail', authority: store.captureSessionMessageAuthority(sessionId) }
    : { kind: 'unentered', authority: store.captureUnenteredSessionMessageAuthority(sessionId) }
  const interactions = store.getPendingInteractions(sessionId)
  const subscriptionIdentity = options.subscriptionIdentity ?? null
  const request: SessionSnapshotRequest = { deviceId, sessionId, connectionEpoch, subscriptionIdentity }
  const call = <Result>(channel: string, ...args: unknown[]) =>
    sendInvokeWithAccessHandling<Result>(client, deviceId, channel, [sessionId, ...args], { responsivenessCohort })

  const applyWindow = (page: MessagePage | null): boolean => {
    // A null page means that the host's answer was not a list or that bridging gave none; the rows
    // already shown then stay.
    if (!page || !isCurrent()) return false
    const moreBeyondWindow = shouldKeepOlderMessagesAffordance(page)
    if (authority.kind === 'detail') {
      const write = { authority: authority.authority, moreBeyondWindow }
      return store.setLatestMessageWindow(sessionId, page.messages, write)
    }
    // The unentered case checks its authority here, directly before the write, because the write
    // below doesn't carry it. The detail case hands it to the store along with the rows.
    if (!authority.authority || !store.canCommitUnenteredSessionMessageWindow(authority.authority, deviceId))
      return false
    return store.setLatestMessageWindow(sessionId, page.messages, { moreBeyondWindow })
  }
  const readWindow = async (): Promise<MessagePage | null> => {
    const messages = await runSessionMessagesSnapshotSingleFlight(request, PAGE_SIZE, authority, () =>
      call<MessageRow[]>('local-db:messages:list', { limit: PAGE_SIZE }),
    )
    if (!Array.isArray(messages)) return null
    const sizes = createPageSizes()
    // The newest page may not reach back to the rows already held, for example after more than
    // PAGE_SIZE new messages. The store decides whether such a gap exists, and older pages are
    // then read to close it.
    return bridgeLatestMessagePage(readMessagePage(messages, PAGE_SIZE), {
      isCurrent,
      needsBridge: (rows, more) => store.latestMessageWindowNeedsBridge(sessionId, rows, more),
      readBefore: (before) =>
        listMessagesWithPayloadRetry((limit) => call<MessageRow[]>('local-db:messages:list', { limit, before }), sizes),
    })
  }
  const view = historyViews().find(deviceId, sessionId)
  const refreshHistory = async (): Promise<boolean | MessagePage | null> => {
    const refreshed = view ? await refreshHistoryView(view, request, isCurrent) : null
    // Only null falls through to the page read. A false from the view stays false, since a
    // superseded view must not be overwritten by a plain page.
    return refreshed ?? readWindow()
  }

  const parts = await Promise.all([
    settleMeasuredSnapshot(
      refreshHistory,
      (history) => (typeof history === 'boolean' ? history : applyWindow(history)),
      (outcome) => record('history', outcome),
    ),
    settleMeasuredSnapshot(
      () =>
        runSessionPendingInteractionsSnapshotSingleFlight(request, interactions, () =>
          call<PendingInteraction[]>('tamber:get-pending-interactions'),
        ),
      (list) => {
        // Currency is checked at the moment of writing, not only before the request, as the
        // connection may be lost while the answer is on its way.
        if (!isCurrent() || !Array.isArray(list)) return false
        store.setPendingInteractions(sessionId, list, { finalizeStreaming: true, deviceId })
        return true
      },
      (outcome) => record('pending', outcome),
    ),
    settleMeasuredSnapshot(
      () =>
        runSessionProjectionSnapshotSingleFlight(request, projectionEpoch, () =>
          call<InputProjection | null>('tamber:input:get-projection'),
        ),
      (projection) =>
        isCurrent() && !!projection && store.setInputProjectionIfCurrent(sessionId, projection, projectionEpoch),
      (outcome) => record('projection', outcome),
    ),
    settleMeasuredSnapshot(
      () => call<GoalStatus | null | undefined>('tamber:goal:get-status'),
      (status) => {
        // A null status is an answer and is stored; undefined is not, and leaves the former status
        // in place.
        if (!isCurrent() || status === undefined) return false
        store.setGoalStatus(sessionId, status)
        return true
      },
      (outcome) => record('goal', outcome),
    ),
  ])
  // Judged only after all four have settled, so one failed read doesn't keep the others from being
  // applied.
  const verdict = classifySnapshotBatchFailure(parts)
  // Whatever mix of passing failures occurred, and even if all four reads failed that way, the
  // caller gets this one coded error.
  if (verdict.kind === 'partial-transient') throw new CodedError('INVOKE_TIMEOUT', 'partial snapshot needs retry')
  if (verdict.kind === 'reject') throw verdict.error
}

/** True: the view is up to date; false: superseded; null: this host has no history views. */
async function refreshHistoryView(
  view: HistoryView,
  { deviceId, sessionId, subscriptionIdentity }: SessionSnapshotRequest,
  isCurrent: () => boolean,
): Promise<boolean | null> {
  // An inactive view ends the history part without a refresh and without a page read.
  if (!view.isActive()) return false
  // The identity is compared with null because 0 would be a valid number here.
  await view.refresh(false, subscriptionIdentity !== null)
  // During the refresh the connection may have changed, the view may have been closed, or another
  // view may have taken its place for the same session.
  if (!isCurrent() || !view.isActive() || historyViews().find(deviceId, sessionId) !== view) return false
  const { ready, error } = view.getSnapshot()
  // This test must come before the throw: a host without history views is no failure, and null
  // sends the caller on to the page read.
  if (error && isHistoryViewUnavailable(error)) return null
  if (error) throw error
  return ready
}

export type SnapshotBatchVerdict = { kind: 'complete' | 'partial-transient' } | { kind: 'reject'; error: unknown }

/** A lasting refusal tells the caller more than a passing one; a read that was overtaken is nobody's failure. */
export function classifySnapshotBatchFailure(parts: readonly SettledSnapshot<unknown>[]): SnapshotBatchVerdict {
  // One passing error and one overtaken read give partial-transient; an overtaken read alone gives
  // complete.
  const reasons = parts
    .flatMap((part) => (part.status === 'rejected' ? [part.reason] : []))
    .filter((reason) => !(reason instanceof SnapshotReadSupersededError))
  // Order of the parts matters only among lasting errors: a timeout in the first part and a
  // refusal in the third reject with the refusal.
  const lasting = reasons.find((reason) => !isTransientRemoteError(reason))
  if (lasting !== undefined) return { kind: 'reject', error: lasting }
  return { kind: reasons.length > 0 ? 'partial-transient' : 'complete' }
}
