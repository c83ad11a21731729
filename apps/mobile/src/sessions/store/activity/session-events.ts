/*
 * Takes one agent event at a time and passes it to the part of the store that keeps that kind of
 * state: text, runs, plans, tasks or interactions. Event types that are not listed fall through
 * the switch without effect. Status and done events share one path, which starts or ends the turn
 * and tidies up around it. Retry, side task and usage events count only while the session runs, so
 * a late one cannot alter a finished run.
 */
import { asRecord, readFlag, readInteger, readName, readNumber, type UnknownRecord } from '@/lib/read-record'
import { remoteMessageListsEqual } from '../messages/message-merge'
import type { SessionParts } from '../session-parts'

type Needs = Pick<SessionParts, 'interactions' | 'latestPages' | 'plans' | 'runs' | 'tasks' | 'text' | 'windows'>

/** Ends the run, unless the agent says that it tries again. */
export function isTerminalTamberErrorEvent(value: unknown): boolean {
  const event = asRecord(value)
  if (event?.type !== 'error') return false
  const data = asRecord(event.data)
  // `isTerminal` decides when it is given. Without it, `{ willRetry: true }` yields false, and an
  // event with neither flag yields true.
  return readFlag(data?.isTerminal) ?? !(readFlag(data?.willRetry) ?? false)
}

/** What happens while an agent works, as it happens. A newer host may say more than this phone understands. */
export class SessionEvents {
  private readonly parts: Needs

  constructor(parts: Needs) {
    this.parts = parts
  }

  apply(sessionId: string, event: UnknownRecord, persistId: string | null, deviceId: string | undefined): void {
    const { interactions, runs, tasks, text } = this.parts
    const data = asRecord(event.data)
    switch (event.type) {
      case 'text':
        text.receive(sessionId, event, persistId, deviceId)
        break
      case 'status':
        // A status without a real boolean is ignored rather than read as stopped.
        if (typeof data?.isRunning === 'boolean') this.applyStatus(sessionId, event, data.isRunning)
        break
      case 'done':
        this.applyStatus(sessionId, event, false)
        break
      case 'plan':
        this.applyPlan(sessionId, data, persistId)
        break
      case 'usage':
        this.applyUsage(sessionId, data)
        break
      case 'retry':
        // The whole data record becomes the reconnect attempt; `stop` sets it back to null.
        if (runs.isSessionRunning(sessionId)) runs.update(sessionId, { reconnectAttempt: data })
        break
      case 'side_task':
        if (runs.isSessionRunning(sessionId)) runs.update(sessionId, { sideTaskRunning: data?.isRunning === true })
        break
      case 'agent_task':
        tasks.apply(sessionId, data)
        break
      case 'interaction_request':
        interactions.applyInteractionRequest(sessionId, data)
        break
      case 'interaction_dismissed': {
        const requestId = readName(data?.requestId)
        if (requestId) interactions.withdrawInteraction(sessionId, requestId, readInteger(data?.revision, 0))
        break
      }
      case 'error':
        // Records the error but leaves `isRunning` alone: the run ends with the status or done
        // event. The next start takes the error away.
        if (isTerminalTamberErrorEvent(event)) runs.update(sessionId, { hasTerminalError: true, terminalError: data })
        break
    }
  }

  private applyStatus(sessionId: string, event: UnknownRecord, isRunning: boolean): void {
    const { latestPages, runs, tasks } = this.parts
    // Has to be worked out before `setSessionRunning`, which marks the turn as running and would
    // make this false each time. A repeated running status is therefore no new turn, and neither
    // is one with background scope.
    const isNewTurn = isRunning && !runs.isTamberTurnRunning(sessionId) && event.turnScope !== 'background'
    // A turn that carries a continuation id goes on from an earlier one, so its tasks are kept.
    if (isNewTurn && event.turnContinuationId === undefined) tasks.sweepStaleTaskUpdates(sessionId)
    runs.setSessionRunning(sessionId, isRunning, asRecord(event.agentMeta) ?? undefined)
    // By now `setSessionRunning` has flushed and finalized the rows that were streaming.
    if (!isRunning) latestPages.dropAbandonedRows(sessionId)
  }

  private applyPlan(sessionId: string, data: UnknownRecord | null, persistId: string | null): void {
    const { plans, windows } = this.parts
    const toolUseId = readName(data?.toolUseId)
    // Both the tool id and a content record are required; a partial plan event leaves the held
    // plan as it was.
    if (!toolUseId || !asRecord(data?.content)) return
    plans.rememberLivePlanContent(sessionId, toolUseId, data?.content, persistId)
    const rows = windows.getMessages(sessionId)
    const next = rows.map((row) => plans.overlayLivePlanSnapshot(sessionId, row))
    // `map` makes a new array even when no row has a plan, so the lists are compared by content
    // and an unchanged window is not written again.
    if (!remoteMessageListsEqual(next, rows)) windows.put(sessionId, next)
  }

  private applyUsage(sessionId: string, data: UnknownRecord | null): void {
    const { runs } = this.parts
    if (!data || !runs.isSessionRunning(sessionId)) return
    const held = runs.getSessionRunStatus(sessionId)
    // The two counts keep their held value when the event lacks them: with 40 tokens held, an
    // event that brings only a duration leaves 40. The other fields do not carry over. Without
    // them, `generationActive` turns false, `generationReliable` true and `tokenSpeed` null.
    runs.update(sessionId, {
      outputTokens: readNumber(data.outputTokens, 0) ?? held.outputTokens,
      generationDurationMs: readNumber(data.generationDurationMs, 0) ?? held.generationDurationMs,
      generationActive: data.generationActive === true,
      generationReliable: data.generationReliable !== false,
      tokenSpeed: (asRecord(data.tokenSpeed) as typeof held.tokenSpeed) ?? null,
    })
  }
}
