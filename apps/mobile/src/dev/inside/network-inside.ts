import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { RELAY_SOCKET_PATH } from 'tamber-shared/protocol'
import { ApiError } from '@/auth/api-fetch'
import { parseJson } from '@/lib/read-record'

export interface ServicesInside {
  /** Resolves to the answer; an `ApiError` is a refusal. */
  answer(path: string, request: { method: string; body: unknown }): Promise<unknown>
  connect(receive: (envelope: DeviceLinkEnvelope) => void): { send(envelope: DeviceLinkEnvelope): void; close(): void }
}

/** Scripts and pictures of the app itself, and what it holds already. */
const isOwn = (url: URL) =>
  url.protocol === 'blob:' ||
  url.protocol === 'data:' ||
  (url.origin === globalThis.location?.origin &&
    /^\/(_expo|assets)\/|\.(js|css|wasm|ttf|woff2?|png|svg|json)$/.test(url.pathname))

/** From now on nothing that the app asks for leaves it: services and sockets are answered from within. */
export function stayInside(services: ServicesInside): void {
  const realFetch = globalThis.fetch
  globalThis.fetch = async (input, init) => {
    const given = typeof input === 'string' ? input : input instanceof URL ? input.href : input.url
    const url = new URL(given, globalThis.location?.href)
    if (isOwn(url)) return realFetch(input, init)
    const json = (answer: unknown, status: number) =>
      new Response(JSON.stringify(answer), { status, headers: { 'content-type': 'application/json' } })
    try {
      const body = typeof init?.body === 'string' ? parseJson(init.body) : undefined
      return json(await services.answer(url.pathname + url.search, { method: init?.method ?? 'GET', body }), 200)
    } catch (error) {
      if (!(error instanceof ApiError)) throw error
      return json({ error: { code: error.code, message: error.message } }, error.status)
    }
  }
  globalThis.WebSocket = socketInside(services) as unknown as typeof WebSocket
}

type SocketEvent = { type: string; data?: string; code?: number; reason?: string }
type SocketListener = (event: SocketEvent) => void

/** The relay's socket leads to the computers inside; any other ends at once, as where a service is away. */
function socketInside(services: ServicesInside) {
  return class {
    readyState = 0
    readonly bufferedAmount = 0
    binaryType = 'blob'
    onopen: SocketListener | null = null
    onmessage: SocketListener | null = null
    onclose: SocketListener | null = null
    onerror: SocketListener | null = null
    private readonly listeners: [type: string, listener: SocketListener][] = []
    private wire: ReturnType<ServicesInside['connect']> | null = null

    constructor(url: string) {
      setTimeout(() => {
        if (this.readyState !== 0) return
        if (!new URL(url).pathname.startsWith(RELAY_SOCKET_PATH)) return this.end(1006)
        this.wire = services.connect((envelope) => this.tell({ type: 'message', data: JSON.stringify(envelope) }))
        this.readyState = 1
        this.tell({ type: 'open' })
      })
    }
    addEventListener(type: string, listener: SocketListener): void {
      this.listeners.push([type, listener])
    }
    send(text: string): void {
      const envelope = parseJson(text) as DeviceLinkEnvelope
      // What has no version is the browser's way to say who asks.
      if (envelope.v !== undefined) this.wire?.send(envelope)
    }
    close(code = 1000): void {
      this.end(code)
    }

    private end(code: number): void {
      if (this.readyState === 3) return
      this.readyState = 3
      this.wire?.close()
      this.tell({ type: 'close', code, reason: '' })
    }
    private tell(event: SocketEvent): void {
      this[`on${event.type}` as 'onopen']?.(event)
      for (const [type, listener] of this.listeners) if (type === event.type) listener(event)
    }
  }
}
