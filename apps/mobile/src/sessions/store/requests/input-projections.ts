import {
  EMPTY_INPUT_PROJECTION,
  type InputProjection,
  normalizeInputProjection,
} from '../../composer/queue/input-projection'
import type { RemoteMessage } from '../messages/message-identity'
import type { SessionMessageLifecycle } from '../messages/session-message-lifecycle'
import { deepValueEqual } from '../record-equality'
import type { StoreCore } from '../store-core'
import { QueueEvidence } from './queue-evidence'

/**
 * What waits in each session's queue. A read of it can be overtaken by a change of the phone or by the message that left
 * the queue meanwhile: each of those moves the authority epoch, and an answer that was asked for before is refused.
 */
export class InputProjections {
  private readonly core: StoreCore
  private readonly lifecycle: SessionMessageLifecycle
  private readonly held = new Map<string, InputProjection>()
  /** Of sessions that are still being created: shown until the host has a queue of its own. */
  private readonly optimistic = new Map<string, InputProjection>()
  private readonly authority = new Map<string, number>()
  private readonly evidence = new QueueEvidence()
  private authorityCounter = 0
  private authorityBase = 0

  constructor(core: StoreCore, lifecycle: SessionMessageLifecycle) {
    this.core = core
    this.lifecycle = lifecycle
  }

  getInputProjection = (sessionId: string): InputProjection =>
    this.held.get(sessionId) ?? this.optimistic.get(sessionId) ?? EMPTY_INPUT_PROJECTION
  captureInputProjectionAuthorityEpoch = (sessionId: string): number =>
    this.authority.get(sessionId) ?? this.authorityBase
  captureInputProjectionRemoteEpoch = (sessionId: string): number => this.evidence.epochOf(sessionId)
  /** The host has had this input in its queue since then, whatever became of the answer that said so. */
  hasAuthoritativeQueuedItemSince = (sessionId: string, clientId: string, remoteEpoch: number): boolean =>
    this.evidence.queuedAt(sessionId, clientId) > remoteEpoch

  /** False when the queue was changed since the read began; that the host has the input counts all the same. */
  setInputProjectionIfCurrent(
    sessionId: string,
    projection: unknown,
    authorityEpoch: number,
    remoteEpoch?: number | null,
    acceptedClientId?: string | null,
  ): boolean {
    const accepted = acceptedClientId ? [acceptedClientId] : []
    const isStale =
      this.captureInputProjectionAuthorityEpoch(sessionId) !== authorityEpoch ||
      (remoteEpoch != null && this.evidence.epochOf(sessionId) !== remoteEpoch)
    if (isStale) {
      if (accepted.length > 0) this.evidence.recordInputProjectionRemoteEvidence(sessionId, accepted)
      return false
    }
    this.setInputProjection(sessionId, projection, accepted)
    return true
  }

  /** What the host answered to a change of its queue. */
  setInputProjection(sessionId: string, projection: unknown, accepted: readonly string[] = []): void {
    const next = normalizeInputProjection(projection, sessionId)
    this.evidence.recordInputProjectionRemoteEvidence(sessionId, [
      ...next.pendingQueue.map(({ clientId }) => clientId),
      ...accepted,
    ])
    this.bumpAuthority(sessionId)
    this.optimistic.delete(sessionId)
    this.commitInputProjection(sessionId, next)
  }

  setInputProjectionOptimistically(sessionId: string, projection: unknown): void {
    if (projection === null || projection === undefined) {
      if (this.optimistic.delete(sessionId)) this.core.emit()
    } else {
      this.optimistic.set(sessionId, normalizeInputProjection(projection, sessionId))
      this.core.emit()
    }
  }

  /** Inputs that became messages have left the queue. */
  settleInputProjectionFromMessages(sessionId: string, rows: readonly RemoteMessage[]): void {
    const waiting = this.queuedClientIds(sessionId)
    if (waiting.size === 0) return
    const names = rows.flatMap((row) => (row.role === 'user' && row.clientId ? [row.clientId] : []))
    this.settleInputProjectionClientIds(
      sessionId,
      names.filter((clientId) => waiting.has(clientId)),
    )
  }

  settleRemoved(sessionId: string, removed: readonly string[]): void {
    const waiting = this.queuedClientIds(sessionId)
    this.settleInputProjectionClientIds(
      sessionId,
      removed.filter((clientId) => waiting.has(clientId)),
    )
  }

  /** A run began or ended: what was read of the queue before tells nothing of it now. */
  noteRun(sessionId: string, isRunning: boolean): void {
    this.evidence.recordInputProjectionRemoteEvidence(sessionId, [])
    this.bumpAuthority(sessionId)
    const held = this.held.get(sessionId)
    if (!isRunning && held?.continuationTurnClientId)
      this.commitInputProjection(sessionId, { ...held, continuationTurnClientId: null })
  }

  /** The session was left, went away or its computer did; true when something was held. */
  drop(sessionId: string): boolean {
    this.bumpAuthority(sessionId)
    const hadOptimistic = this.optimistic.delete(sessionId)
    return this.held.delete(sessionId) || hadOptimistic
  }
  /** With all that was known of what the host had. */
  forget(sessionId: string): boolean {
    this.evidence.forget(sessionId)
    return this.drop(sessionId)
  }
  clear(): void {
    this.held.clear()
    this.optimistic.clear()
    this.evidence.clear()
    this.authority.clear()
    this.authorityBase = ++this.authorityCounter
  }

  private queuedClientIds(sessionId: string): Set<string> {
    const queue = this.getInputProjection(sessionId).pendingQueue.map(({ clientId }) => clientId)
    return new Set([...queue, ...this.evidence.queued(sessionId)])
  }

  private settleInputProjectionClientIds(sessionId: string, clientIds: readonly string[]): void {
    if (clientIds.length === 0) return
    const settled = new Set(clientIds)
    this.evidence.recordInputProjectionRemoteEvidence(sessionId, [...settled], true)
    for (const projections of [this.held, this.optimistic]) {
      const projection = projections.get(sessionId)
      const pendingQueue = projection?.pendingQueue.filter(({ clientId }) => !settled.has(clientId))
      if (!projection || !pendingQueue || pendingQueue.length === projection.pendingQueue.length) continue
      projections.set(sessionId, { ...projection, pendingQueue })
      this.bumpAuthority(sessionId)
      this.core.emit()
    }
  }

  private bumpAuthority(sessionId: string): void {
    this.authority.set(sessionId, ++this.authorityCounter)
  }

  private commitInputProjection(sessionId: string, projection: InputProjection): void {
    const isChanged = !deepValueEqual(this.getInputProjection(sessionId), projection)
    if (isChanged) this.held.set(sessionId, projection)
    if (projection.pendingQueue.length === 0) this.lifecycle.retryPendingReclaim(sessionId)
    if (isChanged) this.core.emit()
  }
}
