/*
 * Carries one visit to a plugin's page between the page, the computer and the screen. Opening
 * fetches the page's description; once the page reports that it is ready, a poll asks the computer
 * for events and requests, posts the events to the page and puts the requests into the state.
 * Answers of the user go back to the computer, and their ids are remembered so that a later poll
 * does not raise them again. Calls pass a guard that refuses them after the end or a change of
 * owner; closing has a guard of its own.
 */
import { isPluginPageSurface, type PluginPageSurface } from 'tamber-shared/plugin-records/surfaces'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord, matches, readFitting, readName, readNumber, readText, type UnknownRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import type { PageFile } from '@/ui/page-of-files/page-of-files'
import { type CardIntent, readCardIntent } from '../../cards/card-intents'
import type { PluginDrafts } from '../../plugin-drafts'
import { createPluginAssets, readPluginFiles } from '../bridge/plugin-assets'
import type { PluginQuestion } from '../bridge/use-questions'
import { readPageMessage } from './page-messages'

const POLL_MS = 1_000
const closed = () => new CodedError('PLUGIN_PAGE_CLOSED')

export interface PluginPageDocument {
  pageId: string
  pluginId: string
  entry: string
}
export interface FolderRequest {
  id: string
  expiresAt: number
  wispName: string
  purpose?: string
}
export interface PluginPageState {
  readonly document: PluginPageDocument | null
  /**
   * Set by a failed call and cleared by the next poll that succeeds.
   */
  readonly failed: boolean
  readonly confirmation: (PluginQuestion & { id: string }) | null
  /**
   * While this is true, polls leave the confirmation as it stands.
   */
  readonly isAnswering: boolean
  readonly directory: FolderRequest | null
  readonly modelRequest: { requestId: string } | null
  readonly intent: CardIntent | null
  readonly notice: string | null
}
/**
 * What goes together when the app leaves the foreground; document, failed and notice stay.
 */
const NO_REQUESTS = { confirmation: null, isAnswering: false, directory: null, modelRequest: null, intent: null }
const NOTHING_ASKED: PluginPageState = { ...NO_REQUESTS, document: null, failed: false, notice: null }

interface RunOptions {
  surface: string
  /** Has the plugin do something; `preSend` runs right before the request leaves. */
  call(actionId: string, input: object, preSend: () => void): Promise<unknown>
  isOwnerCurrent(): boolean
  drafts: PluginDrafts
  /** To the page. */
  post(message: object): void
  /**
   * Null when the page has nothing to go back to.
   */
  onBack(handler: (() => void) | null): void
  onTitle(title: string): void
  onLink(link: { url: string } | { sessionId: string }): void
  clock?: Clock
}
/** Done by whoever looks at the page; the rest goes on behind it. */
const BY_HAND = ['post', 'fetch', 'media:open', 'answer', 'answer-directory', 'answer-model-picker', 'intent:ack']
/**
 * Actions not named here need only an open run and a current owner. 'suspend' has to stay out,
 * since it is sent just after the run has stopped being visible.
 */
const WHILE_VISIBLE = new Set([...BY_HAND, 'preview:fetch', 'media:fetch', 'seen'])

/** One visit to a page of a plugin: from its opening on the computer until it is closed there. */
export class PluginPageRun {
  readonly state = createStore(NOTHING_ASKED)
  private readonly options: RunOptions
  private readonly clock: Clock
  /**
   * Null until the computer's answer has been checked; until then messages are ignored and nothing
   * is polled.
   */
  private page: PluginPageDocument | null = null
  private readFile: ((path: string) => Promise<PageFile | null>) | null = null
  private hasEnded = false
  private isShown = true
  private isForeground = true
  private isReady = false
  private isPolling = false
  /**
   * The highest sequence that the page has acknowledged, not the last one sent, so events it has
   * not taken are asked for again.
   */
  private after = 0
  private timer: Timer | null = null
  /** News that were on their way meanwhile may still ask for these. */
  private readonly answered = new Set<string>()

  constructor(options: RunOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
  }

  async open(): Promise<void> {
    const { surface } = this.options
    try {
      if (!isPluginPageSurface(surface)) throw new CodedError('PLUGIN_PAGE_INVALID')
      const answer = asRecord(await this.call(`open:${surface}`, { modelPickerRemoteSources: true }))
      const pageId = readText(answer?.pageId)
      const pluginId = readName(answer?.pluginId)
      const entry = readText(answer?.entry)
      if (pageId === null || !pluginId || entry === null) throw new CodedError('PLUGIN_PAGE_INVALID')
      const document = { pageId, pluginId, entry }
      // The visit can end while the opening is under way. At that time end() knew no page to
      // close, so it is closed here.
      if (this.hasEnded) return this.closeOnComputer(document)
      // Set before the files are read: should that throw, end() still knows which page to close.
      this.page = document
      const files = readPluginFiles(answer?.files, entry)
      const readChunk = (path: string, offset: number) => this.call('asset', { path, offset, pageId })
      this.readFile = createPluginAssets({ files, readChunk, check: () => this.assertOpen() })
      // Published last, so whoever shows the document finds the file reader in place.
      this.state.set((state) => ({ ...state, document }))
    } catch {
      this.fail()
    }
  }

  /**
   * Gives null before the page has opened. As an arrow property it can be handed on without losing
   * the run.
   */
  file = async (path: string): Promise<PageFile | null> => this.readFile?.(path) ?? null

  end(): void {
    if (this.hasEnded) return
    // Set first, so a poll still under way drops its answer and starts no new timer.
    this.hasEnded = true
    this.clock.clearTimeout(this.timer)
    if (this.page) this.closeOnComputer(this.page)
  }

  setShown(isShown: boolean): void {
    if (isShown === this.isShown) return
    this.isShown = isShown
    this.tellLifecycle()
    // Hiding needs no clearing of the timer: a poll that comes due while hidden returns at once
    // and sets no other.
    if (isShown) void this.poll()
  }
  setForeground(isForeground: boolean): void {
    if (isForeground === this.isForeground) return
    this.isForeground = isForeground
    this.tellLifecycle()
    this.clock.clearTimeout(this.timer)
    if (isForeground && this.page) return void this.poll()
    // Requests are taken off the screen in the background; the first poll after the return brings
    // back those that the computer still names.
    this.state.set((state) => ({ ...state, ...NO_REQUESTS }))
    if (this.page) this.call('suspend', this.own()).catch(() => undefined)
  }

  receive(text: string): void {
    const { intent } = this.state.get()
    const message = this.page && !this.hasEnded ? readPageMessage(text, this.page.pageId) : null
    if (!message || !this.options.isOwnerCurrent()) return
    const { drafts, onBack, onTitle, post } = this.options
    // Sends one reply under the id of the message, with either the result or error: true, so the
    // page can match it to its question.
    const reply = (type: string, id: string, work: Promise<object>) =>
      work.then(
        (result) => this.send({ type, id, ...result }),
        () => this.send({ type, id, error: true }),
      )
    if (message.type === 'draft:get')
      return void reply(
        'draft:reply',
        message.id,
        drafts.get(message.key).then((value) => ({ value })),
      )
    if (message.type === 'draft:set')
      return void reply(
        'draft:reply',
        message.id,
        drafts.set(message.key, message.value).then(() => ({ value: null })),
      )
    // Drafts are served above this line, so a page can still save while it is hidden; what follows
    // needs a visible page.
    if (!this.isVisible()) return
    switch (message.type) {
      case 'navigation':
        // Each navigation message replaces the back handler, or removes it when the page cannot go
        // back.
        onBack(message.canGoBack ? () => post({ type: 'back' }) : null)
        if (message.title !== undefined) onTitle(message.title)
        return
      case 'resource-error':
        this.fail()
        return
      case 'ready':
        this.isReady = true
        this.tellLifecycle()
        return void this.poll()
      case 'content-rendered':
        if (this.options.surface === 'panel' && this.isReady)
          this.call('seen', this.own({ seenAt: message.seenAt })).catch(() => undefined)
        return
      case 'events-ack':
        // An acknowledgement that comes late must not turn the count back: after 4, a 2 leaves it
        // at 4.
        this.after = Math.max(this.after, message.sequence)
        return
      case 'post':
        // While an intent is open, posts and links of the page are dropped and do not count as
        // failures.
        if (!intent) this.attempt('post', { channel: message.channel, data: message.data })
        return
      case 'fetch':
        return void reply(
          'reply',
          message.id,
          this.call('fetch', this.own(message.request)).then((result) => ({ result })),
        )
      case 'link':
        if (!intent) this.openLink(message.url)
    }
  }

  /** A link of the page, as it stands there or whole. */
  openLink(address: string): void {
    const { page } = this
    // Relative addresses are resolved against the entry: with 'index.html', 'preview/a.png' gives
    // the path '/preview/a.png'.
    const base = page && `zephyn-wisp://${page.pluginId}/${page.entry}`
    if (!base || !URL.canParse(address, base) || !this.isVisible()) return
    const url = new URL(address, base)
    const isOwn = url.protocol === 'zephyn-wisp:' && url.hostname === page.pluginId
    // A preview path of this same plugin goes to the computer, https goes to the app, and a
    // session address hands on its id without the slash, '/ab-1' as 'ab-1'. Anything else is
    // dropped silently.
    if (isOwn && url.pathname.startsWith('/preview/')) this.attempt('media:open', { url: url.href })
    else if (url.protocol === 'https:') this.options.onLink({ url: url.href })
    else if (url.protocol === 'zephyn:' && url.hostname === 'sessions' && matches(/^\/[a-zA-Z0-9-]+$/, url.pathname))
      this.options.onLink({ sessionId: url.pathname.slice(1) })
  }

  async answer(confirmed: boolean): Promise<void> {
    const { confirmation, isAnswering } = this.state.get()
    if (!confirmation || isAnswering) return
    // Set before the call, so a second tap finds an answer under way and returns.
    this.state.set((state) => ({ ...state, isAnswering: true }))
    const isDone = await this.succeeds('answer', { confirmId: confirmation.id, confirmed })
    // Only an answer that arrived is remembered; after a failure the next poll may raise the
    // question again.
    if (isDone) this.answered.add(confirmation.id)
    if (!this.hasEnded)
      this.state.set((state) => ({ ...state, isAnswering: false, confirmation: null, failed: state.failed || !isDone }))
  }
  /**
   * Unlike the other answers, a failure here rejects to the caller, and the request stays on the
   * screen.
   */
  async answerDirectory(path: string | null): Promise<void> {
    const requestId = this.state.get().directory?.id
    await this.call('answer-directory', this.own({ requestId, path }))
    if (requestId) this.answered.add(requestId)
    // Another request may have taken its place during the call, so only the one just answered is
    // cleared.
    this.state.set((state) => (state.directory?.id === requestId ? { ...state, directory: null } : state))
  }
  answerModelRequest(route: object | null): void {
    const requestId = this.state.get().modelRequest?.requestId
    if (!requestId) return
    // Remembered and cleared before the call, without waiting for the computer; a failure shows
    // through failed.
    this.answered.add(requestId)
    this.state.set((state) => ({ ...state, modelRequest: null }))
    this.attempt('answer-model-picker', { requestId, route })
  }
  async closeIntent(): Promise<void> {
    const { intent } = this.state.get()
    if (!intent || this.hasEnded) return
    const isDone = await this.succeeds('intent:ack', { intentId: intent.id })
    if (isDone) this.answered.add(intent.id)
    if (!this.hasEnded) this.state.set((state) => ({ ...state, intent: null, failed: state.failed || !isDone }))
  }
  /** What the plugin serves for an intent, piece by piece. */
  readForIntent = (actionId: 'preview:fetch' | 'media:fetch', input: object): Promise<unknown> =>
    this.call(actionId, this.own(input))

  forgetNotice(): void {
    this.state.set((state) => ({ ...state, notice: null }))
  }

  private async poll(): Promise<void> {
    // The timer, 'ready' and a return to view can all start a poll. Clearing the timer and testing
    // isPolling keep them to one chain.
    this.clock.clearTimeout(this.timer)
    if (!this.isVisible() || !this.page || !this.isReady || this.isPolling) return
    this.isPolling = true
    try {
      const answer = asRecord(await this.call('poll', this.own({ after: this.after })))
      // The page may have been hidden meanwhile. Its events are not posted then, and as the
      // acknowledged sequence has not moved, the next poll asks for them again.
      if (!this.isVisible()) return
      if (!Array.isArray(answer?.events) || !Array.isArray(answer.confirms)) throw new CodedError('PLUGIN_PAGE_INVALID')
      this.send({ type: 'events', events: answer.events, unreadAt: answer.unreadAt })
      this.show(answer)
    } catch {
      // A failed poll does not end the chain: the timer below is still set while the page is
      // visible.
      this.fail()
    } finally {
      this.isPolling = false
    }
    // The second counts from the end of a poll, so slow answers never overlap.
    if (this.isVisible()) this.timer = this.clock.setTimeout(() => void this.poll(), POLL_MS)
  }

  /** Whatever the computer no longer asks for goes from the screen. */
  private show(answer: UnknownRecord): void {
    // Takes the first readable request that is not answered yet: with 'c1' answered, 'c1' and 'c2'
    // give 'c2'. Null clears the place on the screen.
    const firstOpen = <Request extends { id: string }>(asked: unknown, read: (value: unknown) => Request | null) =>
      readFitting(asked, read).find(({ id }) => !this.answered.has(id)) ?? null
    const confirmation = firstOpen(answer.confirms, readConfirmation)
    const directory = firstOpen(answer.directories, readFolderRequest)
    const intent = firstOpen(answer.intents, readCardIntent)
    // These name their id requestId, so it is turned into id for the search and back again below.
    const model = firstOpen(answer.modelPickers, (request) => {
      const id = readName(asRecord(request)?.requestId)
      return id ? { id } : null
    })
    // Of several notifications only the last is shown; when none comes, the former notice stays
    // until it is forgotten.
    const notice = readFitting(answer.notifications, (entry) => readName(asRecord(entry)?.text)).at(-1)
    this.state.set((state) => ({
      ...state,
      ...{ directory, failed: false, modelRequest: model && { requestId: model.id } },
      // The same request keeps its record: what shows it would begin anew with another.
      intent: intent?.id === state.intent?.id ? state.intent : intent,
      ...(!state.isAnswering && { confirmation }),
      ...(notice && { notice }),
    }))
  }

  private isVisible(): boolean {
    return !this.hasEnded && this.options.isOwnerCurrent() && this.isShown && this.isForeground
  }
  private assertOpen(): void {
    if (this.hasEnded || !this.options.isOwnerCurrent()) throw closed()
  }
  private own(input: object = {}): object {
    // The pageId stands after the spread, so it wins over one in the input.
    return { ...input, pageId: this.page?.pageId }
  }
  /**
   * Being async, it turns a throw of the guard into a rejection, on which the handlers of its
   * callers rely.
   */
  private async call(actionId: string, input: object): Promise<unknown> {
    const guard = () => {
      this.assertOpen()
      if (WHILE_VISIBLE.has(actionId) && !this.isVisible()) throw closed()
    }
    guard()
    // The guard is handed on to run again right before sending, because the page may be hidden or
    // ended after the first check.
    return this.options.call(actionId, input, guard)
  }
  /**
   * Never rejects: a refusal by the guard and a failure of the computer both give false.
   */
  private succeeds(actionId: string, input: object): Promise<boolean> {
    return this.call(actionId, this.own(input)).then(
      () => true,
      () => false,
    )
  }
  /**
   * For calls that nobody waits for; their failure shows only in the state.
   */
  private attempt(actionId: string, input: object): void {
    void this.succeeds(actionId, input).then((isDone) => {
      if (!isDone) this.fail()
    })
  }
  private fail(): void {
    if (!this.hasEnded) this.state.set((state) => ({ ...state, failed: true }))
  }
  private send(message: object): void {
    if (!this.hasEnded) this.options.post(message)
  }
  private tellLifecycle(): void {
    // Nothing is told before the page is ready; the 'ready' message then triggers the first
    // report.
    if (this.isReady) this.send({ type: 'lifecycle', active: this.isShown && this.isForeground })
  }
  /** Also after the screen is gone: the computer would keep the page open for good. */
  private closeOnComputer({ pageId }: PluginPageDocument): void {
    // Tests the owner only. The usual guard would refuse this call, since the run has already
    // ended.
    const guard = () => {
      if (!this.options.isOwnerCurrent()) throw closed()
    }
    this.options.call('close', { pageId }, guard).catch(() => undefined)
  }
}

/** Surfaces by which the user meets a plugin, the first one that it has. */
export const MAIN_SURFACES: readonly PluginPageSurface[] = ['panel', 'mainView']

function readConfirmation(value: unknown): (PluginQuestion & { id: string }) | null {
  const asked = asRecord(value)
  const id = readName(asked?.id)
  // Without an id there is nothing to answer to, so such an entry is left out.
  return asked && id ? { id, ...readQuestion(asked) } : null
}

/**
 * Missing texts get defaults, and only a real true marks danger: the string 'true' does not.
 */
export const readQuestion = (asked: UnknownRecord): PluginQuestion => ({
  title: readText(asked.title) ?? '',
  body: readText(asked.body) ?? undefined,
  confirmText: readName(asked.confirmText) ?? undefined,
  cancelText: readName(asked.cancelText) ?? undefined,
  danger: asked.danger === true,
  ...(readNumber(asked.expiresAt) !== null && { expiresAt: Number(asked.expiresAt) }),
})

export function readFolderRequest(value: unknown): FolderRequest | null {
  const request = asRecord(value)
  const id = readName(request?.id)
  const purpose = readName(request?.purpose)
  if (!request || !id) return null
  // A request that names no time never expires.
  const expiresAt = readNumber(request.expiresAt) ?? Number.POSITIVE_INFINITY
  return { id, expiresAt, wispName: readText(request.wispName) ?? '', ...(purpose && { purpose }) }
}
