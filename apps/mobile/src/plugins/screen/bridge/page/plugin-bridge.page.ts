/*
 * Runs inside a plugin's page and puts a `zephyn` object on `window`, whose calls are posted to
 * the host as JSON text. Calls that expect a result go through `ask`, which files a promise under
 * a running id; `host.onmessage` finds it again by that id through `settle`. Events take their own
 * path: `deliver` holds them in `unheard` until the page has set a handler. One program serves
 * both plugin pages and settings pages, and `isSettings` picks the envelope, the field that sorts
 * incoming messages and the calls that do nothing.
 */
import type { BridgeStart, BridgeTheme } from './bridge-start'

/** Set in front of this program. */
declare const START: BridgeStart

interface PluginEvent {
  sequence: number
  channel: string
  data: unknown
}
interface Answer {
  resolve(value: unknown): void
  reject(error: Error): void
}
interface HostPage {
  post(text: string): void
  onmessage: ((text: string) => void) | null
}
const { kind, pageId, pluginId } = START
const isSettings = kind === 'settings'
const host = (window as unknown as { hostPage: HostPage }).hostPage
const send = (message: object) =>
  host.post(JSON.stringify(isSettings ? { settings: pageId, ...message } : { pageId, ...message }))

const answers = new Map<string, Answer>()
let lastId = 0
let onEvent: ((event: PluginEvent) => unknown) | null = null
let onBack: (() => void) | null = null
let lastEvent = 0
const unheard: PluginEvent[] = []

/** Another load of the page may begin while answers of the last one are on their way. */
function ask(message: (id: number) => object): Promise<unknown> {
  lastId += 1
  const id = lastId
  return new Promise((resolve, reject) => {
    // Some messages carry the id as a number and others as text; turning it into text here and in
    // `settle` lets either form find its promise.
    answers.set(String(id), { resolve, reject })
    send(message(id))
  })
}
function settle(id: unknown, isDone: boolean, value: unknown): void {
  const answer = answers.get(String(id))
  // Taken out before it is settled, so a second answer with the same id, or one with an unknown
  // id, changes nothing.
  answers.delete(String(id))
  if (isDone) answer?.resolve(value)
  else answer?.reject(new Error('The computer did not do this'))
}

/** Handed over once each, in their order; only then does the computer forget them. */
function deliver(events: PluginEvent[]): void {
  // With `lastEvent` at 4, a batch of 4, 5, 5 leaves 5, 5 here; the loop below hands over the
  // first 5 and skips the second.
  unheard.push(...events.filter(({ sequence }) => sequence > lastEvent))
  if (!onEvent) return
  // `splice(0)` empties the queue before the first call, so a handler that sets another handler
  // does not get the same events again.
  for (const event of unheard.splice(0)) {
    if (event.sequence <= lastEvent) continue
    // Moved on before the handler runs: an event whose handler throws still counts as handed over,
    // and the ones after it still arrive.
    lastEvent = event.sequence
    try {
      onEvent(event)
    } catch (error) {
      console.error(error)
    }
  }
  if (!isSettings && lastEvent > 0) send({ type: 'events-ack', sequence: lastEvent })
}

function paint({ scheme, colors }: BridgeTheme): void {
  const { style } = document.documentElement
  style.colorScheme = scheme
  for (const [name, color] of Object.entries(colors)) style.setProperty(`--zephyn-${name}`, color)
}

const asText = (value: unknown) => (value === undefined || typeof value === 'string' ? value : JSON.stringify(value))

interface SettingsReply {
  status: number
  mime: string
  base64: string
}
function readReply(value: unknown): unknown {
  const { status, mime, base64 } = value as SettingsReply
  // `atob` gives one character per byte, so the codes are turned back into bytes and then decoded
  // as UTF-8; "é" comes as the two bytes 195 and 169.
  const text = new TextDecoder().decode(Uint8Array.from(atob(base64), (letter) => letter.charCodeAt(0)))
  // Throwing makes the page's `request` reject. An empty answer has to leave before `JSON.parse`,
  // which fails on empty text.
  if (status >= 400) throw new Error(text || `Refused (${status})`)
  if (text === '') return null
  return mime.includes('json') ? JSON.parse(text) : text
}

host.onmessage = (text) => {
  const message = JSON.parse(text)
  switch (isSettings ? message.kind : message.type) {
    case 'reply':
    case 'draft:reply':
      return settle(
        message.id,
        isSettings ? message.ok : message.error !== true,
        isSettings ? message.value : (message.result ?? message.value),
      )
    case 'events':
      return deliver(message.events)
    case 'back':
      return onBack?.()
    case 'theme':
      return paint(message.theme)
  }
}

const draft = (id: number, type: string, rest: object) => ({ type: `draft:${type}`, id: String(id), ...rest })
const zephyn = {
  /** Asks the plugin's own program; of a settings page, what the computer keeps for the plugin. */
  request: async (path: string, { method = 'GET', body }: { method?: string; body?: unknown } = {}) =>
    isSettings
      ? readReply(
          await ask((id) => ({
            id,
            command: { kind: 'fetch', path, method, ...(body !== undefined && { body: asText(body) }) },
          })),
        )
      : ask((id) => ({ type: 'fetch', id: String(id), path, method, body })),
  post: (channel: string, data: unknown) =>
    isSettings
      ? void ask((id) => ({ id, command: { kind: 'post', channel, data } }))
      : send({ type: 'post', channel, data }),
  subscribe: (channels: string[]) => ask((id) => ({ id, command: { kind: 'subscribe', channels } })),
  onEvent(handler: (event: PluginEvent) => unknown) {
    onEvent = handler
    // Hands over at once what arrived before there was a handler. A later handler takes the place
    // of the earlier one.
    deliver([])
  },
  /** From now on events arrive. */
  ready: () => !isSettings && send({ type: 'ready' }),
  /** The user has what is new up to this time before them. */
  seen: (seenAt: number) => !isSettings && send({ type: 'content-rendered', seenAt }),
  navigation: (state: { canGoBack: boolean; title?: string }) => !isSettings && send({ type: 'navigation', ...state }),
  onBack(handler: () => void) {
    onBack = handler
  },
  open: (url: string) => send({ type: 'link', url }),
  /** What is being written: the phone keeps it until it is wanted again. */
  draft: {
    get: (key: string) => ask((id) => draft(id, 'get', { key })),
    set: (key: string, value: unknown) => ask((id) => draft(id, 'set', { key, value })),
  },
}
Object.defineProperty(window, 'zephyn', { value: zephyn, configurable: true })
paint(START.theme)

const base = document.createElement('style')
base.textContent =
  'body{margin:0;background:var(--zephyn-background);color:var(--zephyn-text);font:15px/1.5 Inter,system-ui,sans-serif}'
// Goes in front of the head's other content, so that equally specific rules of the page that
// follow it win.
document.head.prepend(base)

/** What the computer shows beside its files is opened by the app. */
document.addEventListener(
  'click',
  (event) => {
    const address = (event.target as Element | null)?.closest?.('a[href]')?.getAttribute('href')
    if (isSettings || !address?.startsWith(`zephyn-wisp://${pluginId}/preview/`)) return
    event.preventDefault()
    send({ type: 'link', url: address })
  },
  true,
)
// A script that fails to load fires an error that does not bubble, so the listener has to capture.
window.addEventListener(
  'error',
  (event) => {
    if (!isSettings && event.target instanceof HTMLScriptElement) send({ type: 'resource-error' })
  },
  true,
)

if (isSettings) {
  // The first word of each load: whatever an earlier one has asked for is nobody's any more.
  send({ begins: true })
  const tell = () => send({ height: document.documentElement.scrollHeight })
  // Waits for the document because `document.body` must exist before it can be observed.
  const follow = () => {
    new ResizeObserver(tell).observe(document.body)
    tell()
  }
  if (document.readyState === 'loading') document.addEventListener('DOMContentLoaded', follow)
  else follow()
}
