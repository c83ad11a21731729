import { once } from 'node:events'
import type { IncomingMessage } from 'node:http'
import type { AddressInfo } from 'node:net'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { createRequestId, type DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { makeTransportAck, parseTransportPayload } from 'tamber-shared/reliable-frames'
import { it } from 'vitest'
import WebSocket, { WebSocketServer } from 'ws'
import { openSocket } from '@/platform/network/sockets'
import { WriteGroups } from '@/platform/storage/write-groups'
import { median, reportFigure } from '../../../testing/figures'
import { DeviceLinkClient } from './client'
import type { DeviceLinkSocket } from './client-types'
import { HOST_ID, PHONE_ID } from './testing/fake-relay'
import { LINK_OFFER } from './testing/linked-client'

/*
 * What numbers, acknowledgements and de-duplication cost, over real sockets on this machine: messages per second from the
 * client to a computer and back, against a bare loop that builds, sends and parses the same text and does nothing else.
 * Both ends share one thread, so every part of the work counts.
 *
 * The client runs on the app's own socket, which passes on together what one turn wrote, as the relay does too: that pays
 * for the acknowledgements. The loop writes each message by itself; what it does with grouped writes stands beside it.
 */

const turn = () => new Promise<void>((resolve) => void setImmediate(resolve))
const STREAM = 'stream-of-the-computer'
/** Messages under way at once: half of what a peer holds and less than the client lets wait in its socket. */
const windowOf = (body: string) => Math.min(128, Math.floor(400_000 / body.length))

async function listen(): Promise<{ url: string; server: WebSocketServer }> {
  const server = new WebSocketServer({ host: '127.0.0.1', port: 0 })
  await new Promise((resolve) => void server.once('listening', resolve))
  return { server, url: `ws://127.0.0.1:${(server.address() as AddressInfo).port}` }
}

type Send = (text: string) => void

/** The computer's end passes its writes on as the client's socket does. */
function grouped(socket: WebSocket, { socket: raw }: IncomingMessage): Send {
  const groups = new WriteGroups(raw)
  return (text) => groups.add(() => socket.send(text))
}

const frame = (seq: number, body: string) =>
  JSON.stringify({
    v: 1,
    kind: 'push',
    id: createRequestId(),
    src: HOST_ID,
    dst: PHONE_ID,
    payload: {
      __rorazaZeviceLinkTransport: { version: 1, streamId: STREAM, seq },
      data: JSON.stringify({ channel: 'test', payload: body }),
    },
  })

/** Builds, sends and parses; nothing is numbered for a purpose, acknowledged or compared. */
async function measureBare(direction: 'out' | 'in', body: string, count: number, isGrouped: boolean): Promise<number> {
  const { server, url } = await listen()
  const accepted = once(server, 'connection') as Promise<[WebSocket, IncomingMessage]>
  const client = isGrouped ? (openSocket(url) as unknown as WebSocket) : new WebSocket(url)
  await once(client, 'open')
  const [computer, request] = await accepted
  const sendBack: Send = isGrouped ? grouped(computer, request) : (text) => computer.send(text)
  const send: Send = direction === 'out' ? (text) => client.send(text) : sendBack
  let received = 0
  const receiver = direction === 'out' ? computer : client
  receiver.on('message', (data) => {
    const { payload } = JSON.parse(String(data))
    if (JSON.parse(payload.data).payload.length === body.length) received++
  })
  const startedAt = performance.now()
  for (let sent = 0; received < count; await turn())
    while (sent < count && sent - received < windowOf(body)) send(frame(++sent, body))
  const perSecond = (count / (performance.now() - startedAt)) * 1_000
  client.terminate()
  server.close()
  return perSecond
}

/**
 * A relay and a computer in one: numbers, keeps order, drops what it has, and acknowledges with one word all that one
 * turn brought. The client acknowledges every second message.
 */
async function startComputer() {
  const { server, url } = await listen()
  const computer = {
    url,
    delivered: 0,
    acknowledged: 0,
    push: (_seq: number, _body: string) => {},
    stop: () => server.close(),
  }
  server.on('connection', (socket, request) => {
    const write = grouped(socket, request)
    const send = (envelope: object) => write(JSON.stringify({ v: 1, src: HOST_ID, dst: PHONE_ID, ...envelope }))
    let mustAcknowledge = false
    computer.push = (seq, body) => write(frame(seq, body))
    socket.on('message', (data) => {
      const envelope = JSON.parse(String(data)) as DeviceLinkEnvelope
      const received = parseTransportPayload(envelope.payload)
      if (envelope.kind === 'hello') {
        const payload = { serverProtocolVersion: 1, deviceId: PHONE_ID, userId: 'user', capabilities: [] }
        send({ kind: 'hello-ack', payload })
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
        if (mustAcknowledge) return
        mustAcknowledge = true
        setImmediate(() => {
          mustAcknowledge = false
          send(makeTransportAck(PHONE_ID, streamId, computer.delivered))
        })
      } else if (envelope.kind === 'push') {
        computer.acknowledged = (envelope.payload as { payload: { ackSeq: number } }).payload.ackSeq
      }
    })
  })
  return computer
}

async function startLink() {
  const computer = await startComputer()
  const client = new DeviceLinkClient({
    getWsUrl: () => computer.url,
    getToken: async () => 'token',
    createWebSocket: async (url) => openSocket(url) as unknown as DeviceLinkSocket,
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

async function measureSending(body: string, count: number): Promise<number> {
  const { client, computer, stop } = await startLink()
  const startedAt = performance.now()
  for (let sent = 0; computer.delivered < count; await turn())
    for (; sent < count && sent - computer.delivered < windowOf(body); sent++) client.sendPush(HOST_ID, 'test', body)
  const perSecond = (count / (performance.now() - startedAt)) * 1_000
  stop()
  return perSecond
}

async function measureReceiving(body: string, count: number): Promise<number> {
  const { client, computer, stop } = await startLink()
  let received = 0
  client.onFrame(() => void received++)
  const startedAt = performance.now()
  for (let sent = 0; received < count; await turn())
    while (sent < count && sent - computer.acknowledged < windowOf(body)) computer.push(++sent, body)
  const perSecond = (count / (performance.now() - startedAt)) * 1_000
  stop()
  return perSecond
}

it.each([
  ['1 KB', 800, 60_000],
  ['64 KB', 65_000, 4_000],
])('%s messages', async (name, size, count) => {
  const body = 'x'.repeat(size)
  for (const [direction, measure] of [
    ['out', measureSending],
    ['in', measureReceiving],
  ] as const) {
    const figures: { reliable: number; bare: number; grouped: number }[] = []
    // Taken in turns, so that whatever else this machine does weighs on all of them. The first round warms up.
    for (let round = 0; round < 8; round++)
      figures.push({
        reliable: await measure(body, count),
        bare: await measureBare(direction, body, count, false),
        grouped: await measureBare(direction, body, count, true),
      })
    const middle = (of: keyof (typeof figures)[number]) => median(figures.slice(1).map((round) => round[of]))
    const [reliable, bare, grouped] = [middle('reliable'), middle('bare'), middle('grouped')]
    console.log(
      `${name} ${direction}: ${Math.round(reliable)}/s, a bare loop ${Math.round(bare)}/s (${Math.round(grouped)}/s with its writes grouped)`,
    )
    reportFigure({
      name: `device link: ${name} messages ${direction}, against a bare loop`,
      value: reliable / bare,
      unit: '×',
      goal: '≥ 0.9',
    })
  }
})

it('keeps its memory over a million messages', async () => {
  setFlagsFromString('--expose-gc')
  const collect = runInNewContext('gc') as () => void
  const { client, computer, stop } = await startLink()
  const body = 'x'.repeat(800)
  const megabytes: number[] = []
  for (let sent = 0; computer.delivered < 1_000_000; await turn()) {
    for (; sent < 1_000_000 && sent - computer.delivered < windowOf(body); sent++)
      client.sendPush(HOST_ID, 'test', body)
    if (computer.delivered < (megabytes.length + 1) * 200_000) continue
    collect()
    megabytes.push(Math.round(process.memoryUsage().heapUsed / 1e5) / 10)
  }
  stop()
  console.log(`heap after each 200,000 messages: ${megabytes.join(', ')} MB`)
  reportFigure({
    name: 'device link: heap gained from message 200,000 to 1,000,000',
    value: (megabytes.at(-1) ?? Number.NaN) - (megabytes[0] ?? Number.NaN),
    unit: 'MB',
    goal: '≤ 5',
  })
})
