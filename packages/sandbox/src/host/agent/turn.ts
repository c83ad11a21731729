/*
 * Carries one answer of the agent from its first phase to its closing row. Scenes call think, say,
 * use, ask and command; these push passing events to the phones and write lasting rows through the
 * session. All waiting goes through the desktop's clock, scaled by the pace. The abort signal is
 * looked at around each wait and after outside work, and a stop surfaces as TurnStopped, which a
 * scene should let pass. Consent to a command is kept in the store, so it outlasts the single
 * turn.
 */
import { randomUUID } from 'node:crypto'
import type { Clock } from '../../clock.ts'
import type { Desktop } from '../channel.ts'
import type { QueuedInput } from '../input-queues.ts'
import type { Decision } from '../interactions.ts'
import type { StoredMessage } from '../store.ts'
import { type ToolOutcome, WorkTools } from './work-tools.ts'

/**
 * A type of its own, so that a caller can tell a stopped turn from one that went wrong.
 */
export class TurnStopped extends Error {}

const DELTA_CHARACTERS = 12
const DELTA_MS = 35

/** One answer of the agent, in the words that the phone follows: rows for what stays, events for what happens. */
export class Turn {
  readonly sessionId: string
  readonly input: QueuedInput
  readonly tools: WorkTools
  readonly signal: AbortSignal
  private readonly desktop: Desktop
  private readonly clock: Clock
  /**
   * Factor on each pause: 1 keeps the written times, 0.5 halves them.
   */
  private readonly pace: number
  private readonly startedAt: number
  private outputTokens = 0

  constructor(desktop: Desktop, sessionId: string, input: QueuedInput, signal: AbortSignal, pace: number) {
    this.desktop = desktop
    this.sessionId = sessionId
    this.input = input
    this.signal = signal
    this.clock = desktop.options.clock
    this.pace = pace
    this.tools = new WorkTools(desktop.options.workFolder)
    this.startedAt = this.clock.now()
  }

  /**
   * What is given as beside lies next to the event in the payload, not inside it; say uses this
   * for the id of the row to come.
   */
  event(event: object, beside: object = {}): void {
    this.desktop.push('tamber:event', { sessionId: this.sessionId, event, ...beside })
  }

  phase(workingPhase: string, compactDetail?: string): void {
    this.desktop.push('local-db:sessions:activity', {
      sessionId: this.sessionId,
      phase: 'running',
      workingPhase,
      ...(compactDetail && { compactDetail }),
    })
  }

  /**
   * A stop does not cut the wait short: it is noticed before the timer is set or once it has
   * fired.
   */
  async pause(ms: number): Promise<void> {
    this.check()
    await new Promise<void>((resolve) => void this.clock.setTimeout(resolve, ms * this.pace))
    this.check()
  }

  async think(text: string): Promise<void> {
    this.phase('thinking')
    await this.pause(500)
    this.write({
      role: 'thinking',
      content: { text, durationMs: Math.round(500 * this.pace), finishedAt: this.clock.now() },
    })
  }

  /** Streams the text and leaves it as a row; the last one of a turn closes it. */
  async say(text: string, closing = false): Promise<StoredMessage> {
    // The streamed pieces and the final row share this id and time, which ties them together as
    // one message.
    const id = randomUUID()
    const createdAt = new Date(this.clock.now()).toISOString()
    this.phase('writing')
    let sent = 0
    while (sent < text.length) {
      const piece = text.slice(sent, sent + DELTA_CHARACTERS)
      sent += piece.length
      this.event({ type: 'text', data: { text: piece, isFinal: false, createdAt } }, { persistId: id })
      // An estimate of four characters to a token, rounded up for each piece: 30 characters go out
      // as 12, 12 and 6 and count 3 + 3 + 2 = 8.
      this.outputTokens += Math.ceil(piece.length / 4)
      try {
        // The piece is already sent and counted when this throws, so the row written on a stop
        // holds exactly what was streamed.
        await this.pause(DELTA_MS)
      } catch (stopped) {
        // What was said stays; only the rest is missing. A killed program writes nothing any more.
        if (this.signal.reason !== 'killed')
          this.write({ id, role: 'assistant', content: text.slice(0, sent), createdAt })
        throw stopped
      }
    }
    const model = this.desktop.store.session(this.sessionId)?.model
    // Only the closing row reports completion, with the tokens of every say in this turn and not
    // just the last.
    const agentMeta = closing
      ? { model, turnCompleted: true, turnCostUsd: 0, turnUsageDetails: { outputTokens: this.outputTokens } }
      : { model }
    return this.write({ id, role: 'assistant', content: text, createdAt, agentMeta })
  }

  /** A call and its result, joined by their id. */
  async use(toolName: string, input: object, work: () => Promise<ToolOutcome>): Promise<ToolOutcome> {
    const toolUseId = randomUUID()
    this.phase('tool', toolName)
    this.write({ role: 'tool_use', toolUseId, content: { toolName, toolUseId, input } })
    await this.pause(250)
    // A failing tool does not end the turn: its error message becomes the output of a failed
    // outcome, which the scene can go on with.
    const outcome = await work().catch((error: Error) => ({ output: error.message, failed: true }))
    // Needed after the catch above: a command killed by the signal comes back as an ordinary
    // failure, and only this check turns it into a stop, before a result is written.
    this.check()
    this.write({
      role: 'tool_result',
      toolUseId,
      content: outcome.failed ? { content: outcome.output, isError: true } : outcome.output,
    })
    return outcome
  }

  async ask(request: Record<string, unknown> & { kind: string }): Promise<Decision> {
    const decision = await this.desktop.interactions.ask(this.sessionId, request)
    // No decision means that there is nothing to go on with, so it counts as a stop.
    if (!decision) throw new TurnStopped()
    this.check()
    return decision
  }

  /** Runs the command once the user has allowed it. */
  async command(command: string, description: string): Promise<ToolOutcome> {
    const session = this.desktop.store.session(this.sessionId)
    // Asks unless the session bypasses permissions or this very command was allowed before. The
    // comparison is exact: consent to "node --test" does not cover "node --test a.ts". An unknown
    // session has no mode and therefore asks.
    const needsConsent = session?.permissionMode !== 'bypassPermissions' && !this.isAllowed(command)
    if (needsConsent) {
      const decision = await this.ask({
        kind: 'permission',
        toolName: 'Bash',
        title: description,
        displayName: 'Bash',
        description,
        input: { command, description },
        suggestions: [
          {
            type: 'addRules',
            rules: [{ toolName: 'Bash', ruleContent: command }],
            behavior: 'allow',
            destination: 'session',
          },
        ],
      })
      if (decision.behavior !== 'allow') {
        // The refusal still goes through use, so the history shows the call with a failed result,
        // while nothing is run.
        return this.use('Bash', { command, description }, async () => ({
          output: 'The user does not want this command to run.',
          failed: true,
        }))
      }
      // A plain "allow" holds for this one run; with permission updates the command is remembered
      // for the session.
      if (Array.isArray(decision.permissionUpdates)) this.allow(command)
    }
    return this.use('Bash', { command, description }, () => this.tools.run(command, this.signal))
  }

  usage(active: boolean): void {
    // At least 1 ms, so that a rate worked out from this never divides by zero.
    const elapsedMs = Math.max(1, this.clock.now() - this.startedAt)
    const data = {
      outputTokens: this.outputTokens,
      generationDurationMs: elapsedMs,
      generationActive: active,
      generationReliable: true,
    }
    this.event({ type: 'usage', data })
  }

  write(message: Parameters<Desktop['sessions']['write']>[1]): StoredMessage {
    return this.desktop.sessions.write(this.sessionId, message)
  }

  private allowed(): string[] {
    return this.desktop.store.value(`allowed ${this.sessionId}`, [])
  }
  private isAllowed(command: string): boolean {
    return this.allowed().includes(command)
  }
  private allow(command: string): void {
    // Needs no check for duplicates, as command only comes here when the command was not yet in
    // the list.
    this.desktop.store.setValue(`allowed ${this.sessionId}`, [...this.allowed(), command])
  }

  private check(): void {
    if (this.signal.aborted) throw new TurnStopped()
  }
}
