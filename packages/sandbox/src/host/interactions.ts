/*
 * Holds an agent's question open until a device answers or the session withdraws it. The agent
 * awaits the promise from ask, which also pushes the request to the phones; resolve or withdraw
 * then ends it through one shared step that forgets the request, tells the phones and settles the
 * promise. Answers are kept as text by request id, so that a repeated one can be recognised. All
 * of this lives in memory.
 */
import { randomUUID } from 'node:crypto'
import type { InteractionRequest, PendingInteraction } from 'tamber-shared/records'

type Push = (channel: string, payload: unknown) => void
export type Decision = Record<string, unknown> & { kind: string }

interface Waiting {
  sessionId: string
  request: InteractionRequest
  settle: (decision: Decision | null) => void
}

/** What agents ask of the user. Any device may answer; the first answer counts, the same one again is harmless. */
export class Interactions {
  private readonly waiting = new Map<string, Waiting>()
  /**
   * Just answered requests come in here. A withdrawn one leaves nothing, so a late answer to it
   * gets false.
   */
  private readonly settled = new Map<string, string>()
  private readonly push: Push

  constructor(push: Push) {
    this.push = push
  }

  /** Resolves to the decision, or to null when the request was withdrawn. */
  ask(sessionId: string, request: Record<string, unknown> & { kind: string }): Promise<Decision | null> {
    // Id and revision come after the spread, so the caller can't set them.
    const known = { ...request, requestId: randomUUID(), revision: 0 } as InteractionRequest
    return new Promise((settle) => {
      // Noted before anything is pushed, so that even an immediate answer finds the request.
      this.waiting.set(known.requestId, { sessionId, request: known, settle })
      this.tell(sessionId, { type: 'interaction_request', data: { request: known } })
      this.push('local-db:sessions:activity', {
        sessionId,
        phase: 'needs-interaction',
        interactionKind: known.kind,
        attention: true,
      })
    })
  }

  pending(sessionId: string): PendingInteraction[] {
    return [...this.waiting.values()]
      .filter((entry) => entry.sessionId === sessionId)
      .map(({ request }) => ({ request }))
  }

  /** False when the id is unknown, withdrawn or settled otherwise. */
  resolve(requestId: string, decision: Decision): boolean {
    // Answers are compared as text, so the same fields in another order count as a different
    // answer.
    const text = JSON.stringify(decision)
    const entry = this.waiting.get(requestId)
    if (!entry) return this.settled.get(requestId) === text
    // An answer of the wrong kind leaves the request open for a fitting one.
    if (decision.kind !== entry.request.kind) return false
    // A step on the way is accepted but settles nothing; the request waits for the final answer.
    if (decision.inProgress === true) return true
    this.settled.set(requestId, text)
    this.end(requestId, entry, decision)
    return true
  }

  withdraw(sessionId: string): void {
    // A Map allows entries to be deleted while it is walked, so end() can be called right here.
    for (const [requestId, entry] of this.waiting) if (entry.sessionId === sessionId) this.end(requestId, entry, null)
  }

  private end(requestId: string, entry: Waiting, decision: Decision | null): void {
    // Gone before anybody is told, so that a second answer can't settle it again.
    this.waiting.delete(requestId)
    this.tell(entry.sessionId, { type: 'interaction_dismissed', data: { requestId, revision: entry.request.revision } })
    entry.settle(decision)
  }

  private tell(sessionId: string, event: object): void {
    this.push('tamber:event', { sessionId, event })
  }
}
