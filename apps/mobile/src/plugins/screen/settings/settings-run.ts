/*
 * Connects a loaded settings page with the client. Messages from the page come in through receive,
 * are checked, carried out and answered through the post port; a loop polls the computer for
 * events, notices and questions, and puts the questions to the user one after another. Each load
 * of the page raises an epoch, and work begun under an older one is dropped. Changes of connection
 * make the client renew its session. A failed opening, or a failure that does not pass, ends the
 * run, whose state then holds no document.
 */
import type { PluginOauthAction } from 'tamber-shared/plugin-channel/records'
import { type PluginSettingsCommand, parsePluginSettingsRequest } from 'tamber-shared/plugin-channel/settings'
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { asRecord, matches, parseJson, readFitting, readInteger, readName, readNumber } from '@/lib/read-record'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'
import { createStore } from '@/lib/store'
import type { PageFile } from '@/ui/page-of-files/page-of-files'
import { createPluginAssets } from '../bridge/plugin-assets'
import type { PluginQuestion } from '../bridge/use-questions'
import { type FolderRequest, readFolderRequest, readQuestion } from '../pages/page-run'
import {
  isOutcomeUnknown,
  openPluginSettingsClient,
  type PluginSettingsClient,
  type PluginSettingsPorts,
} from './settings-client'
import type { PluginSettingsDocument } from './settings-document'

/**
 * Serves both as the pause between two polls and as the step in which a lost connection is waited
 * for.
 */
const POLL_MS = 800
/** After so long without a connection, what the page asks for fails. */
const WAIT_MS = 20_000
/**
 * Longer messages are dropped before they are parsed, and get no reply.
 */
const MAX_MESSAGE = 150_000
/**
 * A height reported by the page is kept within these bounds: 20 becomes 64, and 20_000 becomes
 * 12_000.
 */
const MIN_HEIGHT = 64
const MAX_HEIGHT = 12_000
/** What a page may ask for itself. */
const OF_PAGE = ['fetch', 'subscribe', 'unsubscribe', 'post']
const closed = () => new CodedError('PLUGIN_SETTINGS_CLOSED')

/**
 * "load" is a failed opening, "read" a failure that changed nothing the page asked to change,
 * "operation" another failed command, and "unknown" a change whose answer was lost.
 */
export type SettingsOutcome = 'load' | 'read' | 'operation' | 'unknown'
export interface SettingsRunPorts extends Omit<PluginSettingsPorts, 'onAuthorize'> {
  /** Names the connection to the computer; null while there is none, and the page waits with what is typed in it. */
  connection(): number | null
  post(message: object): void
  onNotice(text: string): void
  /**
   * `replied` is true when the page itself has already been told that its request failed.
   */
  onError(code: string, outcome: SettingsOutcome, replied: boolean): void
  onConfirm(question: PluginQuestion): Promise<boolean>
  onDirectory(request: FolderRequest): Promise<string | null>
  onAuthorize(action: PluginOauthAction): Promise<void>
  clock?: Clock
}
/**
 * No document and hasEnded false means it is still opening; with hasEnded true it will not come
 * back.
 */
interface SettingsRunState {
  readonly document: PluginSettingsDocument | null
  readonly height: number
  readonly hasEnded: boolean
}

const codeOf = (error: unknown) => {
  const code = remoteErrorCode(error) ?? errorMessage(error)
  // Free text does not get through as a code: a message such as "CONNECTION_LOST" is kept, while
  // one with small letters or spaces becomes the general code.
  return matches(/^[A-Z_]{1,80}$/, code) ? code : 'PLUGIN_SETTINGS_UNAVAILABLE'
}

/** A settings page at work: carries what it asks to the computer, and what the computer asks to the user. */
export class PluginSettingsRun {
  readonly state = createStore<SettingsRunState>({ document: null, height: MIN_HEIGHT, hasEnded: false })
  private readonly ports: SettingsRunPorts
  private readonly clock: Clock
  private client: PluginSettingsClient | null = null
  private readAsset: ((path: string) => Promise<PageFile | null>) | null = null
  private isClosed = false
  private isShown = true
  /** Names the load of the page that is there now; what an earlier one asked for is nobody's. */
  private epoch = 0
  /**
   * The connection as isConnected last saw it, null included.
   */
  private connection: number | null = null
  /**
   * The highest event sequence received so far; the next poll asks for what follows it.
   */
  private after = 0
  /**
   * A count and not a flag, since several pieces of work may cover the page at once.
   */
  private covers = 0
  private isAuthorizing = false
  /**
   * Questions already received. They stay here across loads, so a later poll that repeats one does
   * not put it to the user again.
   */
  private readonly taken = new Set<string>()
  private readonly channels = new Set<string>()
  /**
   * The end of the queue of ordered commands. It never rejects, so one failure does not block
   * those behind it.
   */
  private commands: Promise<unknown> = Promise.resolve()
  private prompts: Promise<unknown> = Promise.resolve()

  constructor(ports: SettingsRunPorts) {
    this.ports = ports
    this.clock = ports.clock ?? systemClock
  }

  async open(): Promise<void> {
    // Noted before the session is opened; otherwise the first look at the connection would take it
    // for a new one and renew at once.
    this.connection = this.ports.connection()
    try {
      const client = await openPluginSettingsClient({
        ...this.ports,
        assertCurrent: this.assertCurrent,
        assertCleanupCurrent: this.ports.assertCleanupCurrent ?? this.ports.assertCurrent,
        onAuthorize: (action) => this.authorize(action),
      })
      // close() ran while this.client was still null, so the client has to be closed here. Its
      // cleanup check does not ask whether the run is closed, so the farewell can still be sent.
      if (this.isClosed) return void client.close()
      this.client = client
      const { document } = client
      const readChunk = (path: string, offset: number) =>
        this.whileConnected(() => client.send({ kind: 'asset', path, offset }))
      this.readAsset = createPluginAssets({ files: document.files, readChunk, check: client.assertCurrent })
      this.state.set((state) => ({ ...state, document }))
      void this.poll()
    } catch (error) {
      // Opening does not reject for this; the caller learns of it through onError and the state.
      this.end(error, 'load')
    }
  }
  file = async (path: string): Promise<PageFile | null> => this.readAsset?.(path) ?? null

  setShown(isShown: boolean): void {
    this.isShown = isShown
  }
  close(): void {
    if (this.isClosed) return
    // Closed first on the computer: after that nothing leaves any more.
    void this.client?.close()
    this.isClosed = true
  }
  /** The user follows a link or answers something over the page. */
  async cover<Result>(work: () => Promise<Result>): Promise<Result> {
    this.covers += 1
    try {
      return await work()
    } finally {
      this.covers -= 1
    }
  }
  get isCovered(): boolean {
    return this.covers > 0 || this.isAuthorizing
  }

  receive(text: string): void {
    const { client } = this
    const message = client && text.length <= MAX_MESSAGE ? asRecord(parseJson(text)) : null
    // What comes before the client is there, after closing, or without this page's id is dropped
    // without a reply.
    if (!client || this.isClosed || message?.settings !== client.document.pageId) return
    const height = readNumber(message.height)
    // Before the command in the same message is answered, so that it counts for the new load.
    if (message.begins === true) this.begin()
    if (height !== null && message.id === undefined)
      this.state.set((state) => ({ ...state, height: Math.min(MAX_HEIGHT, Math.max(MIN_HEIGHT, height)) }))
    const id = readInteger(message.id, 1)
    const request = parsePluginSettingsRequest({ op: 'settings', id: message.settings, command: message.command })
    // Without a usable id and command there is nothing a reply could refer to.
    if (id !== null && request) void this.answer(id, request.command)
  }

  private async answer(id: number, command: PluginSettingsCommand): Promise<void> {
    // Kept for the time after the waiting: a new load may use the same ids, and must not get a
    // reply meant for the old one.
    const { epoch } = this
    try {
      if (this.isCovered || !this.isShown) throw new CodedError('PLUGIN_SETTINGS_COVERED')
      // Otherwise a page could send "confirm" and answer the computer's question in the user's
      // place.
      if (!OF_PAGE.includes(command.kind)) throw new CodedError('PLUGIN_SETTINGS_COMMAND_BLOCKED')
      const value = await this.carryOut(command, epoch)
      if (!this.isClosed && epoch === this.epoch) this.ports.post({ kind: 'reply', id, ok: true, value })
    } catch (error) {
      if (this.isClosed || epoch !== this.epoch) return
      this.ports.post({ kind: 'reply', id, ok: false })
      const isRead = command.kind === 'fetch' && command.method === 'GET'
      this.report(error, isOutcomeUnknown(error) ? 'unknown' : isRead ? 'read' : 'operation', true)
    }
  }

  /** Requests run side by side; what changes the page's channels keeps its order. */
  private async carryOut(command: PluginSettingsCommand, epoch: number): Promise<unknown> {
    const { client } = this
    const assertSame = () => {
      this.assertCurrent()
      if (!client || epoch !== this.epoch) throw closed()
      return client
    }
    // Does not throw when the patience runs out; the command is then tried all the same.
    await this.reconnected()
    if (command.kind === 'fetch') {
      // Waits for what is queued, such as the announcement of a new load, but does not join the
      // queue, so a slow fetch holds up no other command.
      await this.commands
      const { path, method, body } = command
      return assertSame().fetch(path, method, body)
    }
    return this.inTurn(async () => {
      // Checked when its turn comes, so a command queued by an earlier load is no longer sent.
      const own = assertSame()
      // Noted before sending: if the answer gets lost, the computer may have subscribed all the
      // same, and the next load must still unsubscribe. For the same reason a channel is struck
      // off only after its unsubscribe has succeeded.
      if (command.kind === 'subscribe') for (const channel of command.channels) this.channels.add(channel)
      const result = await own.send(command)
      if (command.kind === 'unsubscribe') this.channels.delete(command.channel)
      return result
    })
  }
  private inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.commands.then(work)
    // The caller still gets the rejection through `result`; only the queue forgets it.
    this.commands = result.catch(() => undefined)
    return result
  }

  private begin(): void {
    this.epoch += 1
    const { epoch } = this
    // Goes into the queue ahead of the new page's own commands, so that what it subscribes to is
    // not removed again here.
    this.inTurn(async () => {
      const { client } = this
      this.assertCurrent()
      if (client?.document.documentIsolation) await client.send({ kind: 'document', epoch })
      // Channels of the earlier load. If one cannot be given up, the run ends.
      for (const channel of [...this.channels]) {
        await client?.send({ kind: 'unsubscribe', channel })
        this.channels.delete(channel)
      }
    }).catch((error) => this.end(error, 'read'))
  }

  private async poll(): Promise<void> {
    let isRepeated = false
    while (!this.isClosed) {
      const { epoch } = this
      try {
        // Lets queued commands finish first, so that a new load has been announced before news is
        // fetched for it.
        await this.commands
        this.assertCurrent()
        // Epoch 0 means that no page has announced itself yet, so nobody could receive the events.
        if (epoch > 0 && this.isShown && !this.isAuthorizing && this.isConnected()) await this.readNews(epoch)
        isRepeated = false
      } catch (error) {
        if (this.isClosed) return
        // Passing failures do not count: the connection is away, the page was loaded anew
        // meanwhile, or the error is one that mends itself.
        const isPassing = !this.isConnected() || epoch !== this.epoch || isAutoRecoveringRemoteError(error)
        // A computer that was away has forgotten the session, not the page.
        if (!isPassing && isRepeated) return this.end(error, 'read')
        // Two failures in a row that do not pass end the run. A passing one between them, or a
        // round without failure, starts the count again.
        isRepeated = !isPassing
        this.client?.renew()
      }
      await sleep(POLL_MS, this.clock)
    }
  }

  private async readNews(epoch: number): Promise<void> {
    const answer = asRecord(await this.client?.send({ kind: 'poll', after: this.after }))
    this.assertCurrent()
    const { events, confirms, notifications } = answer ?? {}
    // These three lists are required; directories may be missing.
    if (!Array.isArray(events) || !Array.isArray(confirms) || !Array.isArray(notifications))
      throw new CodedError('PLUGIN_SETTINGS_INVALID_POLL')
    const isSame = epoch === this.epoch
    if (isSame) this.ports.post({ kind: 'events', events })
    // With 4 so far and events 5 and 7 it becomes 7. It moves on even if the page was loaded anew,
    // so the new load does not get the old one's events.
    this.after = Math.max(this.after, ...events.map((event) => readNumber(asRecord(event)?.sequence) ?? 0))
    for (const text of readFitting(notifications, (notice) => readName(asRecord(notice)?.text)))
      this.ports.onNotice(text)
    const asked = [
      ...readFitting(confirms, readConfirm),
      ...readFitting(answer?.directories, (request) => {
        const directory = readFolderRequest(request)
        return directory && { id: directory.id, directory }
      }),
    ]
    for (const request of asked.filter(({ id }) => !this.taken.has(id))) {
      // Marked even when the question belonged to an earlier load and is not shown.
      this.taken.add(request.id)
      // Chained so that the user sees one question at a time; prompt catches its own failures, and
      // the next one still comes.
      if (isSame) this.prompts = this.prompts.then(() => this.prompt(request, epoch))
    }
  }

  private async prompt(request: Prompt, epoch: number): Promise<void> {
    const { id } = request
    const expiresAt = 'directory' in request ? request.directory.expiresAt : request.question.expiresAt
    // Asked twice: a question may expire or lose its page while it waits behind others, and again
    // while the user thinks. With expiresAt 5_000 it is open at 4_999 and over at 5_000.
    const isOpen = () =>
      !this.isClosed && epoch === this.epoch && (expiresAt === undefined || this.clock.now() < expiresAt)
    try {
      if (!isOpen()) return
      // Covered while the user decides, so commands from the page are refused meanwhile.
      const command = await this.cover<PluginSettingsCommand>(async () =>
        'directory' in request
          ? { kind: 'answer-directory', requestId: id, path: await this.ports.onDirectory(request.directory) }
          : { kind: 'confirm', requestId: id, accepted: await this.ports.onConfirm(request.question) },
      )
      this.assertCurrent()
      if (isOpen()) await this.whileConnected(async () => this.client?.send(command))
    } catch (error) {
      // The page did not ask for this, so it has had no reply and the user has to be told.
      if (epoch === this.epoch) this.report(error, 'read', false)
    }
  }

  private async authorize(action: PluginOauthAction): Promise<void> {
    this.assertCurrent()
    if (this.isAuthorizing) throw new CodedError('PLUGIN_SETTINGS_AUTHORIZATION_UNAVAILABLE')
    // Set before the user leaves for the sign-in: it stops polling and refuses the page's commands
    // until that is over.
    this.isAuthorizing = true
    try {
      await this.ports.onAuthorize(action)
      this.assertCurrent()
    } finally {
      // The user comes back from the browser over another connection.
      await this.reconnected()
      // Only after the wait for a connection, so that the client's question about the result does
      // not leave too early. It is reset after a failure too.
      this.isAuthorizing = false
    }
  }

  /** Asked again once after a change of connection: reading and answering twice does no harm. */
  private async whileConnected<Result>(work: () => Promise<Result>): Promise<Result> {
    try {
      return await work()
    } catch (error) {
      if (this.isClosed) throw error
      // The session may belong to the lost connection, so the second attempt must not use it.
      this.client?.renew()
      // Without a limit, so an answer the user has given is not lost; closing the run still ends
      // the wait.
      await this.reconnected(Number.POSITIVE_INFINITY)
      return work()
    }
  }
  /** What was sealed for the last connection is sealed anew; the page does not notice. */
  private isConnected(): boolean {
    const connection = this.ports.connection()
    // More than a look: a change makes the client renew. As null is noted too, going from 1 to
    // null and back to 1 counts as a new connection.
    if (connection !== null && connection !== this.connection) this.client?.renew()
    this.connection = connection
    return connection !== null
  }
  /**
   * Counts steps, not clock time: 20_000 in steps of 800 makes at most 25 sleeps. It returns at
   * once when connected or closed.
   */
  private async reconnected(patience = WAIT_MS): Promise<void> {
    for (let waited = 0; !this.isClosed && !this.isConnected() && waited < patience; waited += POLL_MS)
      await sleep(POLL_MS, this.clock)
  }

  /**
   * An arrow field, because it is handed to the client as a port and must keep its `this`.
   */
  private readonly assertCurrent = (): void => {
    if (this.isClosed) throw closed()
    this.ports.assertCurrent()
  }
  private report(error: unknown, outcome: SettingsOutcome, replied: boolean): void {
    if (!this.isClosed) this.ports.onError(codeOf(error), outcome, replied)
  }
  private end(error: unknown, outcome: SettingsOutcome): void {
    // Before closing, since report says nothing once the run is closed.
    this.report(error, outcome, false)
    this.close()
    this.state.set((state) => ({ ...state, document: null, hasEnded: true }))
  }
}

/**
 * The two kinds are told apart by whether `directory` is present.
 */
type Prompt = { id: string; question: PluginQuestion } | { id: string; directory: FolderRequest }
function readConfirm(value: unknown): Prompt | null {
  const asked = asRecord(value)
  const id = readName(asked?.id)
  // Without an id the user's answer could not be matched to the question, so it is dropped.
  return asked && id ? { id, question: readQuestion(asked) } : null
}
