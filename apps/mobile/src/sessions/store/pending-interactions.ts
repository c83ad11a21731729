/*
 * Keeps, per session, the requests that wait for an answer, and remembers which revisions are
 * settled so that late news cannot revive them. Full reads and single pushes are both validated
 * and checked against the settled revisions, then go through one commit that tells the store's
 * listeners only about real changes.
 */
import type { PendingInteraction } from 'tamber-shared/records'
import { asRecord, readName } from '@/lib/read-record'
import { deepValueEqual } from './record-equality'
import type { StoreCore } from './store-core'

/**
 * One shared list, so that repeated reads of an empty session return the same reference.
 */
const NONE: readonly PendingInteraction[] = []

/** What agents wait for. A request that was settled once does not come back with an older push or read. */
export class PendingInteractions {
  private readonly core: StoreCore
  private readonly bySession = new Map<string, readonly PendingInteraction[]>()
  /** Request id to the highest revision that is settled. */
  private readonly settled = new Map<string, number>()

  constructor(core: StoreCore) {
    this.core = core
  }

  get(sessionId: string): readonly PendingInteraction[] {
    return this.bySession.get(sessionId) ?? NONE
  }

  /** A read of all that waits: what it lacks is settled. */
  set(sessionId: string, list: readonly unknown[]): void {
    const waiting = list.flatMap((entry) => readInteraction(entry) ?? []).filter((entry) => !this.isSettled(entry))
    this.commit(sessionId, waiting)
  }

  /** A request that appears, or a newer form of one. */
  apply(sessionId: string, entry: unknown): void {
    const incoming = readInteraction(entry)
    if (!incoming || this.isSettled(incoming)) return
    const held = this.get(sessionId)
    const known = held.find(({ request }) => request.requestId === incoming.request.requestId)
    // A missing revision counts as 0. An equal revision still replaces the held form, in the same
    // position.
    if (known && (known.request.revision ?? 0) > (incoming.request.revision ?? 0)) return
    this.commit(sessionId, known ? held.map((other) => (other === known ? incoming : other)) : [...held, incoming])
  }

  dismiss(sessionId: string, requestId: string, revision?: number): void {
    // Without a revision every form of the request is settled. The mark only rises: after 5, a
    // dismissal at 3 leaves it at 5, so revision 4 stays out and 6 may appear.
    this.settled.set(requestId, Math.max(revision ?? Number.MAX_SAFE_INTEGER, this.settled.get(requestId) ?? 0))
    this.commit(
      sessionId,
      this.get(sessionId).filter(({ request }) => request.requestId !== requestId),
    )
  }

  forget(sessionId: string): void {
    // The settled marks stay, since they are kept by request id and must still stop an older push.
    this.bySession.delete(sessionId)
  }

  clear(): void {
    this.bySession.clear()
    this.settled.clear()
  }

  private isSettled({ request: { requestId, revision = 0 } }: PendingInteraction): boolean {
    const settled = this.settled.get(requestId)
    return settled !== undefined && revision <= settled
  }

  private commit(sessionId: string, requests: readonly PendingInteraction[]): void {
    // An equal list keeps its old reference and wakes nobody.
    if (deepValueEqual(requests, this.get(sessionId))) return
    if (requests.length > 0) this.bySession.set(sessionId, requests)
    else this.bySession.delete(sessionId)
    this.core.bumpHomeStatus()
    this.core.emit()
  }
}

function readInteraction(entry: unknown): PendingInteraction | null {
  const request = asRecord(asRecord(entry)?.request)
  // Only the request's id and kind are checked; the other fields are passed on as they came.
  return request && readName(request.requestId) && readName(request.kind) ? (entry as PendingInteraction) : null
}
