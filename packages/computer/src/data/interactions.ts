import { isRecord } from 'tamber-shared/is-record'
import type { InteractionRequest, PendingInteraction } from 'tamber-shared/records'
import type { PushToPhones } from '../desktop.ts'
import { invalidRequest } from '../refusal.ts'

export type Question = Record<string, unknown> & { kind: string }
export type Decision = Record<string, unknown> & { kind: string }

interface Waiting {
  sessionId: string
  interaction: PendingInteraction
  /** Null when the request was withdrawn. */
  settle: (decision: Decision | null) => void
}
const REMEMBERED = 500

/** What agents ask of the user. Any device may answer; the first answer counts, the same one again is harmless. */
export class Interactions {
  private readonly waiting = new Map<string, Waiting>()
  private readonly settled = new Map<string, string>()
  private readonly push: PushToPhones
  private refusesNext = false

  constructor(push: PushToPhones) {
    this.push = push
  }

  /** `persistId` names the row that keeps the outcome, where there is one. */
  ask(sessionId: string, question: Question, settle: Waiting['settle'], persistId?: string): InteractionRequest {
    const request: InteractionRequest = { ...question, requestId: globalThis.crypto.randomUUID(), revision: 0 }
    const interaction = { request, ...(persistId && { persistId }) }
    this.waiting.set(request.requestId, { sessionId, interaction, settle })
    this.push('tamber:event', { sessionId, event: { type: 'interaction_request', data: interaction } })
    return request
  }

  /** The request as it is now; phones take it for news by its higher revision. */
  revise(requestId: string, changes: Record<string, unknown>): InteractionRequest | null {
    const entry = this.waiting.get(requestId)
    if (!entry) return null
    const { request } = entry.interaction
    entry.interaction = {
      ...entry.interaction,
      request: { ...request, ...changes, revision: Number(request.revision ?? 0) + 1 },
    }
    const event = { type: 'interaction_request', data: entry.interaction } as const
    this.push('tamber:event', { sessionId: entry.sessionId, event })
    return entry.interaction.request
  }

  pending(sessionId: string): PendingInteraction[] {
    return [...this.waiting.values()]
      .filter((entry) => entry.sessionId === sessionId)
      .map(({ interaction }) => interaction)
  }

  /** Null when nobody waits for it any more. */
  revisionOf(requestId: string): number | null {
    const request = this.waiting.get(requestId)?.interaction.request
    return request ? Number(request.revision ?? 0) : null
  }

  sessionOf(requestId: string): string | null {
    return this.waiting.get(requestId)?.sessionId ?? null
  }

  refuseNext(): void {
    this.refusesNext = true
  }

  /** False when the request is unknown, withdrawn or settled otherwise. */
  resolve(requestId: string, decision: Decision): boolean {
    const text = JSON.stringify(decision)
    const entry = this.waiting.get(requestId)
    if (!entry) return this.settled.get(requestId) === text
    const { request } = entry.interaction
    if (decision.kind !== request.kind) return false
    if (this.refusesNext) {
      this.refusesNext = false
      return false
    }
    if (decision.inProgress === true) return true
    // The phone decided about an earlier state of it.
    if (decision.expectedRevision !== undefined && decision.expectedRevision !== request.revision) return false
    checkDecision(request, decision)
    // The others only say how the user goes about it.
    if (decision.kind === 'input_handoff' && decision.action !== 'done' && decision.action !== 'cancel') return true
    this.settled.set(requestId, text)
    const [oldest] = this.settled.keys()
    if (this.settled.size > REMEMBERED && oldest) this.settled.delete(oldest)
    this.end(requestId, entry, decision)
    return true
  }

  /** Somebody at the computer itself has done what was asked. */
  settleHere(requestId: string, decision: Decision): void {
    const entry = this.waiting.get(requestId)
    if (entry) this.end(requestId, entry, decision)
  }

  /** Takes back what a turn waits for. A question that it left behind stays until it is answered. */
  withdraw(sessionId: string): void {
    for (const [requestId, entry] of this.waiting) {
      const isLeftBehind = entry.interaction.request.delivery === 'async'
      if (entry.sessionId === sessionId && !isLeftBehind) this.end(requestId, entry, null)
    }
  }

  private end(requestId: string, { sessionId, interaction, settle }: Waiting, decision: Decision | null): void {
    this.waiting.delete(requestId)
    const data = { requestId, revision: interaction.request.revision }
    this.push('tamber:event', { sessionId, event: { type: 'interaction_dismissed', data } })
    settle(decision)
  }
}

const isText = (value: unknown) => typeof value === 'string' && value.trim() !== ''

/** An answer that the agent could not read must not pass for one. */
function checkDecision(request: InteractionRequest, decision: Decision): void {
  const { kind, behavior, permissionUpdates } = decision
  if (kind === 'permission') {
    if (behavior !== 'allow' && behavior !== 'deny') throw invalidRequest('behavior must be "allow" or "deny"')
    if (permissionUpdates === undefined) return
    const offered = new Set((request.suggestions as unknown[] | undefined)?.map((entry) => JSON.stringify(entry)))
    const isOffered = (update: unknown) => offered.has(JSON.stringify(update))
    // Whoever answers chooses among the rules that were asked for; a rule of their own could allow anything.
    if (!Array.isArray(permissionUpdates) || !permissionUpdates.every(isOffered))
      throw invalidRequest('permissionUpdates must be suggestions of the request')
  } else if (kind === 'plan_review') {
    if (decision.decision !== 'approve' && decision.decision !== 'revise')
      throw invalidRequest('decision must be "approve" or "revise"')
    if (decision.decision === 'revise' && !isText(decision.feedback)) throw invalidRequest('feedback must be a text')
  } else if (kind === 'ask_user_question' && !isRecord(decision.answers)) {
    throw invalidRequest('answers must be a record')
  } else if (kind === 'issue_confirm') {
    if (decision.confirmed !== true || !isText(decision.title) || !isText(decision.body))
      throw invalidRequest('A confirmed report has a title and a body')
  } else if (kind === 'plugin_setup' && decision.action !== 'cancel') {
    throw invalidRequest('The setup is done on the computer; it can only be cancelled from here')
  }
}
