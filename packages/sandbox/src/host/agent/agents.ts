/*
 * Takes inputs from a session's queue, plays the scene that the text selects, and records progress
 * in the store and in pushes. `advance` starts a run and is called again when that run ends, so
 * the queue empties itself, while the `runs` map holds a session to one turn at a time. Stop and
 * kill both work through the abort signal. A scene that throws after a kill leaves its turn open
 * in the timestamps, which is what `settleInterrupted` looks for.
 */
import type { Desktop } from '../channel.ts'
import type { QueuedInput } from '../input-queues.ts'
import { sceneFor } from './script.ts'
import { Turn, TurnStopped } from './turn.ts'

interface Run {
  /**
   * `done` settles after the run has left the map and `advance` has been called for the next
   * input.
   */
  abort: AbortController
  done: Promise<void>
}

/** Runs one turn after the other in each session, as long as its queue has inputs. */
export class Agents {
  private readonly desktop: Desktop
  private readonly runs = new Map<string, Run>()
  private readonly pace: number
  /**
   * Never set back, so after a kill this object starts no further run.
   */
  private killed = false

  constructor(desktop: Desktop, pace: number) {
    this.desktop = desktop
    this.pace = pace
  }

  isRunning(sessionId: string): boolean {
    return this.runs.has(sessionId)
  }

  /** Begins the next input unless a turn is at work. */
  advance(sessionId: string): void {
    if (this.killed || this.runs.has(sessionId)) return
    const input = this.desktop.inputs.take(sessionId)
    if (!input) return
    const abort = new AbortController()
    // `finally` also covers a failed run. The entry has to go before `advance`, whose guard would
    // otherwise return at once.
    const done = this.run(sessionId, input, abort.signal).finally(() => {
      this.runs.delete(sessionId)
      this.advance(sessionId)
    })
    // Promise callbacks wait until the current code has ended, so the deletion above cannot come
    // before this entry is set.
    this.runs.set(sessionId, { abort, done })
  }

  async stop(sessionId: string): Promise<void> {
    const run = this.runs.get(sessionId)
    if (!run) return
    // The signal is aborted before the questions are withdrawn, so whatever the scene throws then
    // counts as "Stopped". When `stop` resolves, the next queued input may already be running.
    run.abort.abort()
    this.desktop.interactions.withdraw(sessionId)
    await run.done
  }

  /** The program is killed: nothing is written any more. */
  kill(): void {
    // Set before the aborts, so the runs they end find the flag in their `catch`, and the
    // `advance` that follows does nothing.
    this.killed = true
    for (const { abort } of this.runs.values()) abort.abort('killed')
  }

  /** Runs that the last stop of the program cut off are over; their sessions say so. */
  settleInterrupted(): void {
    const { store, sessions } = this.desktop
    for (const session of store.sessions()) {
      const started = Number(session.activeTurnStartedAt ?? 0)
      // Started at 500 and ended at 300 means cut off; ended at 500 or later means finished. A
      // session that never ran compares 0 with 0 and is skipped.
      if (started <= Number(session.lastTurnEndedAt ?? 0)) continue
      sessions.write(
        session.id,
        { role: 'error', content: { message: 'The app on the computer was closed.', reason: 'app-exit-interrupted' } },
        { lastTurnEndedAt: this.desktop.options.clock.now() },
      )
    }
  }

  private async run(sessionId: string, input: QueuedInput, signal: AbortSignal): Promise<void> {
    const { sessions, store, options, push } = this.desktop
    const startedAt = options.clock.now()
    const turn = new Turn(this.desktop, sessionId, input, signal, this.pace)
    const status = (isRunning: boolean, name: string) => {
      turn.event({ type: 'status', data: { isRunning, status: name } })
      push('tamber:status-changed', { sessionId, isRunning })
    }
    const row = store.saveMessage(sessionId, { role: 'user', clientId: input.clientId, content: userContent(input) })
    push('local-db:messages:created', { sessionId, message: row })
    status(true, 'Running')
    // Only the default title is replaced, by the first 60 characters of the text; an empty text
    // keeps it.
    const title = store.session(sessionId)?.title
    sessions.patch(sessionId, {
      userSendAt: row.createdAt,
      activeTurnStartedAt: startedAt,
      updatedAt: store.time(),
      preview: input.text.slice(0, 200),
      _count: { messages: store.countMessages(sessionId) },
      ...(title === 'New Tamber' && { title: input.text.slice(0, 60) || 'New Tamber' }),
    })
    turn.phase('thinking')
    let outcome: 'Done' | 'Stopped' | 'Error' = 'Done'
    try {
      await sceneFor(input.text).play(turn)
    } catch (error) {
      // Returning here skips the end time and the final pushes.
      if (this.killed) return
      // Once the signal is aborted, other errors count as a stop too and are not reported.
      outcome = error instanceof TurnStopped || signal.aborted ? 'Stopped' : 'Error'
      if (outcome === 'Error') this.report(turn, error as Error)
    }
    turn.usage(false)
    sessions.patch(sessionId, { lastTurnEndedAt: options.clock.now(), updatedAt: store.time() })
    status(false, outcome)
    const phase = outcome === 'Error' ? 'error' : 'completed'
    push('local-db:sessions:activity', { sessionId, phase, attention: outcome !== 'Stopped' })
  }

  private report(turn: Turn, { message }: Error): void {
    turn.event({ type: 'error', data: { message, isTerminal: true } })
    const row = turn.write({ role: 'error', content: { message } })
    this.desktop.push('local-db:session:error-persisted', { sessionId: turn.sessionId, message: row })
    this.desktop.inputs.update(turn.sessionId, { error: message, errorReason: null, errorCanContinue: true })
  }
}

/** What the history keeps of an input: the phone's own record of it, or its bare text. */
function userContent({ persistedContent, text }: QueuedInput): unknown {
  // Content that is not valid JSON falls back to the text, so a damaged record does not fail the
  // turn.
  if (typeof persistedContent !== 'string') return text
  try {
    return JSON.parse(persistedContent)
  } catch {
    return text
  }
}
