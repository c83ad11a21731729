/*
 * Carries one answer of the agent from the request to its closing row. Scenes call the public
 * steps, which write rows through the desktop's sessions and push events for what is passing. The
 * steps look at the abort signal and at `wasSteered` and leave by throwing, so a scene has to let
 * those errors through. Said text adds up in `outputTokens`, from which usage, cost and the
 * closing details are worked out.
 */
import { type Clock, sleep } from 'tamber-shared/clock'
import { expandWispCommand } from 'tamber-shared/composer'
import { asRecord, readName } from 'tamber-shared/read-record'
import type { InteractionRequest, MessageRow, OpenRecord, SessionRecord } from 'tamber-shared/records'
import type { RemoteMoney } from 'tamber-shared/remote-money'
import type { SessionEvent } from 'tamber-shared/session-events'
import type { QueuedInput } from '../data/input-queues.ts'
import type { Decision, Question } from '../data/interactions.ts'
import type { NewMessage, StoredMessage } from '../data/store.ts'
import { isPaidBySubscription } from '../data/subscriptions.ts'
import type { Desktop } from '../desktop.ts'
import type { CommandOutcome } from '../machine.ts'
import { basename } from '../paths.ts'
import type { SentFile } from '../sent-files/sent-files.ts'
import { mayWithoutAsking, type ToolRisk } from './permissions.ts'

/**
 * Thrown once the signal is aborted, and by `ask` when a question ends without a decision. A class
 * of its own lets a catcher tell a stop from a steer.
 */
export class TurnStopped extends Error {}
/** The user has said something new while the agent was at work. */
export class TurnSteered extends Error {}

/**
 * At pace 1, a text of 120 characters goes out in 10 pieces with 35 ms after each, about 350 ms in
 * all.
 */
const DELTA_CHARACTERS = 12
const DELTA_MS = 35
const THOUGHT_MS = 120
const TOOL_MS = 250
/**
 * How often a held or waiting turn looks again. It is not multiplied by the pace, so those loops
 * still sleep at pace 0.
 */
const HELD_MS = 20
const USAGE_EVERY_MS = 1_000
/**
 * Input is not measured: usage details, cost and total all take this same number.
 */
const INPUT_TOKENS = 4_200
/**
 * Tools without an entry, such as `Bash`, are shown as `processing`.
 */
const TOOL_PHASES: Record<string, string> = {
  Read: 'reading-file',
  Grep: 'searching-files',
  Glob: 'searching-files',
  Edit: 'saving-file',
  Write: 'saving-file',
}

/**
 * The part of a message said so far; `persistId` becomes the id of its row.
 */
export interface StreamingText {
  persistId: string
  text: string
  createdAt: string
}

interface SayOptions {
  isLast?: boolean
  /** What phones are to know of the words, from the first one on. */
  meta?: OpenRecord
}

/**
 * One answer of the agent, in the words that phones follow: rows for what stays, events for what only happens. Every
 * step ends the turn when the user has stopped it meanwhile.
 */
export class Turn {
  readonly sessionId: string
  readonly desktop: Desktop
  /** The project in which this session works. */
  readonly folder: string
  readonly startedAt: number
  request = ''
  sentFiles: SentFile[] = []
  /**
   * Set while `say` is streaming and null otherwise.
   */
  streaming: StreamingText | null = null
  /** The message that the turn answers. */
  asked: StoredMessage | null = null
  /**
   * Set from outside when new words arrive, after which the next check throws `TurnSteered`.
   * Nothing in this class sets it back, so whoever carries on with the turn must do so, or each
   * further step throws again.
   */
  wasSteered = false
  /**
   * An estimate of one token for four characters of said text; thoughts and tool calls add
   * nothing.
   */
  outputTokens = 0
  private readonly signal: AbortSignal
  private readonly clock: Clock
  private readonly pace: number
  private usageAt = 0

  constructor(desktop: Desktop, session: SessionRecord, input: QueuedInput, signal: AbortSignal, pace: number) {
    this.desktop = desktop
    this.sessionId = session.id
    this.folder = typeof session.workingDir === 'string' ? session.workingDir : desktop.files.root
    // Needs `desktop` to be set already, since it looks up plugins and sent files there.
    this.take(input)
    this.signal = signal
    this.clock = desktop.options.clock
    this.pace = pace
    this.startedAt = this.clock.now()
  }

  /** Who answers here, where that is more than an agent. */
  get companion(): { id: string; role: string } | null {
    const companion = asRecord(this.desktop.store.session(this.sessionId)?.companion)
    const id = readName(companion?.id)
    // A companion without a readable id counts as none, while a missing role merely becomes an
    // empty string.
    return id ? { id, role: readName(companion?.role) ?? '' } : null
  }

  /** What the user wants now. */
  take({ text, files }: QueuedInput): void {
    // Request and files are replaced together, so nothing of the earlier ones remains after new
    // words. Scenes see the expanded text, not the text as typed.
    this.request = expandWispCommand(text, this.desktop.plugins.forComposer())
    this.sentFiles = this.desktop.sentFiles.of(files)
  }

  /** A killed program writes nothing any more. */
  get isKilled(): boolean {
    // Whoever aborts the signal has to give exactly `killed` as the reason; any other reason
    // counts as an ordinary stop, after which `say` still keeps its partial text.
    return this.signal.reason === 'killed'
  }

  /**
   * `beside` adds fields next to the event, as `say` does with `persistId`. It is spread last and
   * would replace `sessionId` or `event`.
   */
  event(event: SessionEvent, beside: object = {}): void {
    this.desktop.push('tamber:event', { sessionId: this.sessionId, event, ...beside })
  }

  phase(workingPhase: string): void {
    this.desktop.activities.show(this.sessionId, { phase: 'running', workingPhase })
  }

  write(message: NewMessage): StoredMessage {
    return this.desktop.sessions.write(this.sessionId, message)
  }

  /** Human speed at pace 1; tests take 0. */
  async pause(ms: number): Promise<void> {
    // Checked before the sleep so that an ended turn starts no further step, and again after it
    // because the user may have stopped or steered meanwhile.
    this.check()
    await this.sleep(ms * this.pace)
    // Only an abort breaks a hold; new words take effect when the hold is over.
    while (this.desktop.agents.isHeld && !this.signal.aborted) await this.sleep(HELD_MS)
    this.check()
  }

  /** Goes on until somebody ends the turn or says more. */
  async wait(): Promise<never> {
    for (;;) {
      this.check()
      await this.sleep(HELD_MS)
    }
  }

  private sleep(ms: number): Promise<void> {
    return sleep(ms, this.clock, this.signal)
  }

  /** Grows in the history view's work lines and becomes a row when it is complete. */
  async think(text: string): Promise<void> {
    const { history } = this.desktop
    this.phase('thinking')
    const id = globalThis.crypto.randomUUID()
    const createdAt = this.desktop.store.time()
    const began = this.clock.now()
    const words = text.split(' ')
    try {
      // Shows four more words at a time but not the complete text. Seven words give one live step
      // and the closing pause; four or fewer give the pause alone.
      for (let count = 4; count < words.length; count += 4) {
        history.showLive(this.sessionId, {
          id: `history-live:${id}`,
          clientId: id,
          role: 'thinking',
          content: { text: words.slice(0, count).join(' ') },
          createdAt,
        })
        await this.pause(THOUGHT_MS)
      }
      await this.pause(THOUGHT_MS)
    } finally {
      // A stopped thought must leave no live line behind. The error then passes on, so its row is
      // not written.
      history.hideLive(this.sessionId)
    }
    const finishedAt = this.clock.now()
    // The row carries the live line's client id and the time at which the thought began. The
    // duration is at least 1 ms, even if the clock has not moved.
    this.write({
      clientId: id,
      role: 'thinking',
      createdAt,
      content: { text, durationMs: Math.max(1, finishedAt - began), isRedacted: false, finishedAt },
    })
  }

  /** Streams the text and leaves it as a row. The last one of a turn closes it. */
  async say(text: string, { isLast = false, meta }: SayOptions = {}): Promise<StoredMessage> {
    this.phase('replying')
    const streaming: StreamingText = {
      persistId: globalThis.crypto.randomUUID(),
      text: '',
      createdAt: this.desktop.store.time(),
    }
    // Field and local name share one object, so whoever reads `streaming` sees the text grow.
    this.streaming = streaming
    try {
      // 30 characters go out as 12, 12 and 6 and count 3 + 3 + 2 = 8 tokens, as each piece is
      // rounded up. An empty text sends no piece and goes straight to its row.
      while (streaming.text.length < text.length) {
        const piece = text.slice(streaming.text.length, streaming.text.length + DELTA_CHARACTERS)
        streaming.text += piece
        this.outputTokens += Math.ceil(piece.length / 4)
        const data = { text: piece, isFinal: false, createdAt: streaming.createdAt }
        this.event({ type: 'text', data, ...(meta && { agentMeta: meta }) }, { persistId: streaming.persistId })
        this.reportUsage(true)
        await this.pause(DELTA_MS)
      }
    } catch (interruption) {
      // What was said stays said.
      if (!this.isKilled) this.keep(streaming, { ...meta })
      // Passing the error on ends the scene. The partial row has no closing details, because the
      // turn was not completed by it.
      throw interruption
    } finally {
      this.streaming = null
    }
    // This last report is not held back by the one-second limit and says that generation is over.
    if (isLast) this.reportUsage(false)
    // `meta` is spread last, so its fields win over the closing ones.
    return this.keep(streaming, { ...(isLast && this.closingMeta()), ...meta })
  }

  /** A call and its result, joined by their id. */
  async use(
    toolName: string,
    input: OpenRecord,
    work: () => Promise<CommandOutcome | string>,
    agentMeta?: OpenRecord,
  ): Promise<CommandOutcome> {
    const toolUseId = globalThis.crypto.randomUUID()
    const beside = { toolUseId, ...(agentMeta && { agentMeta }) }
    this.phase(TOOL_PHASES[toolName] ?? 'processing')
    // Written before the work starts, so that phones show the call while it runs.
    this.write({ role: 'tool_use', content: { toolName, toolUseId, input }, ...beside })
    await this.pause(TOOL_MS)
    // A rejected promise becomes a failed result and the scene can go on. `work` must return a
    // promise, because an error thrown before that would escape this `catch`.
    const answer = await work().catch((error: Error) => ({ output: error.message, failed: true }))
    // A stop or steer during the work shows here. The result is then not written, and the call's
    // row stays without one.
    this.check()
    const outcome = typeof answer === 'string' ? { output: answer, failed: false } : answer
    // Success is stored as plain text and failure as a record with `isError`, so readers of the
    // row have to accept both.
    const content = outcome.failed ? { content: outcome.output, isError: true } : outcome.output
    this.write({ role: 'tool_result', content, ...beside })
    return outcome
  }

  async ask(question: Question, onAsked?: (request: InteractionRequest) => void): Promise<Decision> {
    const { interactions, activities } = this.desktop
    const decision = await new Promise<Decision | null>((settle) => {
      // Without this, a stopped turn would wait for an answer that may never come. A promise
      // settles once, so a later answer has no effect.
      this.signal.addEventListener('abort', () => settle(null), { once: true })
      const request = interactions.ask(this.sessionId, question, settle)
      onAsked?.(request)
      activities.show(this.sessionId, { phase: 'needs-interaction', interactionKind: question.kind })
    })
    // Goes before the test for null, so that new words are thrown as `TurnSteered`. A null without
    // stop or steer counts as a stop.
    this.check()
    if (!decision) throw new TurnStopped()
    this.phase('thinking')
    return decision
  }

  /**
   * No shell is involved: the names come from the desktop's files, and the command is what the row
   * shows. A folder `src` is listed as `src/`, and scenes rely on that slash.
   */
  list(path = '.'): Promise<CommandOutcome> {
    return this.use('Bash', { command: path === '.' ? 'ls -p' : `ls -p ${path}` }, async () => {
      const entries = await this.desktop.files.list(path, this.folder)
      return entries.map(({ name, kind }) => name + (kind === 'dir' ? '/' : '')).join('\n')
    })
  }
  read(path: string): Promise<CommandOutcome> {
    return this.use('Read', { file_path: path }, () => this.desktop.files.read(path, this.folder))
  }
  /**
   * Asks for at most 20 matches and gives them in grep's form, such as `notes.md:3:fern`.
   */
  search(pattern: string): Promise<CommandOutcome> {
    return this.use('Grep', { pattern, path: '.' }, async () => {
      const lines = await this.desktop.files.search(this.folder, pattern, { maxMatches: 20 })
      return lines.map(({ relPath, lineNumber, lineText }) => `${relPath}:${lineNumber}:${lineText}`).join('\n')
    })
  }

  /** Changes a file once the user has allowed it; an empty `before` makes a new one. */
  async edit(path: string, before: string, after: string): Promise<CommandOutcome> {
    const { files } = this.desktop
    const [toolName, input] = before
      ? ['Edit', { file_path: path, old_string: before, new_string: after }]
      : ['Write', { file_path: path, content: after }]
    return this.useWithConsent('write', toolName, input, `Change ${basename(path)}`, async () => {
      // Read after the consent, since the file may have changed while the user was deciding.
      const text = before ? await files.read(path, this.folder) : ''
      if (before && !text.includes(before)) return { output: 'The text to replace is not there.', failed: true }
      // The replacement is a function so that `$&` or `$1` in the new text stay as they are. Only
      // the first occurrence changes: `a b a` with `a` to `x` gives `x b a`.
      await files.write(path, before ? text.replace(before, () => after) : after, this.folder)
      return `${before ? 'Changed' : 'Wrote'} ${path}`
    })
  }

  /** Runs a command that only looks. */
  look(command: string): Promise<CommandOutcome> {
    // No consent is asked here, so the caller must pass only commands that change nothing.
    return this.use('Bash', { command }, () => this.desktop.files.run(command, this.folder, this.signal))
  }

  /** Runs a command once the user has allowed it. */
  command(command: string, description: string): Promise<CommandOutcome> {
    return this.useWithConsent('command', 'Bash', { command, description }, description, () =>
      this.desktop.files.run(command, this.folder, this.signal),
    )
  }

  /**
   * The work goes ahead at once if the session's permission mode lets this risk through or the
   * same rule was allowed before. Otherwise the user is asked first, and no row shows a call until
   * the decision is there.
   */
  private async useWithConsent(
    risk: ToolRisk,
    toolName: string,
    input: OpenRecord,
    title: string,
    work: () => Promise<CommandOutcome | string>,
  ): Promise<CommandOutcome> {
    const { store } = this.desktop
    // A rule joins the tool with one exact command or path, so `Bash git status --short --branch`
    // does not cover `Bash git push`. For files only the path counts, so another edit of the same
    // file needs no new consent.
    const rule = `${toolName} ${input.command ?? input.file_path}`
    // Stored under the session's id, so a rule outlives the turn but does not reach other
    // sessions.
    const allowed = store.value<string[]>(`allowed ${this.sessionId}`, [])
    if (!mayWithoutAsking(risk, store.session(this.sessionId)?.permissionMode) && !allowed.includes(rule)) {
      const ruleContent = input.command ?? input.file_path
      const decision = await this.ask({
        kind: 'permission',
        toolName,
        displayName: toolName,
        title,
        description: title,
        input,
        suggestions: [
          { type: 'addRules', rules: [{ toolName, ruleContent }], behavior: 'allow', destination: 'session' },
        ],
      })
      // A refusal is recorded as a call with a failed result, and `work` is not run. The scene
      // gets an outcome that it can tell.
      if (decision.behavior === 'deny')
        return this.use(toolName, input, async () => ({ output: 'The user does not want this.', failed: true }))
      // Updates sent along make the consent last: the rule worked out above is stored, not their
      // own content. Without them it holds for this call alone.
      if (decision.permissionUpdates) store.setValue(`allowed ${this.sessionId}`, [...allowed, rule])
    }
    return this.use(toolName, input, work)
  }

  /**
   * Takes the id and creation time from the stream, so that the row can be matched with the pieces
   * that phones have already seen.
   */
  private keep({ persistId, text, createdAt }: StreamingText, agentMeta: OpenRecord): StoredMessage {
    const model = this.desktop.store.session(this.sessionId)?.model
    return this.write({
      id: persistId,
      role: 'assistant',
      content: text,
      createdAt,
      agentMeta: { model, ...agentMeta },
    })
  }

  private closingMeta(): NonNullable<MessageRow['agentMeta']> {
    // Tokens and cost are read at this moment, so this may be called only after the last piece has
    // been counted.
    const { outputTokens } = this
    const session = this.desktop.store.session(this.sessionId)
    const turnCost = this.money()
    return {
      turnCompleted: true,
      turnUsageDetails: {
        ...{ inputTokens: INPUT_TOKENS, outputTokens, totalTokens: INPUT_TOKENS + outputTokens },
        ...{ model: session?.model, providerId: session?.providerId },
        billingSource: turnCost.kind === 'value-estimate' ? 'subscription' : 'provider',
      },
      turnCost,
      turnCostUsd: turnCost.amount,
      turnCostIsEstimate: turnCost.kind === 'value-estimate',
    }
  }
  /** A subscription pays for the turn, and its worth can only be estimated; otherwise it is charged. */
  money(): RemoteMoney {
    // The amount is worked out the same way in both cases; a subscription only changes how it is
    // labelled.
    const isEstimate = isPaidBySubscription(this.desktop.store.session(this.sessionId)?.providerId)
    const kind = isEstimate ? 'value-estimate' : 'actual-cost'
    return { amount: this.cost(), currency: 'USD', approximate: isEstimate, kind }
  }
  /** Pictures and the like are charged beside the conversation, to the message that asked for them. */
  charge(money: RemoteMoney): void {
    // Sends the asked message again with its id and content unchanged and the cost added. A turn
    // without a stored message has nothing to attach it to.
    if (!this.asked) return
    const { id, clientId, role, content, createdAt } = this.asked
    this.write({ id, clientId, role, content, createdAt, agentMeta: { mediaCosts: [money] } })
  }
  cost(): number {
    const price = this.desktop.models.prices[String(this.desktop.store.session(this.sessionId)?.model)]
    // Whoever serves it asks for nothing.
    if (!price) return 0
    // Prices are for a million tokens. At 3 USD in and 15 USD out, 1,000 output tokens give (4,200
    // × 3 + 1,000 × 15) / 1,000,000 = 0.0276 USD.
    return (INPUT_TOKENS * price.inputUsdPerMtok + this.outputTokens * price.outputUsdPerMtok) / 1_000_000
  }
  totalTokens(): number {
    return INPUT_TOKENS + this.outputTokens
  }

  private reportUsage(generationActive: boolean): void {
    const now = this.clock.now()
    // While text is flowing, reports come at most once a second; the closing one passes
    // regardless.
    if (generationActive && now - this.usageAt < USAGE_EVERY_MS) return
    this.usageAt = now
    // Counted from the start of the turn, so tools and waiting for the user are included. It is
    // never 0, so a rate can be divided by it.
    const generationDurationMs = Math.max(1, now - this.startedAt)
    const data = { outputTokens: this.outputTokens, generationDurationMs, generationActive, generationReliable: true }
    this.event({ type: 'usage', data })
  }

  private check(): void {
    // A stop is tested first and wins if the user has also said something new.
    if (this.signal.aborted) throw new TurnStopped()
    if (this.wasSteered) throw new TurnSteered()
  }
}
