/*
 * Gives tests a running sandbox, calls to its HTTP routes and a phone's socket to its relay.
 * Unless a test brings its own host, the sandbox runs the echo host, which answers an `invoke`
 * with an `invoke-result`. `openPhone` keeps what arrives until the test asks for it by kind, so a
 * test needn't be waiting at the moment an envelope comes.
 */
import { randomUUID } from 'node:crypto'
import type { Host, HostConnection, HostOptions } from 'computer/types'
import type { DeviceLinkEnvelope, EnvelopeKind } from 'tamber-shared/envelope'
import { PROTOCOL_VERSION, RELAY_SOCKET_PATH } from 'tamber-shared/protocol'
import { WebSocket } from 'ws'
import { createSandboxControl, type SandboxControl } from '../control-client.ts'
import { startSandbox } from '../sandbox.ts'

/** A computer that only answers: `invoke` gives its arguments back. */
export function createEchoHost({ relay, clock, name }: HostOptions): Host {
  let connection: HostConnection | null = null
  // Tells a lost connection from a wanted stop: the close handler schedules `connect` in both
  // cases, and `connect` returns at once when this is false.
  let running = false
  const connect = () => {
    if (!running) return
    const opened = relay.connect()
    connection = opened
    opened.onClose(() => void clock.setTimeout(connect, 20))
    opened.onEnvelope(({ kind, id, src, payload, sharedTask }) => {
      if (kind !== 'invoke') return
      const result = (payload as { args: unknown[] }).args
      // The answer to a shared task goes back the other way: the request's source becomes the
      // target. Without a source, `scope` is undefined and adds nothing to the envelope.
      const scope = sharedTask?.source && {
        sharedTask: { ...sharedTask, target: sharedTask.source, source: undefined },
      }
      // Keeps the request's `id`, so that the sender can match the answer to it.
      opened.send({ v: PROTOCOL_VERSION, kind: 'invoke-result', id, dst: src, payload: { ok: true, result }, ...scope })
    })
    const hello = { deviceName: name, platform: 'linux', appVersion: '1.0.0', remoteControlEnabled: true }
    // Sent anew on each connection, after the listeners are in place.
    opened.send({ v: PROTOCOL_VERSION, kind: 'hello', payload: { ...hello, busy: false, capabilities: [] } })
  }
  return {
    start() {
      running = true
      connect()
    },
    async stop() {
      // Must come before the close, which would otherwise lead to a reconnect.
      running = false
      connection?.close()
    },
  }
}

export interface Answer {
  status: number
  // biome-ignore lint/suspicious/noExplicitAny: tests read answers of every shape.
  body: any
  headers: Headers
}

export interface TestSandbox {
  origin: string
  control: SandboxControl
  close(): Promise<void>
  call(method: string, path: string, options?: { token?: string; body?: object }): Promise<Answer>
  signIn(email: string, deviceId?: string): Promise<{ accessToken: string; refreshToken: string; deviceId: string }>
}

export async function startTestSandbox(
  options: { stateFile?: string; workFolder?: string; createHost?: (options: HostOptions) => Host } = {},
): Promise<TestSandbox> {
  // Port 0 lets sandboxes run side by side. `signIn` relies on this password, and `options` come
  // last so that they can replace the host.
  const sandbox = await startSandbox({ port: 0, password: 'test', createHost: createEchoHost, ...options })
  const call: TestSandbox['call'] = async (method, path, { token, body } = {}) => {
    // Redirects aren't followed, so a test sees the status and `location` themselves.
    const response = await fetch(sandbox.origin + path, {
      method,
      redirect: 'manual',
      headers: { 'content-type': 'application/json', ...(token && { authorization: `Bearer ${token}` }) },
      ...(body && { body: JSON.stringify(body) }),
    })
    const text = await response.text()
    const isJson = response.headers.get('content-type')?.startsWith('application/json')
    return { status: response.status, body: isJson ? JSON.parse(text) : text, headers: response.headers }
  }
  return {
    origin: sandbox.origin,
    control: createSandboxControl(sandbox.origin),
    close: sandbox.close,
    call,
    async signIn(username, deviceId = randomUUID()) {
      const { body } = await call('POST', '/api/auth/password/login', {
        body: { username, password: 'test', deviceId },
      })
      return { accessToken: body.accessToken, refreshToken: body.refreshToken, deviceId }
    },
  }
}

/** A phone's socket: collects what arrives, and waits for what a test expects next. */
export interface TestPhone {
  send(kind: EnvelopeKind, envelope?: Partial<DeviceLinkEnvelope>): void
  /**
   * Takes out the oldest envelope of this kind and leaves other kinds for later calls. It waits
   * without a time limit.
   */
  next(kind: EnvelopeKind): Promise<DeviceLinkEnvelope>
  closed: Promise<{ code: number; reason: string }>
  close(): void
}

export async function openPhone(
  origin: string,
  authorization: string,
  way: 'header' | 'frame' = 'header',
): Promise<TestPhone> {
  const url = origin.replace('http', 'ws') + RELAY_SOCKET_PATH
  const socket = new WebSocket(url, way === 'header' ? { headers: { authorization } } : {})
  const arrived: DeviceLinkEnvelope[] = []
  const waiting: (() => void)[] = []
  // Listens before the socket is open, so that no early envelope is lost.
  socket.on('message', (data) => {
    arrived.push(JSON.parse(data.toString()))
    // `splice(0)` empties the list before anyone wakes. Each waiter then looks again and, if its
    // kind isn't there, queues up anew.
    for (const wake of waiting.splice(0)) wake()
  })
  const closed = new Promise<{ code: number; reason: string }>((resolve) =>
    socket.on('close', (code, reason) => resolve({ code, reason: reason.toString() })),
  )
  // With `header`, a refused sign-in rejects here. With `frame`, the socket opens first and the
  // refusal shows in `closed`.
  await new Promise((resolve, reject) => {
    socket.on('open', resolve)
    socket.on('error', reject)
  })
  const phone: TestPhone = {
    closed,
    close: () => socket.close(),
    send: (kind, envelope) => socket.send(JSON.stringify({ v: PROTOCOL_VERSION, kind, ...envelope })),
    async next(kind) {
      for (;;) {
        const at = arrived.findIndex((envelope) => envelope.kind === kind)
        if (at >= 0) return arrived.splice(at, 1)[0] as DeviceLinkEnvelope
        await new Promise<void>((resolve) => void waiting.push(resolve))
      }
    },
  }
  // Has to go out before the hello, because the server reads the sign-in from the first frame
  // only.
  if (way === 'frame') socket.send(JSON.stringify({ type: 'auth', authorization }))
  const hello = { deviceName: 'Phone', platform: 'android', appVersion: '1.0.0', remoteControlEnabled: false }
  phone.send('hello', { payload: { ...hello, busy: false, capabilities: [] } })
  return phone
}
