import type { Clock } from '@/lib/clock'
import { createDeferred } from '@/lib/deferred'
import type { openSocket } from '@/platform/network/sockets'
import type { SocketCloseEvent } from '@/platform/network/sockets-types'
import { VoiceError } from '../service/voice-errors'
import type { AsrConnection } from '../service/voice-run-context'

const OPEN = 1

interface ServiceSocketOptions {
  connection: AsrConnection
  headers?: Record<string, string>
  open: typeof openSocket
  timeoutMs: number
  clock: Clock
  onOpen(): void
  onMessage(data: unknown): void
  /** It was accepted, and is gone. */
  onLost(): void
}

export interface ServiceSocket {
  /** Completes with `accept`; fails when the service refuses or stays silent until then. */
  ready: Promise<void>
  accept(): void
  refuse(error: Error): void
  isOpen(): boolean
  send(data: string | Uint8Array<ArrayBuffer>): void
  /** Nothing is told of it any more. */
  close(): void
}

/** One connection to a recognition service, opened with a ticket that is good for it alone. */
export function openServiceSocket(options: ServiceSocketOptions): ServiceSocket {
  const { connection, headers, timeoutMs, clock } = options
  const attempt = createDeferred<void>()
  let state: 'connecting' | 'accepted' | 'over' = 'connecting'
  const socket = options.open(connection.websocketUrl, {
    headers: { Authorization: `Bearer ${connection.authorizationToken}`, ...headers },
  })
  socket.binaryType = 'arraybuffer'
  const end = (error: Error) => {
    clock.clearTimeout(timer)
    state = 'over'
    attempt.reject(error)
    socket.close()
  }
  const timer = clock.setTimeout(() => end(new VoiceError('serviceSilent', { isFinal: false })), timeoutMs)
  attempt.promise.catch(() => undefined)
  socket.onopen = () => {
    if (state !== 'over') options.onOpen()
  }
  socket.onmessage = ({ data }) => {
    if (state !== 'over') options.onMessage(data)
  }
  // What closes a socket is told by its close; an error says nothing that people could use.
  socket.onerror = () => {}
  socket.onclose = ({ code, reason }: SocketCloseEvent) => {
    const before = state
    const isRefused = /\b40[13]\b/.test(`${code} ${reason}`)
    end(new VoiceError(isRefused ? 'serviceUnavailable' : 'connectionInterrupted', { isFinal: isRefused }))
    if (before === 'accepted') options.onLost()
  }
  return {
    ready: attempt.promise,
    accept() {
      if (state !== 'connecting') return
      clock.clearTimeout(timer)
      state = 'accepted'
      attempt.resolve()
    },
    refuse(error) {
      if (state === 'connecting') end(error)
    },
    isOpen: () => state !== 'over' && socket.readyState === OPEN,
    send: (data) => socket.send(data),
    close: () => end(new VoiceError('cancelled')),
  }
}
