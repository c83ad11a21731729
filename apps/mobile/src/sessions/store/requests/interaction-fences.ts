import type { PendingInteraction } from 'tamber-shared/records'
import { readInteger, readName } from '@/lib/read-record'

const WITHOUT_END = Number.POSITIVE_INFINITY

/**
 * Requests that are over and must not come back with an older push or read. What is remembered for each is the smallest
 * revision that would be news.
 */
export class InteractionFences {
  private readonly settled = new Map<string, Map<string, number>>()
  /** Over without a revision to go by: hidden for as long as the host goes on listing them. */
  private readonly untilUnlisted = new Map<string, Set<string>>()
  /** Answers on their way to the host. */
  private readonly dismissing = new Map<string, Map<string, number>>()

  isSuppressed(sessionId: string, { request }: PendingInteraction): boolean {
    const requestId = readName(request.requestId)
    if (!requestId) return false
    if (this.untilUnlisted.get(sessionId)?.has(requestId)) return true
    const revision = readInteger(request.revision, 0) ?? -1
    const fences = [this.settled, this.dismissing].map((of) => of.get(sessionId)?.get(requestId))
    return fences.some((fence) => fence !== undefined && revision < fence)
  }

  /** False when as much was known already. */
  raise(sessionId: string, requestId: string, settledRevision: number): boolean {
    const fences = this.settled.get(sessionId) ?? new Map<string, number>()
    if ((fences.get(requestId) ?? 0) > settledRevision) return false
    this.settled.set(sessionId, fences.set(requestId, settledRevision + 1))
    return true
  }

  hideUntilUnlisted(sessionId: string, requestId: string): void {
    this.untilUnlisted.set(sessionId, (this.untilUnlisted.get(sessionId) ?? new Set()).add(requestId))
    this.dismissing.get(sessionId)?.delete(requestId)
  }

  /** What the host does not name any more needs no hiding. */
  noteListed(sessionId: string, requestIds: ReadonlySet<string | null>): void {
    const hidden = this.untilUnlisted.get(sessionId)
    for (const requestId of hidden ?? []) if (!requestIds.has(requestId)) hidden?.delete(requestId)
  }

  beginDismiss(sessionId: string, requestId: string, revision: number | null | undefined): void {
    const fences = this.dismissing.get(sessionId) ?? new Map<string, number>()
    this.dismissing.set(sessionId, fences.set(requestId, revision == null ? WITHOUT_END : revision + 1))
  }

  /** False when the request was withdrawn meanwhile. */
  endDismiss(sessionId: string, requestId: string, isConfirmed: boolean): boolean {
    const fences = this.dismissing.get(sessionId)
    const fence = fences?.get(requestId)
    if (fence === undefined) return false
    fences?.delete(requestId)
    if (isConfirmed && fence === WITHOUT_END) this.hideUntilUnlisted(sessionId, requestId)
    else if (isConfirmed) this.raise(sessionId, requestId, fence - 1)
    return true
  }

  forget(sessionId: string): void {
    this.settled.delete(sessionId)
  }
  clear(): void {
    for (const of of [this.settled, this.untilUnlisted, this.dismissing]) of.clear()
  }
}
