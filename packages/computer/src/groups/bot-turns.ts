/*
 * Plays the turns that groups ask of bots, each in an agent session kept for that group and bot. A
 * turn waits in its session's queue, is then entered in `runs`, put into the session as a user
 * input, and set going. It has no return value to wait for: its end is learnt from `notice`, which
 * must be fed what the desktop pushes and which settles the waiting turn. The outcome is then read
 * from the session's rows. `runs` is also what `speakers` and `stop` look at, so a turn counts as
 * at work only while it is in there.
 */
import type { ChatCardBlock } from 'tamber-shared/chat-records'
import { isRecord } from 'tamber-shared/is-record'
import type { SessionRecord } from 'tamber-shared/records'
import { BOT_GROUP_CLIENT_ID } from 'tamber-shared/remote-resources'
import { createSerialQueue } from 'tamber-shared/serial-queue'
import { textOf } from '../data/sessions.ts'
import type { Desktop } from '../desktop.ts'
import type { GroupTurn, GroupTurnOutcome } from './group-turn.ts'
import { proposeSteps } from './propose-steps.ts'

/** A bot at work for a group, as phones ask for it. */
export interface Speaker {
  botId: string
  sessionId: string
  activity: 'reply' | 'planning' | 'step'
  executionId: string
  startedAt: number
  executionStatus: 'running' | 'needs_input'
}
interface Run extends Speaker {
  groupId: string
  clientId: string
  settle: () => void
  tell: (status: Speaker['executionStatus']) => void
}

/**
 * A step whose text has the word "risky" fails at attempt 0 and is played from attempt 1 on. The
 * word must stand alone, in upper or lower case.
 */
const FAILS_ONCE = /\brisky\b/i
const WANTS_PLAN = /\bplan\b/i

/** Bots answer their groups in sessions of their own: the owner sees them at work there, like any other agent. */
export class BotTurns {
  private readonly desktop: Desktop
  /**
   * By execution id. Turns that still wait in a queue are not in here.
   */
  private readonly runs = new Map<string, Run>()
  /** A bot does one thing after the other for a group. */
  private readonly queues = new Map<string, ReturnType<typeof createSerialQueue>>()
  private readonly onChange: (groupId: string) => void

  constructor(desktop: Desktop, onChange: (groupId: string) => void) {
    this.desktop = desktop
    this.onChange = onChange
  }

  /**
   * Picks the fields one by one, so that `settle`, `tell` and `clientId` stay inside.
   */
  speakers(groupId: string): Speaker[] {
    return [...this.runs.values()]
      .filter((run) => run.groupId === groupId)
      .map(({ botId, sessionId, activity, executionId, startedAt, executionStatus }) => ({
        ...{ botId, sessionId, activity, executionId, startedAt, executionStatus },
      }))
  }

  run(turn: GroupTurn, tell: Run['tell']): Promise<GroupTurnOutcome> {
    // Nothing is awaited before the turn is queued, so two turns asked for in a row find the same
    // session and keep their order.
    const session = this.sessionOf(turn)
    const enqueue = this.queues.get(session.id) ?? createSerialQueue()
    this.queues.set(session.id, enqueue)
    return enqueue(() => this.play(turn, session.id, tell))
  }

  async stop(executionId: string): Promise<void> {
    // Stopping does not remove the run. The agent's stop shows up in `notice` as a session that no
    // longer runs, and `play` then finishes as usual.
    const run = this.runs.get(executionId)
    if (run) await this.desktop.agents.stop(run.sessionId)
  }

  /** Sees everything that this computer tells its phones. */
  notice(channel: string, payload: unknown): void {
    if (!isRecord(payload) || this.runs.size === 0) return
    const run = [...this.runs.values()].find(({ sessionId }) => sessionId === payload.sessionId)
    if (!run) return
    // Another turn of this session may end first; then this one has no row yet.
    const hasBegun = () => this.desktop.store.messageByClientId(run.sessionId, run.clientId) !== null
    // Settling lets `play` go on to read the rows. A second call does nothing, since a promise
    // resolves once.
    if (channel === 'tamber:status-changed' && payload.isRunning === false && hasBegun()) run.settle()
    const type = channel === 'tamber:event' && isRecord(payload.event) ? payload.event.type : null
    if (type !== 'interaction_request' && type !== 'interaction_dismissed') return
    // A question to the owner and its dismissal switch the status; both whoever asked for the turn
    // and the group's viewers hear of it.
    run.executionStatus = type === 'interaction_request' ? 'needs_input' : 'running'
    run.tell(run.executionStatus)
    this.onChange(run.groupId)
  }

  private async play(turn: GroupTurn, sessionId: string, tell: Run['tell']): Promise<GroupTurnOutcome> {
    const { executionId, groupId, bot, text, attempt, isStep } = turn
    const { store, inputs, agents, options } = this.desktop
    // Returns before a run is entered, so nobody is shown at work and the session gets no message.
    if (isStep && attempt === 0 && FAILS_ONCE.test(text)) return { kind: 'failed', code: 'MODEL_UNAVAILABLE' }
    const isPlanning = !isStep && WANTS_PLAN.test(text)
    const clientId = BOT_GROUP_CLIENT_ID.memberTurn(groupId, executionId, bot.id)
    const startedAt = options.clock.now()
    const activity = isStep ? 'step' : isPlanning ? 'planning' : 'reply'
    // The run is entered at once, before the input is added and the agent advanced. Otherwise a
    // status that comes during `advance` would find no run to settle.
    const ended = new Promise<void>((settle) => {
      const about = { groupId, executionId, sessionId, botId: bot.id, clientId, startedAt }
      this.runs.set(executionId, { ...about, activity, executionStatus: 'running', settle, tell })
    })
    this.onChange(groupId)
    // A plan is thought about in the project, not drawn up for review in the bot's own session.
    inputs.add(sessionId, { clientId, text: isPlanning ? text.replace(WANTS_PLAN, 'list') : text })
    agents.advance(sessionId)
    await ended
    this.runs.delete(executionId)
    this.onChange(groupId)

    // What follows the turn's own message belongs to it. With rows [old, mine, tool, reply] the
    // index is 1 and the slice from 2 leaves tool and reply.
    const rows = store.messages(sessionId)
    const own = rows.slice(rows.findIndex((row) => row.clientId === clientId) + 1)
    const durationMs = options.clock.now() - startedAt
    const process: ChatCardBlock = {
      ...{ type: 'card', namespace: 'zephyn.work-record', schemaRevision: 1, fallback: '' },
      data: { groupId, executionId, sessionId, clientId, deviceId: options.deviceId, durationMs },
    }
    // An error row outweighs an answer that may stand beside it.
    if (own.some(({ role }) => role === 'error')) return { kind: 'failed', code: 'RUNTIME_ERROR' }
    // The last assistant row decides. If it is missing or its turn was not completed, the turn
    // counts as cancelled.
    const answer = own.filter(({ role }) => role === 'assistant').at(-1)
    if (!answer || !isRecord(answer.agentMeta) || !answer.agentMeta.turnCompleted) return { kind: 'cancelled' }
    const said = textOf(answer) ?? ''
    if (!isPlanning) return { kind: 'answered', text: said, process }
    return {
      kind: 'proposed',
      text: `${bot.name} proposes a plan`,
      steps: await proposeSteps(this.desktop, turn),
      process,
    }
  }

  /**
   * Finds the session by group and bot, and makes a new one where none is known or the known one
   * is gone from the store.
   */
  private sessionOf({ groupId, groupName, bot }: GroupTurn): SessionRecord {
    const { store, sessions } = this.desktop
    const known = store.value<Record<string, string>>('group sessions', {})
    const key = `${groupId} ${bot.id}`
    const session = store.session(known[key] ?? '')
    if (session) return session
    // The first session with a project lends its folder. Without one the bot works in the root of
    // the files, as a plain dialogue.
    const project = store.sessions().find(({ projectDir }) => projectDir)
    const folder = project?.projectDir ?? this.desktop.files.root
    const created = sessions.create({
      ...{ title: `${bot.name} in ${groupName}`, source: 'bot', permissionMode: 'default' },
      companion: { id: bot.id, name: bot.name, role: 'group' },
      ...{ workspaceKind: project ? 'project' : 'dialogue', projectDir: project ? folder : null, workingDir: folder },
    })
    // Remembered in the store, so that later turns go on in the same conversation.
    store.setValue('group sessions', { ...known, [key]: created.id })
    return created
  }
}
