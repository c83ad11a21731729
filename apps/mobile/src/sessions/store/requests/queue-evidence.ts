/** More inputs than anybody queues at once. */
const EVIDENCE_LIMIT = 200

/** When the host was seen to hold an input in its queue, and when that input was seen to have left it. */
export class QueueEvidence {
  private readonly epochs = new Map<string, number>()
  /** Client id to the epoch, negative for one that has left; oldest first. */
  private readonly seen = new Map<string, Map<string, number>>()
  private counter = 0
  private base = 0

  epochOf = (sessionId: string): number => this.epochs.get(sessionId) ?? this.base
  queuedAt = (sessionId: string, clientId: string): number =>
    this.seen.get(sessionId)?.get(clientId) ?? Number.NEGATIVE_INFINITY
  queued = (sessionId: string): string[] =>
    [...(this.seen.get(sessionId) ?? [])].flatMap(([clientId, epoch]) => (epoch > 0 ? [clientId] : []))

  recordInputProjectionRemoteEvidence(sessionId: string, clientIds: readonly string[], settled = false): void {
    const epoch = ++this.counter
    this.epochs.set(sessionId, epoch)
    if (clientIds.length === 0) return
    const seen = this.seen.get(sessionId) ?? new Map<string, number>()
    this.seen.set(sessionId, seen)
    for (const clientId of clientIds) {
      seen.delete(clientId)
      seen.set(clientId, settled ? -epoch : epoch)
    }
    for (const clientId of seen.keys()) {
      if (seen.size <= EVIDENCE_LIMIT) break
      seen.delete(clientId)
    }
  }

  forget(sessionId: string): void {
    this.epochs.delete(sessionId)
    this.seen.delete(sessionId)
  }
  clear(): void {
    this.epochs.clear()
    this.seen.clear()
    this.base = ++this.counter
  }
}
