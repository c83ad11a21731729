/*
 * Ties the outbox to the signed-in account, the device link and the session store. It builds
 * guarded calls to a computer, hands them as steps to the delivery loop, and runs message leases,
 * the settling of new sessions and delivery together on each outbox change, creation change, timer
 * tick or `wake`. The account is read once at creation, and everything checks `isCurrent` against
 * it. A stopped service does not start again; another account needs a new one.
 */
import { HOST } from 'tamber-shared/channels'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { type Clock, every, systemClock } from '@/lib/clock'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { isCreation, isGivenUpCreation } from '../../new-session/creation/creation-records'
import { createCreationSettler } from '../../new-session/creation/creation-settler'
import { type SessionCreations, sessionCreations } from '../../new-session/creation/session-creations'
import { isExplicitRemoteNotFoundError } from '../../new-session/remote-not-found'
import type { RemoteSession } from '../../store/remote-session'
import { remoteSessionStore } from '../../store/remote-session-store'
import type { MediaRequest } from '../attachments/attachment-objects'
import { uploadMobileAttachmentFromFile } from '../attachments/attachment-upload'
import { cacheOutboxHistory } from '../pending/outbox-history-cache'
import type { DurableOutbox } from '../records/durable-outbox'
import { cleanupOutboxResources, discardOutboxUploads, mobileDurableOutbox } from '../records/mobile-outbox'
import { createOutboxMessageLeases } from '../records/outbox-message-leases'
import {
  isDurableCreationDraft,
  isDurableOutboxSettled,
  type OutboxRecord,
  outboxStorageKey,
  type RetainedUpload,
} from '../records/outbox-record'
import { validateOutboxResourceBinding } from '../records/resource-binding'
import { durableOutboxUploadUri } from '../records/retained-files'
import { prepareMobileQueuedSessionReferences } from '../references/session-references'
import { DeliveryDelayedError } from './delivery-errors'
import type { DeliveryProjection, OutboxDeliveryOptions } from './delivery-steps'
import { createHostProjections } from './host-projections'
import { createDurableOutboxDelivery } from './outbox-delivery'
import { createOutboxSessionAccess, type GuardedInvoke } from './outbox-session-access'
import { canConnectOutboxPeer, outboxNeedsReconciliation } from './outbox-sessions'
import { buildOutboxMessage } from './prepare-input'
import { unarchiveSessionAfterSend } from './unarchive-after-send'

export type OutboxLink = Pick<
  DeviceLinkContextValue,
  'status' | 'connectionEpoch' | 'getConnectionState' | 'getPresenceAvailability' | 'openLink' | 'invoke'
>

export interface OutboxServiceOptions {
  outbox?: DurableOutbox
  creations?: SessionCreations
  /** The computers as they are within reach now. */
  getLink: () => OutboxLink
  getAccessToken: () => Promise<string | null>
  mediaRequest?: MediaRequest
  isForeground: () => boolean
  /** Whether the phone has kept the history that shows a message. */
  cacheHistory?: typeof cacheOutboxHistory
  clock?: Clock
  /** How often records are looked at when nothing has happened. */
  intervalMs?: number
}

const INTERVAL_MS = 5_000

/** Carries the inputs of the account that is signed in now, until `stop`. */
export function createOutboxService(options: OutboxServiceOptions) {
  const { getLink, getAccessToken, mediaRequest: request, isForeground, clock = systemClock } = options
  // Without these options the service works on the app-wide outbox and creations.
  const { outbox = mobileDurableOutbox, creations = sessionCreations } = options
  const owner = getMobileAuthOwner()
  let isActive = true
  // Turns false for good after `stop`, and also as soon as the owner captured above is no longer
  // the current one.
  const isCurrent = () => isActive && owner.accountKey !== '' && isMobileAuthOwnerCurrent(owner)
  const guard = () => {
    if (!isCurrent()) throw new CodedError('OUTBOX_OWNER_CHANGED')
  }
  // An account can change while work is pending, so the result is withheld unless the owner still
  // holds afterwards.
  const guarded = async <Result>(work: Promise<Result>): Promise<Result> => {
    const result = await work
    guard()
    return result
  }

  /** The last check runs right before the call is written: nothing goes out for an account that has left. */
  const ownerInvoke: GuardedInvoke = async <Result>(
    deviceId: string,
    channel: string,
    args?: unknown[],
    invokeOptions: Parameters<GuardedInvoke>[3] = {},
  ) => {
    guard()
    // The link is fetched again after this wait, because `getLink` may return a newer one by then.
    await guarded(getLink().openLink(deviceId))
    // The owner is checked first, then the caller's own condition, such as the record check of
    // `invokeOwned`.
    const preSend = () => {
      guard()
      invokeOptions.preSend?.()
    }
    // `preSend` has to come after the spread; the other way round, a caller's `preSend` would
    // replace the owner check instead of running inside it.
    return guarded(getLink().invoke<Result>(deviceId, channel, args, { ...invokeOptions, preSend }))
  }

  // A record that waits for its history on disk still needs its session, until it is settled.
  const needsReconciliation = (record: OutboxRecord) =>
    outboxNeedsReconciliation(record, !isDurableOutboxSettled(record))
  const access = createOutboxSessionAccess({
    getSessions: () => remoteSessionStore.getSessions(),
    readSession: ({ deviceId, item }) =>
      ownerInvoke<RemoteSession | null>(deviceId, HOST.getSession.channel, [item.sessionId]),
    guard,
    getRecords: outbox.getSnapshot,
    invoke: ownerInvoke,
    isForeground,
    needsReconciliation,
    canConnect: (deviceId) => canConnectOutboxPeer(getLink(), deviceId),
    hasCreationTask: creations.hasLiveNewSessionCreation,
    isCurrent,
  })
  // Calls through this transport also demand that the record is still in the outbox and its
  // session not hidden, before and after each call.
  const transportOf = (record: OutboxRecord) =>
    createMobileTamberTransport({ deviceId: record.deviceId, invoke: access.invokeOwned(record), isCurrent })

  // Looks for this very object, not its id: once the snapshot holds another object for the same
  // input, work on the old one ends.
  const isHeld = (record: OutboxRecord) => isCurrent() && outbox.getSnapshot().includes(record)
  const uploads = { owner, getToken: getAccessToken, request }

  async function upload(record: OutboxRecord, entry: RetainedUpload) {
    // The record is checked after this wait and before the file is sent, because it can be
    // withdrawn or rewritten while the token is fetched.
    const token = await guarded(getAccessToken())
    if (!isHeld(record)) throw new CodedError('OUTBOX_STALE_WRITE')
    if (!token) throw new CodedError('OUTBOX_OWNER_CHANGED')
    const { deviceId } = record
    const attachment = await uploadMobileAttachmentFromFile(entry, durableOutboxUploadUri(record, entry), {
      token,
      deviceId,
      sharedTaskId: parseSharedTaskPeer(deviceId)?.sharedTaskId,
      // Lets a running upload find out that its record has changed.
      isActive: () => isHeld(record),
      deps: { request },
    })
    // The file is already uploaded here, but no record is left to refer to it, so it is discarded
    // before the error is thrown.
    if (!isHeld(record)) {
      discardOutboxUploads(record, uploads, [attachment])
      throw new CodedError('OUTBOX_OWNER_CHANGED')
    }
    // The annotation fields live on the retained entry, not in the upload's answer, and are added
    // only when set.
    const { annotated, annotationRegions } = entry
    return { ...attachment, ...(annotated && { annotated }), ...(annotationRegions && { annotationRegions }) }
  }

  // Prefers the epoch of the one computer and falls back to that of the whole link. A new number
  // makes what was remembered under the old one unusable, so the queue is asked for again.
  const projections = createHostProjections(
    (deviceId) => getLink().getConnectionState?.(deviceId).connectionEpoch ?? getLink().connectionEpoch,
  )
  const steps: OutboxDeliveryOptions = {
    store: outbox,
    isCurrent,
    canRun: access.canRun,
    clock,
    upload,
    discardUploads: (record, attachments) => discardOutboxUploads(record, uploads, attachments),
    cleanup: (record, discardsUploads) => cleanupOutboxResources(record, uploads, discardsUploads),
    describeError: humanizeRemoteError,
    trace: (message, data) => log('info', 'outbox', message, data),

    async sessionPolicy(record) {
      const policy = await access.sessionPolicy(record)
      // A session that its computer no longer has will never take the input: say so instead of waiting for ever.
      if (policy === 'wait')
        await access.readSessionOnce(record).catch((error) => {
          // Only an explicit "not found" leaves this step and fails the input. Any other error is
          // dropped, and the answer stays 'wait'.
          if (isExplicitRemoteNotFoundError(error)) throw error
        })
      return policy
    },
    async prepare(record) {
      // Shares its read with `sessionPolicy` if that was less than two seconds ago. A missing
      // session or one without a working directory makes `buildOutboxMessage` throw.
      const session = await guarded(access.readSessionOnce(record))
      const message = buildOutboxMessage(record, session)
      const { getSessionDeviceId } = remoteSessionStore
      return prepareMobileQueuedSessionReferences(
        message,
        access.invokeOwned(record),
        getSessionDeviceId,
        record.deviceId,
      )
    },
    // Only inputs bound to a resource are checked, and this comes right before the handover
    // because the binding can change while an input waits.
    async beforeEnqueue(record) {
      const { resourceRef, deviceId, item } = record
      if (resourceRef)
        await validateOutboxResourceBinding(access.invokeOwned(record), deviceId, item.sessionId, resourceRef)
    },
    async enqueue(record) {
      const { prepared, sendAtMs, clearBoundaryMs, item } = record
      // The message must have been prepared and stored on the record before this step; without it
      // the record counts as stale.
      if (!prepared) throw new CodedError('OUTBOX_STALE_WRITE')
      // A boundary of null is a real value and is sent as null; only undefined leaves
      // `expectedClearBoundaryMs` out.
      return transportOf(record).input.enqueue(item.sessionId, prepared, {
        sendAtMs: sendAtMs as number,
        ...(clearBoundaryMs !== undefined && { expectedClearBoundaryMs: clearBoundaryMs }),
      })
    },
    // Uses `ownerInvoke`, which checks the account but not the record, so it still works when the
    // record has since been rewritten or removed.
    noteTaken: ({ deviceId, item }) =>
      unarchiveSessionAfterSend(item.sessionId, deviceId, ownerInvoke, () =>
        ownerInvoke<RemoteSession | null>(deviceId, HOST.getSession.channel, [item.sessionId]),
      ),
    async withdraw(record) {
      const { sessionId, clientId } = record.item
      // The store's epochs are noted before the request goes out. `apply` passes them on with the
      // answer, so the store can refuse one that has been overtaken by a newer state.
      projections.captureAuthority(record)
      const left = await transportOf(record).input.remove(sessionId, clientId)
      projections.apply(record, left)
      return left as unknown as DeliveryProjection
    },

    knownProjection: projections.known,
    // Captures the epochs but does not apply the answer; `applyProjection` does that as a separate
    // step and uses up the capture.
    async readProjection(record) {
      projections.captureAuthority(record)
      return (await transportOf(record).input.getProjection(record.item.sessionId)) as unknown as DeliveryProjection
    },
    applyProjection(record, projection) {
      guard()
      projections.apply(record, projection)
    },
    async history(record) {
      const { sessionId, clientId } = record.item
      // Taken before the read, so that the merge below is judged by the store's state at the time
      // of asking.
      const authority = remoteSessionStore.captureSessionMessageAuthority(sessionId)
      const rows = await transportOf(record).aroundMessagesByClientId(sessionId, clientId, { radius: 1 })
      guard()
      // Finding the client id is not enough: the row must also be the user's own message.
      // Neighbouring rows alone prove nothing, and then nothing is merged.
      const isFound = rows.some((row) => row.clientId === clientId && row.role === 'user')
      if (isFound) remoteSessionStore.mergeMessages(sessionId, rows, { authority })
      return isFound
    },
    cacheHistory: ({ deviceId, item }) =>
      (options.cacheHistory ?? cacheOutboxHistory)(deviceId, item.sessionId, item.clientId, isCurrent),
    async reconcileDraft(record) {
      try {
        await outbox.reconcileDrafts(record.item.sessionId)
      } catch (error) {
        // A draft that cannot be read is shown to nobody, so nothing of it can be sent twice.
        if (errorMessage(error) !== 'COMPOSER_DRAFT_INVALID') throw new DeliveryDelayedError(errorMessage(error))
      }
      // Reconciling may have put a new object in the outbox, and later identity checks need that
      // one. It is found by storage key; if there is none, the given record goes back unchanged.
      const key = outboxStorageKey(record)
      return outbox.getSnapshot().find((other) => outboxStorageKey(other) === key) ?? record
    },
  }

  const delivery = createDurableOutboxDelivery(steps)
  const leases = createOutboxMessageLeases({
    isCurrent,
    getRecords: outbox.getSnapshot,
    hidden: access.hidden,
    // Returns true only for a creation that is still a draft or was given up, and hides its
    // session in that case.
    dismissUnmade(record) {
      const isUnmade = isDurableCreationDraft(record) || isGivenUpCreation(record)
      if (isUnmade) creations.hideUnmadeSession(record)
      return isUnmade
    },
    sessionOfCreation: (record) => (isCreation(record) ? creations.sessionOfCreation(record) : null),
    store: remoteSessionStore,
    needsReconciliation,
  })

  const settler = createCreationSettler({
    ...{ outbox, clock, isCurrent },
    isBusy: creations.hasLiveNewSessionCreation,
    canAsk: (deviceId) => isForeground() && canConnectOutboxPeer(getLink(), deviceId),
    // A computer counts as away only when the phone itself is online and presence says false.
    // Unknown presence, or a phone that is offline, is no evidence.
    isAway: (deviceId) => getLink().status === 'online' && getLink().getPresenceAvailability(deviceId) === false,
    // Bound to the account alone, unlike `transportOf`, so a call does not fail because the
    // creation's record has changed.
    transportOf: (record) => createMobileTamberTransport({ deviceId: record.deviceId, invoke: ownerInvoke, isCurrent }),
  })

  // May be called at any time and as often as needed, even by the outbox writes that delivery
  // itself causes: overlapping calls are absorbed by the delivery loop. Failures are logged rather
  // than thrown, since no caller waits for them.
  const run = () => {
    leases.refresh()
    settler.run()
    delivery.run().catch((error) => log('warn', 'outbox', 'delivery failed', { reason: errorMessage(error) }))
  }
  const subscriptions = [outbox.subscribe(run), creations.subscribeNewSessionCreationTasks(run)]
  const stopTimer = every(options.intervalMs ?? INTERVAL_MS, run, clock)
  // The first round comes once the account's records are active. A failed activation is not
  // reported here, and the timer goes on.
  outbox.activate(owner.accountKey).then(run, () => undefined)

  return {
    /** The road has changed, or the app has come back: what waits for a better moment tries at once. */
    wake(): void {
      // Clearing the pauses starts nothing by itself, hence the `run` after it.
      delivery.wake()
      run()
    },
    stop(): void {
      // Comes first, so that calls still under way fail their next guard while the rest is taken
      // down.
      isActive = false
      for (const unsubscribe of subscriptions) unsubscribe()
      stopTimer()
      delivery.stop()
      leases.dispose()
    },
  }
}
