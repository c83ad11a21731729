import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import type { ManualClock } from '@/lib/manual-clock'
import type { DeviceLinkClientOptions, DeviceLinkSocket } from '../client-types'

type Handler = (...args: never[]) => void

/** The phone's end of a socket whose other end the test holds. */
export class FakeSocket implements DeviceLinkSocket {
  readonly sent: DeviceLinkEnvelope[] = []
  bufferedAmount = 0
  isClosed = false
  closedWith: { code?: number; reason?: string } | null = null
  private readonly handlers = new Map<string, Handler>()
  private readonly onSend: (envelope: DeviceLinkEnvelope) => void

  constructor(onSend: (envelope: DeviceLinkEnvelope) => void) {
    this.onSend = onSend
  }

  on(event: string, handler: Handler): void {
    this.handlers.set(event, handler)
  }
  send(text: string): void {
    if (this.isClosed) throw new Error('socket is closed')
    const envelope = JSON.parse(text) as DeviceLinkEnvelope
    this.sent.push(envelope)
    this.onSend(envelope)
  }
  close(code?: number, reason?: string): void {
    this.isClosed = true
    this.closedWith = { code, reason }
  }
  terminate(): void {
    this.close()
  }

  /** What the relay's side does. */
  emit(event: 'open' | 'message' | 'close' | 'error', ...args: unknown[]): void {
    this.handlers.get(event)?.(...(args as never[]))
  }
  drop(code: number, reason = ''): void {
    if (this.isClosed) return
    this.isClosed = true
    this.emit('close', code, reason)
  }
}

export const PHONE_ID = '11111111-0000-4000-8000-000000000001'
export const HOST_ID = '22222222-0000-4000-8000-000000000002'

/** A relay with one phone. What the phone sends to other devices goes to `onRouted`; `deliver` brings their frames. */
export class FakeRelay {
  readonly sockets: FakeSocket[] = []
  /** The headers of each opening request. */
  readonly openings: { at: number; authorization: string }[] = []
  acceptsHello = true
  answersPings = true
  capabilities: string[] = []
  onRouted: (envelope: DeviceLinkEnvelope) => void = () => {}
  private readonly clock: ManualClock

  constructor(clock: ManualClock) {
    this.clock = clock
  }

  get socket(): FakeSocket {
    return this.sockets.at(-1) as FakeSocket
  }
  get isConnected(): boolean {
    return this.sockets.length > 0 && !this.socket.isClosed
  }

  options(more: Partial<DeviceLinkClientOptions> = {}): DeviceLinkClientOptions {
    return {
      getWsUrl: () => 'ws://relay.test',
      getToken: async () => 'token',
      clock: this.clock,
      random: () => 0.5,
      createWebSocket: async (_url, { authorization }) => {
        this.openings.push({ at: this.clock.monotonic(), authorization })
        const socket = new FakeSocket((envelope) => this.receive(socket, envelope))
        this.sockets.push(socket)
        this.clock.setTimeout(() => {
          if (!socket.isClosed) socket.emit('open')
        }, 1)
        return socket
      },
      ...more,
    }
  }

  /** A frame from another device, or the relay's own. */
  deliver(envelope: Partial<DeviceLinkEnvelope>): void {
    if (this.isConnected) this.socket.emit('message', JSON.stringify({ v: 1, ...envelope }))
  }

  private receive(socket: FakeSocket, envelope: DeviceLinkEnvelope): void {
    if (socket !== this.socket) return
    if (envelope.kind === 'hello') {
      const payload = { serverProtocolVersion: 1, deviceId: PHONE_ID, userId: 'user', capabilities: this.capabilities }
      if (this.acceptsHello) this.clock.setTimeout(() => this.deliver({ kind: 'hello-ack', payload }), 1)
    } else if (envelope.kind === 'ping') {
      if (this.answersPings) this.clock.setTimeout(() => this.deliver({ kind: 'pong' }), 1)
    } else if (envelope.dst !== undefined) this.onRouted(envelope)
  }
}
