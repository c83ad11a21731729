/*
 * Keeps a local copy of async questions for each session and lays it over the list that the
 * interactions part holds. A question enters through protectAsyncQuestion and screens read the
 * merged list. Once an answer is taken the host's copy is withdrawn, but the held copy stays until
 * it is released, forgotten or cleared. Held lists are replaced, not altered, so comparing
 * references tells whether a merged list is still good.
 */
import type { PendingInteraction } from 'tamber-shared/records'
import type { SessionParts } from '../session-parts'
import { requestIdOf } from './pending-interactions'

type Needs = Pick<SessionParts, 'core' | 'interactions' | 'lifecycle'>

/** Questions that the user has begun to answer: they stay on screen, whatever the host lists meanwhile. */
export class ProtectedQuestions {
  private readonly parts: Needs
  private readonly held = new Map<string, readonly PendingInteraction[]>()
  private readonly visible = new Map<string, Record<'raw' | 'kept' | 'result', readonly PendingInteraction[]>>()

  constructor(parts: Needs) {
    this.parts = parts
  }

  has = (sessionId: string): boolean => this.held.has(sessionId)

  protectAsyncQuestion(sessionId: string, interaction: PendingInteraction): void {
    const { kind, delivery } = interaction.request
    const kept = this.held.get(sessionId) ?? []
    if (kind !== 'ask_user_question' || delivery !== 'async') return
    // A second call for the same request keeps the copy that was held first and emits nothing.
    if (kept.some((other) => requestIdOf(other) === requestIdOf(interaction))) return
    this.held.set(sessionId, [...kept, { ...interaction, retainedDraft: true }])
    this.parts.core.emit()
  }

  /** Its answer was taken: the host's own copy of the question is over with it. */
  confirmProtectedQuestion(sessionId: string, requestId: string): void {
    this.parts.interactions.withdrawInteraction(sessionId, requestId)
  }

  releaseProtectedQuestion(sessionId: string, requestId: string): void {
    const kept = this.held.get(sessionId) ?? []
    const left = kept.filter((other) => requestIdOf(other) !== requestId)
    if (left.length === kept.length) return
    // The key must go with the last question: has() looks at the key and not at the length, so an
    // empty list would keep the session protected.
    if (left.length > 0) this.held.set(sessionId, left)
    else this.held.delete(sessionId)
    this.visible.delete(sessionId)
    // Runs after the held list has shrunk, since has() is one of the things that keep a session
    // from being given up.
    this.parts.lifecycle.retryPendingReclaim(sessionId)
    this.parts.core.emit()
  }

  /** What screens show; the same list while neither part of it changes. */
  getVisiblePendingInteractions(sessionId: string): readonly PendingInteraction[] {
    const raw = this.parts.interactions.getPendingInteractions(sessionId)
    const kept = this.held.get(sessionId)
    if (!kept) return raw
    const cached = this.visible.get(sessionId)
    if (cached?.raw === raw && cached.kept === kept) return cached.result
    const names = new Set(kept.map(requestIdOf))
    // A held copy wins over the raw entry with the same request id and comes first: held [A] and
    // raw [B, A] give [A, B], with A the held one.
    const result = [...kept, ...raw.filter((entry) => !names.has(requestIdOf(entry)))]
    this.visible.set(sessionId, { raw, kept, result })
    return result
  }

  forget(sessionId: string): boolean {
    this.visible.delete(sessionId)
    return this.held.delete(sessionId)
  }
  clear(): void {
    this.held.clear()
    this.visible.clear()
  }
}
