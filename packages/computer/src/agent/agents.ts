import { agentKindForSession } from 'tamber-shared/agent-kind'
import { isRecord } from 'tamber-shared/is-record'
import { asRecord, parseJson } from 'tamber-shared/read-record'
import type { AgentSwitchIntent, SessionRecord } from 'tamber-shared/records'
import { countGoalTurn } from '../data/goals.ts'
import type { QueuedInput } from '../data/input-queues.ts'
import { UNNAMED_TITLE } from '../data/sessions.ts'
import type { Desktop } from '../desktop.ts'
import { canSee } from '../models/vision.ts'
import { sceneFor } from './scenes.ts'
import { type StreamingText, Turn, TurnSteered, TurnStopped } from './turn.ts'

interface Run {
  turn: Turn
  abort: AbortController
  done: Promise<void>
}
type Outcome = 'Done' | 'Stopped' | 'Error'

const TITLE_LENGTH = 60

/** Runs one turn after the other in each session, as long as its queue has inputs. */
export class Agents {
  private readonly desktop: Desktop
  private readonly runs = new Map<string, Run>()
  private readonly pace: number
  private readonly onBusy: (isBusy: boolean) => void
  private isKilled = false
  /** Every turn stops at its next pause and waits there. */
  isHeld = false

  /** `pace` 1 is human speed, 0 as fast as it goes. */
  constructor(desktop: Desktop, pace: number, onBusy: (isBusy: boolean) => void) {
    this.desktop = desktop
    this.pace = pace
    this.onBusy = onBusy
  }

  isRunning(sessionId: string): boolean {
    return this.runs.has(sessionId)
  }
  streamingText(sessionId: string): StreamingText | null {
    return this.runs.get(sessionId)?.turn.streaming ?? null
  }

  /** Begins the next input unless a turn is at work. It leaves the queue and enters the history in one step. */
  advance(sessionId: string): void {
    this.desktop.store.transaction(() => this.beginNext(sessionId))
  }

  private beginNext(sessionId: string): void {
    const session = this.desktop.store.session(sessionId)
    if (this.isKilled || this.runs.has(sessionId) || !session) return
    const input = this.desktop.inputs.take(sessionId)
    if (!input) return
    const abort = new AbortController()
    const turn = new Turn(this.desktop, session, input, abort.signal, this.pace)
    const run: Run = { turn, abort, done: Promise.resolve() }
    this.runs.set(sessionId, run)
    this.onBusy(true)
    run.done = this.play(turn, session, input)
  }

  /** Hands an input to the turn at work. False when there is none. */
  steer(sessionId: string, input: QueuedInput): boolean {
    const run = this.runs.get(sessionId)
    if (!run) return false
    if (!this.desktop.inputs.steer(sessionId, input)) return true
    run.turn.wasSteered = true
    this.desktop.interactions.withdraw(sessionId)
    return true
  }

  async stop(sessionId: string): Promise<void> {
    const run = this.runs.get(sessionId)
    if (!run) return
    run.abort.abort()
    this.desktop.interactions.withdraw(sessionId)
    await run.done
  }

  /** The program is killed: nothing is written any more. Resolves when its commands have ended. */
  async kill(): Promise<void> {
    this.isKilled = true
    const runs = [...this.runs.values()]
    for (const { abort } of runs) abort.abort('killed')
    await Promise.all(runs.map(({ done }) => done))
  }

  /** Turns and questions that the last end of the program cut off are over; their sessions say so, once. */
  settleInterrupted(): void {
    const { store, sessions } = this.desktop
    for (const row of store.messagesOfRole('ask_user')) {
      const { id, clientId, role, createdAt, content, sessionId } = row
      if (!isRecord(content) || content.status !== 'pending') continue
      const withdrawn = { ...content, status: 'cancelled' }
      store.saveMessage(sessionId, { id, clientId, role, createdAt, content: withdrawn })
    }
    for (const { id, activeTurnStartedAt, lastTurnEndedAt, interruptedTurnStartedAt } of store.sessions()) {
      const isCut = Number(activeTurnStartedAt ?? 0) > Number(lastTurnEndedAt ?? 0)
      if (!isCut || interruptedTurnStartedAt === activeTurnStartedAt) continue
      const message = 'The app on the computer was closed while the agent was at work.'
      sessions.writeAlone(id, { role: 'error', content: { message, reason: 'app-exit-interrupted' } })
      sessions.patch(id, { interruptedTurnStartedAt: activeTurnStartedAt })
    }
  }

  private async play(turn: Turn, session: SessionRecord, input: QueuedInput): Promise<void> {
    this.begin(turn, session, input)
    let outcome: Outcome = 'Done'
    try {
      await this.follow(turn)
    } catch (error) {
      if (this.isKilled) return
      outcome = error instanceof TurnStopped ? 'Stopped' : 'Error'
      if (outcome === 'Error') this.report(turn, input, error as Error)
    }
    this.end(turn, outcome)
    this.advance(turn.sessionId)
  }

  /** New words of the user put an end to what the agent was about to do, not to the turn. */
  private async follow(turn: Turn): Promise<void> {
    const agentDeviceId = this.desktop.store.session(turn.sessionId)?.agentDeviceId
    if (typeof agentDeviceId === 'string' && !this.desktop.models.placeOf(agentDeviceId))
      throw new Error('The computer on which this agent runs is away.')
    this.checkPictures(turn)
    for (;;) {
      try {
        return await sceneFor(turn).play(turn)
      } catch (error) {
        if (!(error instanceof TurnSteered)) throw error
        turn.wasSteered = false
        const input = this.desktop.inputs.takeSteering(turn.sessionId)
        if (!input) continue
        turn.take(input)
        const { clientId } = input
        turn.write({
          role: 'user',
          clientId,
          content: this.contentOf(input),
          agentMeta: { delivery: 'steer', ...authorOf(input) },
        })
      }
    }
  }

  private checkPictures({ sessionId, sentFiles }: Turn): void {
    const session = this.desktop.store.session(sessionId)
    if (!session || !sentFiles.some(({ mimeType }) => mimeType.startsWith('image/'))) return
    const model = this.desktop.models.find(agentKindForSession(session.agentKind), session)
    if (!canSee(String(session.model), model))
      throw new Error(`[PI_IMAGE_INPUT_UNSUPPORTED] ${model?.name ?? session.model} takes no pictures`)
  }

  /** What the history keeps of an input: the phone's own record of it, or its bare text. */
  private contentOf({ persistedContent, text }: QueuedInput): unknown {
    const content = asRecord(parseJson(String(persistedContent)))
    return content ? this.desktop.sentFiles.settle(content) : text
  }

  private begin(turn: Turn, session: SessionRecord, input: QueuedInput): void {
    const { sessions } = this.desktop
    const { clientId } = input
    const row = turn.write({ role: 'user', clientId, content: this.contentOf(input), agentMeta: authorOf(input) })
    turn.asked = row
    this.tellStatus(turn, true, 'Running')
    sessions.patch(turn.sessionId, {
      userSendAt: row.createdAt,
      activeTurnStartedAt: turn.startedAt,
      ...sessions.summary(turn.sessionId),
      ...(session.title === UNNAMED_TITLE && { title: titleFor(input.text) }),
    })
    // A change of agent that had to wait for the end of a turn.
    if (session.agentSwitchIntent) sessions.switchAgent(session, session.agentSwitchIntent as AgentSwitchIntent)
    turn.phase('thinking')
  }

  private end(turn: Turn, outcome: Outcome): void {
    const { sessions, store, options, activities } = this.desktop
    const { sessionId, startedAt } = turn
    const totals = store.session(sessionId)
    const totalCostUsd = Number(totals?.totalCostUsd ?? 0) + turn.cost()
    sessions.patch(sessionId, {
      lastTurnEndedAt: Math.max(options.clock.now(), startedAt + 1),
      totalTokenUsage: Number(totals?.totalTokenUsage ?? 0) + turn.totalTokens(),
      totalCostUsd,
      totalMoney: { ...turn.money(), amount: totalCostUsd },
      ...sessions.summary(sessionId),
    })
    countGoalTurn(store, sessionId, turn.totalTokens(), outcome === 'Done')
    if (totals) this.desktop.subscriptions.spend(totals)
    this.runs.delete(sessionId)
    this.tellStatus(turn, false, outcome)
    activities.show(sessionId, { phase: outcome === 'Error' ? 'error' : 'completed' }, outcome === 'Stopped')
    this.onBusy(this.runs.size > 0)
  }

  private tellStatus(turn: Turn, isRunning: boolean, status: 'Running' | Outcome): void {
    turn.event({ type: 'status', data: { isRunning, status } })
    this.desktop.push('tamber:status-changed', { sessionId: turn.sessionId, isRunning })
  }

  private report(turn: Turn, input: QueuedInput, { message }: Error): void {
    const { sessionId } = turn
    turn.event({ type: 'error', data: { message, isTerminal: true } })
    const row = turn.write({ role: 'error', content: { message } })
    this.desktop.push('local-db:session:error-persisted', { sessionId, message: row })
    this.desktop.inputs.update(sessionId, { failure: { message, reason: null, input } })
  }
}

/** Who wrote, where that isn't simply the user: somebody else in a shared task, or a worker of the team. */
function authorOf({ sharedTaskAuthor, origin }: QueuedInput) {
  return sharedTaskAuthor || origin
    ? { ...(origin ? { origin } : {}), ...(sharedTaskAuthor ? { sharedTaskAuthor } : {}) }
    : undefined
}

function titleFor(text: string): string {
  const line = text.trim().split('\n')[0] ?? ''
  return line.length > TITLE_LENGTH ? `${line.slice(0, TITLE_LENGTH - 1)}…` : line || UNNAMED_TITLE
}
