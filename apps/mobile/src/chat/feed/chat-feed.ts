/*
 * Keeps a WebSocket to the chat service going and passes on the changes of the subscribed logs.
 * `connect` fetches a token and `open` wires up the socket; once the service says `ready`, each
 * log is subscribed from its cursor. Changes are handled before they are acknowledged. A failing
 * handler closes the socket, and the close event schedules the next attempt. Handlers first check
 * that their socket is still the current one.
 */
import type { ChatChange } from 'tamber-shared/chat-records'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import type { PlatformSocket } from '@/platform/network/sockets-types'
import { chatCursor, chatHttpsUrl, chatId } from '../client/chat-checks'

export interface ChatScopeCursor {
  scope: string
  cursor: string
}
export interface ChatFeedOptions {
  baseUrl: string
  token(): Promise<string>
  /** False once the account or the screen has changed: nothing more is sent, told or tried. */
  current(): boolean
  socket(
    url: string,
  ): Pick<PlatformSocket, 'onopen' | 'onmessage' | 'onclose' | 'onerror' | 'send' | 'close' | 'readyState'>
  /** Where to go on in which logs, after each connection. */
  ready(actorId: string): Promise<ChatScopeCursor | readonly ChatScopeCursor[]>
  /** The service learns that the changes were handled once this has succeeded; else it tells them again. */
  changed(changes: readonly ChatChange[], scope: string): Promise<void>
  /** The service was told that everything up to there is handled. */
  handled?(scope: string, cursor: string): void
  /** The log no longer reaches back to where the phone stands. */
  reset?(): Promise<void>
  available?(): void
  unavailable(): void
  clock?: Clock
}

/**
 * A connection that has not reported `ready` by then is closed, which leads to a retry.
 */
const CONNECT_MS = 15_000
const FIRST_RETRY_MS = 1_000
const LAST_RETRY_MS = 15_000
const OPEN = 1

function socketUrl(baseUrl: string): string {
  const url = new URL(chatHttpsUrl(baseUrl))
  // Drops a trailing slash first: `/chat/` becomes `/chat/v1/ws`, and a bare `/` becomes `/v1/ws`.
  url.pathname = `${url.pathname.replace(/\/$/, '')}/v1/ws`
  url.protocol = url.protocol === 'http:' ? 'ws:' : 'wss:'
  return url.href
}

/** Follows what happens at the chat service, as long as somebody looks. Returns the end of it. */
export function subscribeChatServer(options: ChatFeedOptions): () => void {
  const { token, current, ready, changed, reset, available, unavailable, clock = systemClock } = options
  let isStopped = false
  let socket: ReturnType<ChatFeedOptions['socket']> | null = null
  let delay = FIRST_RETRY_MS
  let connectTimer: Timer | null = null
  let retryTimer: Timer | null = null
  const isAlive = () => !isStopped && current()

  function retry(): void {
    unavailable()
    clock.clearTimeout(retryTimer)
    retryTimer = clock.setTimeout(() => void connect(), delay)
    // Waits grow as 1, 2, 4, 8 and then 15 seconds, as 16 would pass the limit.
    delay = Math.min(delay * 2, LAST_RETRY_MS)
  }

  async function connect(): Promise<void> {
    try {
      const accessToken = await token()
      // The feed may have ended while the token was fetched; no socket may be opened then.
      if (!isAlive()) return
      if (!accessToken) throw new CodedError('UNAUTHENTICATED')
      open(accessToken)
    } catch {
      if (isAlive()) retry()
    }
  }

  function open(accessToken: string): void {
    const opened = options.socket(socketUrl(options.baseUrl))
    socket = opened
    const isCurrent = () => isAlive() && socket === opened
    const scopes = new Set<string>()
    // Handlers wait for `changed`, so messages queue here; otherwise a later batch could be
    // acknowledged while an earlier one is still being handled.
    const inOrder = createSerialQueue()
    const send = (message: object) => {
      if (isCurrent() && opened.readyState === OPEN) opened.send(JSON.stringify(message))
    }
    const subscribe = (scope: string, cursor: unknown) => send({ type: 'subscribe', scope, after: chatCursor(cursor) })

    async function handle(message: Record<string, unknown> | null): Promise<void> {
      const { type, scope, changes, cursor } = message ?? {}
      if (type === 'error') return opened.close()
      if (type === 'ready') {
        clock.clearTimeout(connectTimer)
        const starts = await ready(chatId(message?.actorId))
        if (!isCurrent() || opened.readyState !== OPEN) return
        // Reset only here and not when the socket opens, so a service that accepts connections but
        // drops them early is still asked at growing intervals.
        delay = FIRST_RETRY_MS
        for (const start of [starts].flat()) {
          scopes.add(start.scope)
          subscribe(start.scope, start.cursor)
        }
        available?.()
        return
      }
      if (typeof scope !== 'string' || !scopes.has(scope)) return
      const news = (Array.isArray(changes) ? changes : []) as ChatChange[]
      if (type === 'changes') {
        // A batch of nothing but `work.available` is acknowledged without `changed`. The length is
        // checked because `every` is true for an empty list.
        const isHint = news.length > 0 && news.every((change) => change?.type === 'work.available')
        if (!isHint) await changed(news, scope)
        send({ type: 'ack', scope, cursor: chatCursor(cursor) })
        options.handled?.(scope, chatCursor(cursor))
      } else if (type === 'scope_error') await recover(scope, news, asRecord(message?.error))
    }

    // With a new head the log is reset and subscribed again from there. Any other error ends the
    // whole feed, for its other logs too.
    async function recover(scope: string, news: readonly ChatChange[], error: Record<string, unknown> | null) {
      const head = asRecord(error?.details)?.head
      if (error?.code !== 'RESET_REQUIRED' || head === undefined) {
        await changed(news, scope).catch(() => undefined)
        if (!isCurrent()) return
        // Set before closing, so that `onclose` does not schedule a retry.
        isStopped = true
        unavailable()
        opened.close()
        return
      }
      await changed(news, scope)
      const cursor = chatCursor(head)
      await reset?.()
      subscribe(scope, cursor)
    }

    connectTimer = clock.setTimeout(() => opened.close(), CONNECT_MS)
    // A socket that opens only after the feed has ended is closed at once.
    opened.onopen = () => (isCurrent() ? send({ type: 'auth', token: accessToken }) : opened.close())
    opened.onmessage = ({ data }) =>
      void inOrder(async () => {
        if (isCurrent()) await handle(asRecord(JSON.parse(String(data))))
      }).catch(() => {
        // Unreadable JSON and rejected handlers end up here. The new connection asks `ready` again
        // where to go on, so unacknowledged changes can be told once more.
        if (isCurrent()) opened.close()
      })
    opened.onerror = () => {
      if (isCurrent()) opened.close()
    }
    opened.onclose = () => {
      if (!isCurrent()) return
      clock.clearTimeout(connectTimer)
      retry()
    }
  }

  void connect()
  return () => {
    isStopped = true
    clock.clearTimeout(connectTimer)
    clock.clearTimeout(retryTimer)
    socket?.close()
  }
}
