/*
 * Relays JSON-RPC messages between a page and its computer for one view, from `open` to `close`.
 * `open` fetches the document and starts polling; `receive` passes the page's messages on, and
 * polled events go to the page or wait in `outbound` until `sandboxReady`. A page that uses its
 * own transport skips the relay but keeps the state reports, the startup deadline and the
 * teardown. `generation` keeps messages of an earlier page start from reaching a later one.
 * `closing` bars new work while answers may still pass; `stopped` ends everything.
 */
import { isMcpAppLinkAuthorizationCurrent } from 'tamber-shared/mcp-apps'
import { type Clock, sleep, systemClock, type Timer } from '@/lib/clock'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { asRecord, readInteger, readText, type UnknownRecord } from '@/lib/read-record'

const INITIALIZATION_MS = 45_000
const FIRST_BACK_OFF_MS = 500
const LAST_BACK_OFF_MS = 5_000
const FAILURE_WINDOW_MS = 30_000
const IDLE_MS = 250
const TEARDOWN_MS = 1_000
const SANDBOX = 'ui/notifications/sandbox-'
const INITIALIZE = 'ui/initialize'
const INITIALIZED = 'ui/notifications/initialized'
/**
 * Errors that a retry can't mend. This also covers the `MCP_APP_INVALID_POLL` that `poll` throws
 * itself, so a malformed reply ends the view at once.
 */
const FINAL = /MCP_APP_|CHANNEL_NOT_ALLOWED|NOT_FOUND/

export interface McpAppDocument {
  viewId: string
  html: string
  csp: string
  frameDomains: readonly string[]
  /** A program that speaks for the page with its computer. */
  sdk: string | null
  /** The page speaks with its computer by itself; nothing is carried for it. */
  isOwnTransport: boolean
}
interface ControllerOptions {
  invoke(request: UnknownRecord): Promise<unknown>
  clientId: string
  /** Brings one message into the page. */
  post(message: object): void
  /** Told every message that may say something of the view's state. */
  onState(message: UnknownRecord): void
  /** Told the one failure that ends the view. */
  onError(error: unknown): void
  openLink?(url: string): Promise<void>
  /** Names a page that belongs to no message. */
  resourceSource?: unknown
  clock?: Clock
}
let attempts = 0

export const mcpAppFailureKey = (error: unknown): string =>
  /CHANNEL_NOT_ALLOWED|UNKNOWN_CHANNEL|CHANNEL_NOT_FOUND/.test(`${errorCode(error)} ${errorMessage(error)}`)
    ? 'mcpApps.updateRequired'
    : 'mcpApps.loadFailed'

/** The page with its computer's program before its own. A script ends at the first "</script", wherever it stands. */
export const withHostAppSdk = ({ html, sdk }: Pick<McpAppDocument, 'html' | 'sdk'>): string =>
  sdk === null ? html : `<script>${sdk.replace(/<\/(script)/gi, '<\\/$1')}</script>${html}`

/** Carries what a small app and its computer say to each other, for one view of it. The phone itself answers nothing. */
export class McpAppController {
  private readonly options: ControllerOptions
  private readonly clock: Clock
  private readonly openId: string
  private document: McpAppDocument | null = null
  private after = 0
  /** Counts how often the page has begun anew. */
  private generation = 0
  private initialized = false
  /**
   * The id of the page's latest `ui/initialize`, by which `take` knows a refusal of the handshake.
   */
  private initializeId: unknown
  private ready = false
  private outbound: object[] = []
  private closing = false
  private stopped = false
  private startup: Timer | null = null
  private teardown: { id: string; answered: Promise<void>; end: () => void } | null = null
  private handshake: Promise<unknown> | null = null
  private closed: Promise<void> | null = null

  constructor(options: ControllerOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    attempts += 1
    // The counter keeps two views opened in the same millisecond apart, as in `1000:1` and
    // `1000:2`. `cancel-open` later names the opening by this id, before any view id is known.
    this.openId = `${this.clock.now()}:${attempts}`
  }

  async open(context: object): Promise<McpAppDocument | null> {
    const { clientId, resourceSource: source } = this.options
    const opening = source === undefined ? { op: 'open' } : { op: 'open-resource', source }
    const reply = asRecord(await this.options.invoke({ ...opening, openId: this.openId, clientId, context }))
    const viewId = readText(reply?.viewId)
    const html = readText(reply?.html)
    if (viewId === null || html === null) throw new Error('MCP_APP_INVALID_DOCUMENT')
    const domains = asRecord(reply?.policy)?.frameDomains
    const frameDomains = Array.isArray(domains) ? domains.filter((domain) => typeof domain === 'string') : []
    this.document = {
      ...{ viewId, html, csp: readText(reply?.csp) ?? "default-src 'none'", frameDomains },
      ...{ sdk: readText(asRecord(reply?.sdk)?.source), isOwnTransport: reply?.transport === 'sandbox' },
    }
    // `close` was called while the reply was on its way. It found no document and could just
    // cancel the opening, so the view that now exists is torn down here.
    if (this.closing) {
      await this.send('teardown').catch(() => undefined)
      return null
    }
    this.armStartup()
    if (!this.document.isOwnTransport) void this.poll()
    return this.document
  }

  /** The page is there: it gets what was held for it. */
  sandboxReady(): void {
    // Works once per view. A later call would load the page again and lose its state.
    if (!this.document || this.ready || this.closing) return
    this.ready = true
    const params = { html: withHostAppSdk(this.document) }
    // The page must come before the held messages, which would otherwise arrive with nobody to
    // read them.
    this.options.post({ jsonrpc: '2.0', method: `${SANDBOX}resource-ready`, params })
    for (const message of this.outbound.splice(0)) this.options.post(message)
  }

  receive(value: unknown): void {
    const message = asRecord(value)
    if (this.stopped || !this.document || message?.jsonrpc !== '2.0') return
    const { id, method } = message
    // The answer to our own teardown request stops here; the computer didn't ask for it.
    if (this.teardown && id === this.teardown.id) {
      if (method === undefined && ('result' in message || 'error' in message)) this.teardown.end()
      return
    }
    if (typeof method === 'string' && method.startsWith(SANDBOX)) return
    // While closing, requests and notifications from the page are dropped, but its answers to the
    // computer still go through.
    if (this.closing && method !== undefined) return
    if (method === INITIALIZE) {
      // A second `ui/initialize` after a finished handshake means that the page was reloaded.
      // Generation 0 becomes 1, messages held for the old page are dropped and the startup
      // deadline runs again.
      if (this.initialized) {
        this.generation += 1
        this.initialized = false
        this.outbound = []
        this.armStartup()
      }
      this.initializeId = id
    }
    if (method === INITIALIZED) {
      this.initialized = true
      this.clock.clearTimeout(this.startup)
    }
    this.options.onState(message)
    if (!this.document.isOwnTransport) void this.deliver(message)
  }

  fail(error: unknown): void {
    // `close` sets `closing` before its first wait, so a second failure is silent, as is one that
    // follows a wanted close.
    if (this.closing) return
    this.options.onError(error)
    void this.close().catch(() => undefined)
  }

  close(): Promise<void> {
    this.closed ??= this.closeView()
    return this.closed
  }

  /** Nothing overtakes the first words between the two. */
  private async deliver(message: UnknownRecord): Promise<void> {
    // The generation is taken on arrival. If the page starts anew while the message waits behind
    // the handshake, the numbers differ and it isn't sent.
    const { generation } = this
    const isHandshake = message.method === INITIALIZE || message.method === INITIALIZED
    const send = async () => {
      if (this.stopped || (this.closing && message.method !== undefined)) return
      if (isHandshake || generation === this.generation) await this.send('message', { message })
    }
    const before = this.handshake
    // Waits for a pending handshake whether that succeeds or fails: `initialized` follows
    // `initialize`, and later messages follow both. With no handshake pending, messages go out at
    // once and may overlap.
    const delivery = before ? before.then(send, send) : send()
    if (isHandshake) {
      this.handshake = delivery
      const forget = () => {
        // A later handshake message may have taken the place by now, and clearing that would let
        // others overtake it.
        if (this.handshake === delivery) this.handshake = null
      }
      delivery.then(forget, forget)
    }
    await delivery.catch((error) => this.fail(error))
  }

  private async poll(): Promise<void> {
    let backOff = FIRST_BACK_OFF_MS
    let failingSince: number | null = null
    // Runs on while the view is closing, so the computer's last messages still reach the page
    // during teardown.
    while (!this.stopped && this.document) {
      try {
        const events = await this.send('poll', { after: this.after })
        if (!Array.isArray(events)) throw new Error('MCP_APP_INVALID_POLL')
        failingSince = null
        backOff = FIRST_BACK_OFF_MS
        if (this.stopped) return
        for (const event of events) this.take(asRecord(event))
        // Pauses only when nothing came; after a batch with events the next poll follows at once.
        if (events.length === 0) await sleep(IDLE_MS, this.clock)
      } catch (error) {
        if (this.closing) return
        const now = this.clock.monotonic()
        failingSince ??= now
        // The window runs from the first failure since the last good poll. With waits of 0.5, 1,
        // 2, 4 and then 5 seconds and polls that fail at once, the tenth failure, at 32.5 seconds,
        // gives up.
        if (FINAL.test(`${errorCode(error)} ${errorMessage(error)}`) || now - failingSince >= FAILURE_WINDOW_MS)
          return this.fail(error)
        await sleep(backOff, this.clock)
        backOff = Math.min(LAST_BACK_OFF_MS, backOff * 2)
      }
    }
  }

  private take(event: UnknownRecord | null): void {
    const seq = readInteger(event?.seq)
    // Repeated events are skipped: after 7, another 7 is ignored and 9 is taken. The mark moves
    // before the generation test, so that outdated events aren't fetched again.
    if (!event || seq === null || seq <= this.after) return
    this.after = seq
    if (event.generation !== undefined && event.generation !== this.generation) return
    const link = asRecord(event.openLink)
    if (link) return void this.followLink(link, event.generation)
    const message = asRecord(event.message)
    if (!message) return
    // The last test matters before any handshake: an error without an id would otherwise match an
    // `initializeId` that is still undefined.
    if (message.error !== undefined && message.id === this.initializeId && message.id !== undefined) {
      this.fail(new Error('MCP_APP_INITIALIZATION_FAILED'))
      return
    }
    this.options.onState(message)
    if (this.ready) this.options.post(message)
    else this.outbound.push(message)
  }

  /** The page may ask for a link; its computer decides, and only for a moment. */
  private async followLink({ id, url }: UnknownRecord, generation: unknown): Promise<void> {
    const isCurrent = () => !this.stopped && (generation === undefined || generation === this.generation)
    let success = false
    try {
      const asked = this.clock.monotonic()
      const grant = await this.send('authorize-link', { linkId: id })
      // The age is measured from before the request, so a slow reply uses up the grant's time:
      // asked at 1000 and answered at 1400 counts as 400.
      const isGranted = isMcpAppLinkAuthorizationCurrent(grant, this.clock.monotonic() - asked)
      if (isGranted && !this.closing && isCurrent() && this.options.openLink) {
        await this.options.openLink(String(url))
        success = true
      }
    } catch {
      // The page hears that it was not opened.
    }
    // Sent after a refusal or an error too, so the page isn't left waiting. A page that has
    // started anew gets no result for a link it didn't ask for.
    if (isCurrent()) await this.send('link-result', { linkId: id, success }).catch((error) => this.fail(error))
  }

  private async closeView(): Promise<void> {
    if (this.ready && this.document) {
      let end: () => void = () => undefined
      const answered = new Promise<void>((resolve) => {
        end = resolve
        // The page gets one second to answer; whichever comes first, its answer or the timer,
        // resolves the same promise.
        this.clock.setTimeout(resolve, TEARDOWN_MS)
      })
      // Has to be set before the post, because `receive` recognises the answer by this id.
      this.teardown = { id: `zephyn-teardown:${this.clock.now()}:${this.options.clientId}`, answered, end }
      this.options.post({ jsonrpc: '2.0', id: this.teardown.id, method: 'ui/resource-teardown', params: {} })
    }
    this.closing = true
    this.clock.clearTimeout(this.startup)
    if (!this.document) {
      await this.options.invoke({ op: 'cancel-open', openId: this.openId }).catch(() => undefined)
      return
    }
    await this.teardown?.answered
    try {
      // False when the page was never ready, which tells the computer that the page hasn't heard
      // of the teardown.
      await this.send('teardown', { alreadyNotified: this.teardown !== null })
    } finally {
      // Set even if the request fails, or the poll loop would go on for a closed view.
      this.stopped = true
      this.outbound = []
    }
  }

  private armStartup(): void {
    this.clock.clearTimeout(this.startup)
    this.startup = this.clock.setTimeout(
      () => this.fail(new Error('MCP_APP_INITIALIZATION_TIMEOUT')),
      INITIALIZATION_MS,
    )
  }

  private send(op: string, more: object = {}): Promise<unknown> {
    return this.options.invoke({ op, viewId: this.document?.viewId, ...more })
  }
}
