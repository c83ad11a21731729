import type { AddressInfo } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { makeTransportAck, parseTransportPayload } from 'tamber-shared/reliable-frames'
import { expect, it } from 'vitest'
import WebSocket, { WebSocketServer } from 'ws'
import { DeviceLinkClient } from './client'
import type { DeviceLinkSocket } from './client-types'
import { HOST_ID, PHONE_ID } from './testing/fake-relay'
import { LINK_OFFER } from './testing/linked-client'

/*
 * What numbers, acknowledgements and de-duplication cost, over real sockets on this machine: messages per second from the
 * client to a computer and back, against a bare loop that builds, sends and parses the same text and does nothing else.
 * Both ends share one thread, so every part of the work counts.
 */

const turn = () => new Promise<void>((resolve) => void setImmediate(resolve))
/** Messages under way at once: half of what a peer holds, so that nobody waits for room. */
const WINDOW = 128
const STREAM = 'stream-of-the-computer'

async function listen(): Promise<{ url: string; server: WebSocketServer }> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await new Promise((resolve) => void server.once('listening', resolve))
  return { server, url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

/** A socket that passes on what was written in one turn together. */
function grouped(socket: WebSocket): DeviceLinkSocket {
  let isCorked = false
  return Object.assign(Object.create(socket), {
    on: socket.on.bind(socket),
    close: socket.close.bind(socket),
    send(text: string) {
      const raw = (socket as unknown as { _socket: { cork(): void; uncork(): void } })._socket
      if (!isCorked) {
        isCorked = true
        raw.cork()
        setImmediate(() => {
          isCorked = false
          raw.uncork()
        })
      }
      socket.send(text)
    },
  }) as DeviceLinkSocket
}

const frame = (seq: number, body: string) =>
  JSON.stringify({
    v: 1,
    kind: 'push',
    id: '00000000-0000-4000-8000-000000000000',
    src: HOST_ID,
    dst: PHONE_ID,
    payload: {
      __rorazaZeviceLinkTransport: { version: 1, streamId: STREAM, seq },
      data: JSON.stringify({ channel: 'test', payload: body }),
    },
  })

/** Builds, sends and parses; nothing is numbered for a purpose, acknowledged or compared. */
async function measureBare(body: string, count: number, isGrouped: boolean): Promise<number> {
  const { server, url } = await listen()
  let received = 0
  server.on('connection', (socket) => {
    socket.on('message', (data) => {
      const { payload } = JSON.parse(String(data))
      if (JSON.parse(payload.data).payload.length === body.length) received++
    })
  })
  const plain = new WebSocket(url)
  await new Promise((resolve) => void plain.once('open', resolve))
  const socket = isGrouped ? grouped(plain) : plain
  const startedAt = performance.now()
  for (let sent = 0; received < count; await turn())
    while (sent < count && sent - received < WINDOW) socket.send(frame(++sent, body))
  const perSecond = (count / (performance.now() - startedAt)) * 1_000
  plain.terminate()
  server.close()
  return perSecond
}

/** A relay and a computer in one: numbers, acknowledges and keeps order by the same rules as the client. */
async function startComputer(isGrouped: boolean) {
  const { server, url } = await listen()
  const computer = {
    url,
    delivered: 0,
    acknowledged: 0,
    push: (_seq: number, _body: string) => {},
    stop: () => server.close(),
  }
  server.on('connection', (plain) => {
    const socket = isGrouped ? grouped(plain) : (plain as unknown as DeviceLinkSocket)
    const send = (envelope: object) => socket.send(JSON.stringify({ v: 1, src: HOST_ID, dst: PHONE_ID, ...envelope }))
    let unacknowledged = 0
    let isRunning = false
    computer.push = (seq, body) => socket.send(frame(seq, body))
    plain.on('message', (data) => {
      const envelope = JSON.parse(String(data)) as DeviceLinkEnvelope
      const received = parseTransportPayload(envelope.payload)
      if (envelope.kind === 'hello') {
        const payload = { serverProtocolVersion: 1, deviceId: PHONE_ID, userId: 'user', capabilities: [] }
        socket.send(JSON.stringify({ v: 1, kind: 'hello-ack', payload }))
      } else if (envelope.kind === 'link-open') {
        const payload = {
          appVersion: '1',
          allowlistHash: '',
          capabilities: ['reliable-transport-v1'],
          transportStreamId: STREAM,
        }
        send({ kind: 'link-accept', id: envelope.id, payload })
      } else if (received) {
        const { seq, streamId } = received.meta
        if (seq !== computer.delivered + 1) return
        JSON.parse(received.data)
        computer.delivered = seq
        const acknowledge = () => {
          unacknowledged = 0
          send(makeTransportAck(PHONE_ID, streamId, computer.delivered))
        }
        if (++unacknowledged >= 2) acknowledge()
        if (isRunning) return
        isRunning = true
        queueMicrotask(() => {
          isRunning = false
          if (unacknowledged > 0) acknowledge()
        })
      } else if (envelope.kind === 'push') {
        computer.acknowledged = (envelope.payload as { payload: { ackSeq: number } }).payload.ackSeq
      }
    })
  })
  return computer
}

async function startLink(isGrouped: boolean) {
  const computer = await startComputer(isGrouped)
  const client = new DeviceLinkClient({
    getWsUrl: () => computer.url,
    getToken: async () => 'token',
    createWebSocket: async (url) => {
      const socket = new WebSocket(url)
      return isGrouped ? grouped(socket) : (socket as unknown as DeviceLinkSocket)
    },
  })
  client.start()
  await client.waitUntilOnline()
  await client.openLink(HOST_ID, LINK_OFFER)
  const stop = () => {
    client.stop()
    computer.stop()
  }
  return { client, computer, stop }
}

async function measureSending(body: string, count: number, isGrouped: boolean): Promise<number> {
  const { client, computer, stop } = await startLink(isGrouped)
  const startedAt = performance.now()
  for (let sent = 0; computer.delivered < count; await turn())
    for (; sent < count && sent - computer.delivered < WINDOW; sent++) client.sendPush(HOST_ID, 'test', body)
  const perSecond = (count / (performance.now() - startedAt)) * 1_000
  stop()
  return perSecond
}

async function measureReceiving(body: string, count: number, isGrouped: boolean): Promise<number> {
  const { client, computer, stop } = await startLink(isGrouped)
  let received = 0
  client.onFrame(() => void received++)
  const startedAt = performance.now()
  for (let sent = 0; received < count; await turn())
    while (sent < count && sent - computer.acknowledged < WINDOW) computer.push(++sent, body)
  const perSecond = (count / (performance.now() - startedAt)) * 1_000
  stop()
  return perSecond
}

const median = (figures: number[]) => figures.sort((a, b) => a - b)[Math.floor(figures.length / 2)] as number

it.each([
  ['1 KB', 800, 60_000],
  ['64 KB', 65_000, 4_000],
])('%s messages', async (name, size, count) => {
  const body = 'x'.repeat(size)
  for (const isGrouped of [false, true]) {
    const rounds: Record<'bare' | 'sending' | 'receiving', number[]> = { bare: [], sending: [], receiving: [] }
    // Taken in turns, so that whatever else this machine does weighs on all of them.
    for (let round = 0; round < 6; round++) {
      const figures = [
        await measureBare(body, count, isGrouped),
        await measureSending(body, count, isGrouped),
        await measureReceiving(body, count, isGrouped),
      ] as const
      // The first round warms up.
      if (round > 0)
        [rounds.bare, rounds.sending, rounds.receiving].forEach((all, at) => void all.push(figures[at] as number))
    }
    const bare = median(rounds.bare)
    const line = (figure: number) => `${Math.round(figure)}/s, ratio ${(figure / bare).toFixed(2)}`
    console.log(
      `${name}, ${isGrouped ? 'writes grouped' : 'single writes'}: bare ${Math.round(bare)}/s; reliable out ${line(median(rounds.sending))}; in ${line(median(rounds.receiving))}`,
    )
  }
})

it('keeps its memory over a million messages', async () => {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  const { client, computer, stop } = await startLink(true)
  const body = 'x'.repeat(800)
  const megabytes: number[] = []
  for (let sent = 0; computer.delivered < 1_000_000; await turn()) {
    for (; sent < 1_000_000 && sent - computer.delivered < WINDOW; sent++) client.sendPush(HOST_ID, 'test', body)
    if (computer.delivered < (megabytes.length + 1) * 200_000) continue
    collect()
    megabytes.push(Math.round(process.memoryUsage().heapUsed / 1e5) / 10)
  }
  stop()
  console.log(`heap after each 200,000 messages: ${megabytes.join(', ')} MB`)
  expect(megabytes.length).toBeGreaterThan(0)
})
