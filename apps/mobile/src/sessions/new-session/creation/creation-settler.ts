import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { i18n } from '@/i18n/i18n'
import type { Clock } from '@/lib/clock'
import { errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { asRecord } from '@/lib/read-record'
import type { DurableOutbox, OutboxPatch } from '../../outbox/records/durable-outbox'
import {
  isDurableCreationDraft,
  isDurableOutboxSettled,
  type OutboxRecord,
  outboxStorageKey,
} from '../../outbox/records/outbox-record'
import { noteTeamNotStarted } from '../../team/start/start-team'
import { isExactRemoteSessionClaimed } from '../worktrees/worktree-recovery'
import {
  type CreationRecord,
  failedCreation,
  givenUpCreation,
  isBeingEdited,
  isCreation,
  isGivenUpCreation,
  isOpenCreation,
  madeCreation,
  mayHaveEmptySession,
} from './creation-records'

interface SettlerOptions {
  outbox: DurableOutbox
  clock: Clock
  isCurrent: () => boolean
  /** Somebody creates this session right now. */
  isBusy: (sessionId: string) => boolean
  canAsk: (deviceId: string) => boolean
  /** It is certain that the computer cannot be asked for now. */
  isAway: (deviceId: string) => boolean
  transportOf: (record: OutboxRecord) => MobileTamberTransport
}

/** A phone that has just started needs a moment to find its computers. */
const CONNECTING_MS = 5_000
/** None of the phone's requests is on its way for longer. */
const SETTLED_REQUEST_MS = 90_000

/**
 * Finishes what creations have left behind when the app or the way to the computer ended in between: a session that was
 * made gets its first message, a text without a session comes back as a draft, and a session that nobody wants and
 * nobody has written to is deleted.
 */
export function createCreationSettler(options: SettlerOptions) {
  const { outbox, clock, isCurrent, isBusy, canAsk, isAway, transportOf } = options
  const startedAt = clock.monotonic()
  const inFlight = new Set<string>()

  const needsSettling = (record: CreationRecord) =>
    isGivenUpCreation(record) ||
    (!isBeingEdited(outbox, record) &&
      (isOpenCreation(record) || (isDurableCreationDraft(record) && mayHaveEmptySession(record))))

  async function hasMessages(record: CreationRecord): Promise<boolean> {
    const { sessionId } = record.item
    const transport = transportOf(record)
    const queue = asRecord(await transport.input.getProjection(sessionId))?.pendingQueue
    if (!Array.isArray(queue) || queue.length > 0) return true
    return (await transport.listMessages(sessionId, { limit: 1 })).length > 0
  }

  async function settle(record: CreationRecord): Promise<OutboxPatch | null> {
    const { sessionId } = record.item
    const { creation } = record
    const { interrupted } = creation
    const isOpen = isOpenCreation(record)
    const notBegun = i18n.t('session.new.interrupted')
    if (!canAsk(record.deviceId)) {
      const isLost = isAway(record.deviceId) || clock.monotonic() - startedAt > CONNECTING_MS
      return isOpen && isLost
        ? failedCreation({ ...record, creation: { ...creation, interrupted: true } }, notBegun)
        : null
    }
    const transport = transportOf(record)
    const isThere = await isExactRemoteSessionClaimed(sessionId, transport.getSession)
    // A text that the user has seen as unsent goes out only by their own hand.
    const isStillSent = isOpen || (interrupted && !creation.edited)
    if (isThere && !isGivenUpCreation(record) && isStillSent) return madeCreation(record)
    if (isThere && !(await hasMessages(record))) {
      // Written down first: once the computer is asked to delete it, the session must not serve again.
      if (!isGivenUpCreation(record) && !record.creation.abandoned)
        return { creation: { ...creation, abandoned: true } }
      await transport.patchSessionMeta(sessionId, { status: 'deleted' })
    }
    // A request that was sent before may still be on its way.
    const isCertain = isThere || clock.now() - (record.creation.askedAt ?? 0) > SETTLED_REQUEST_MS
    if (isGivenUpCreation(record)) {
      const cleanupOutcome = record.creation.keepsUploads ? ('accepted' as const) : ('cancelled' as const)
      return isCertain ? { cleanupOutcome, state: 'host-owned' } : null
    }
    if (!isCertain) return isOpen ? failedCreation(record, notBegun) : null
    const settled = { ...creation, sessionGone: true, interrupted: undefined }
    return isOpen ? failedCreation({ ...record, creation: settled }, notBegun) : { creation: settled }
  }

  async function settleOne(record: CreationRecord): Promise<void> {
    const key = outboxStorageKey(record)
    if (inFlight.has(key)) return
    inFlight.add(key)
    try {
      const patch = await settle(record)
      const isFree = !isBusy(record.item.sessionId) && !isBeingEdited(outbox, record)
      if (!patch || !isCurrent() || !isFree || !outbox.getSnapshot().includes(record)) return
      await outbox.update(record, patch)
      const { team } = record.creation.draft
      const { deviceId, item } = record
      if (team && patch.creation?.made) noteTeamNotStarted({ deviceId, sessionId: item.sessionId }, team)
    } catch (error) {
      log('info', 'new-session', 'creation not settled yet', { reason: errorMessage(error) })
    } finally {
      inFlight.delete(key)
    }
  }

  return {
    run(): void {
      if (!isCurrent()) return
      const records = outbox.getSnapshot().filter(isCreation)
      for (const record of records) {
        if (isDurableOutboxSettled(record) || isBusy(record.item.sessionId)) continue
        const successor = records.find(({ creation }) => creation.replaces === outboxStorageKey(record))
        // The app ended between writing the new record and letting go of the old one.
        if (successor && !isGivenUpCreation(record))
          void outbox.update(record, givenUpCreation(record, successor)).catch(() => undefined)
        else if (needsSettling(record)) void settleOne(record)
      }
    },
  }
}
