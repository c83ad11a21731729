/*
 * Gives the app its HTTP and WebSocket modules on top of Node's `fetch` and the `ws` library, with
 * every address passed through `reach` first. A `NativeRequest` puts what it receives into the
 * `NativeResponse` it was made with, which then hands the body over whole or as events. Sockets
 * are kept under the app's own ids and report through `emit`. `end` cuts off both kinds of
 * traffic.
 */
import WebSocket from 'ws'
import type { DeviceEvents, PhoneContext } from './context'
import { fetchTrusted } from './trusted-https'

/**
 * Hides the global type of the same name, which `request` therefore names through `globalThis`.
 */
interface RequestInit {
  method: string
  headers: [string, string][]
  redirect: 'follow' | 'error' | 'manual'
}

/** The system's HTTP and WebSocket clients. What the app takes for its own machine is the sandbox, as over a USB cable. */
export function createNetwork(
  { SharedObject, toAppBytes, AppError, reach, certificate }: PhoneContext,
  emit: DeviceEvents,
) {
  /** Ends with the app, which no longer hears how it went. */
  const appEnd = new AbortController()
  const request = async (url: string, init: globalThis.RequestInit) => {
    // Looked up on `result` at each call, so a handler assigned later is the one that hears. It
    // gets the address as the app wrote it, before `reach`.
    result.onRequest(url, new Headers(init.headers))
    // Whichever comes first stops the request: the end of the app or the caller's own signal.
    const signal = AbortSignal.any([appEnd.signal, ...(init.signal ? [init.signal] : [])])
    try {
      const address = reach(url)
      return await (certificate && address.startsWith('https:')
        ? fetchTrusted(address, { ...init, signal }, certificate)
        : fetch(address, { ...init, signal }))
    } catch (error) {
      throw new AppError(String(error))
    }
  }

  // Until `start` has put the real answer in, the getters read an empty response with status 200.
  class NativeResponse extends SharedObject {
    answer = new Response()
    get _rawHeaders() {
      return [...this.answer.headers]
    }
    get status() {
      return this.answer.status
    }
    get statusText() {
      return this.answer.statusText
    }
    get url() {
      return this.answer.url
    }
    get redirected() {
      return this.answer.redirected
    }
    get bodyUsed() {
      return this.answer.bodyUsed
    }
    text = () => this.answer.text()
    arrayBuffer = async () => toAppBytes(new Uint8Array(await this.answer.arrayBuffer())).buffer
    async startStreaming() {
      // Not awaited: the app gets its null at once and the body follows as events.
      void this.stream()
      return null
    }
    cancelStreaming = () => undefined
    private async stream() {
      try {
        // An answer without a body, such as a 204, goes straight to `didComplete`.
        for await (const part of this.answer.body ?? []) this.emit('didReceiveResponseData', toAppBytes(part))
        this.emit('didComplete')
      } catch (error) {
        // Nobody awaits `stream`, so a failure or an abort midway has to reach the app as an
        // event.
        this.emit('didFailWithError', String(error))
      }
    }
  }

  class NativeRequest extends SharedObject {
    private readonly stopping = new AbortController()
    private readonly response: NativeResponse
    constructor(response: NativeResponse) {
      super()
      this.response = response
    }
    async start(url: string, init: RequestInit, body: Uint8Array<ArrayBuffer> | null) {
      this.response.answer = await request(url, { ...init, body, signal: this.stopping.signal })
    }
    /**
     * Also breaks off a body that is still streaming. A signal stays aborted, so a `start` after
     * this fails.
     */
    cancel = () => this.stopping.abort()
  }

  const sockets = new Map<number, WebSocket>()
  const webSockets = {
    connect(url: string, protocols: string[] | null, { headers }: { headers?: Record<string, string> }, id: number) {
      const socket = new WebSocket(reach(url), protocols ?? [], { headers })
      sockets.set(id, socket)
      socket.on('open', () => emit('websocketOpen', { id, protocol: socket.protocol }))
      // Binary data crosses as base64, so the bytes 1, 2, 3 arrive as "AQID".
      socket.on('message', (data, isBinary) =>
        emit('websocketMessage', {
          id,
          type: isBinary ? 'binary' : 'text',
          data: (data as Buffer).toString(isBinary ? 'base64' : 'utf8'),
        }),
      )
      socket.on('close', (code, reason) => emit('websocketClosed', { id, code, reason: String(reason) }))
      // Without a listener Node would throw the error. `ws` closes the socket afterwards, so
      // `websocketClosed` follows.
      socket.on('error', ({ message }) => emit('websocketFailed', { id, message }))
    },
    send: (text: string, id: number) => sockets.get(id)?.send(text),
    sendBinary: (base64: string, id: number) => sockets.get(id)?.send(Buffer.from(base64, 'base64')),
    ping: (id: number) => sockets.get(id)?.ping(),
    close(code: number, reason: string, id: number) {
      const socket = sockets.get(id)
      // The system knows a connection only once it stands.
      if (socket?.readyState === WebSocket.OPEN) socket.close(code, reason)
    },
  }
  const result = {
    /** Told of each request. */
    onRequest: (_url: string, _headers: Headers): void => undefined,
    fetch: { NativeRequest, NativeResponse },
    webSockets,
    upload: request,
    // Requests made after this fail too, as they share the aborted signal. `terminate` drops a
    // connection without waiting for the closing handshake.
    end: () => {
      appEnd.abort()
      for (const socket of sockets.values()) socket.terminate()
    },
  }
  return result
}
