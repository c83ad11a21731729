import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { ManualClock } from '@/lib/manual-clock'
import { DeviceLinkClient } from '../client'
import type { DeviceLinkClientOptions } from '../client-types'
import { FakeRelay, HOST_ID, PHONE_ID } from './fake-relay'

export const FRAME = '__rorazaZeviceLinkTransport'
export const ACK = '__zephyn/device-link/transport-ack'
export const LINK_OFFER = { controllerName: 'phone', protocolVersion: 1, appVersion: '1' }

type Frame = { [FRAME]: { streamId: string; seq: number; baseSeq?: number }; data: string }
export const metaOf = (envelope: DeviceLinkEnvelope | undefined) => (envelope?.payload as Frame | undefined)?.[FRAME]

/** A client that is online, and a computer that says exactly what the test tells it to. */
export async function startClient(options: Partial<DeviceLinkClientOptions> = {}) {
  const clock = new ManualClock()
  const relay = new FakeRelay(clock)
  const client = new DeviceLinkClient(relay.options(options))
  client.start()
  await clock.advance(10)

  const fromHost = (envelope: Partial<DeviceLinkEnvelope>) => {
    relay.deliver({ src: HOST_ID, dst: PHONE_ID, ...envelope })
  }
  return {
    clock,
    relay,
    client,
    fromHost,
    /** What the phone wrote to its present socket, of one kind. */
    sent: (kind: string) => relay.socket.sent.filter((envelope) => envelope.kind === kind),
    acks: () =>
      relay.socket.sent.flatMap(({ payload }) => {
        const push = payload as { channel?: string; payload: { ackSeq: number } } | undefined
        return push?.channel === ACK ? [push.payload.ackSeq] : []
      }),
    async openLink(streamId = 'host-stream', transportBaseSeq = 1) {
      const opening = client.openLink(HOST_ID, LINK_OFFER)
      await clock.advance(0)
      const id = relay.socket.sent.findLast((envelope) => envelope.kind === 'link-open')?.id
      const capabilities = ['reliable-transport-v1', 'direct-link-v1']
      const payload = {
        appVersion: '1',
        allowlistHash: '',
        capabilities,
        transportStreamId: streamId,
        transportBaseSeq,
      }
      fromHost({ kind: 'link-accept', id, payload })
      return opening
    },
    /** One numbered message of the computer. */
    message(seq: number, value: unknown, streamId = 'host-stream') {
      const data = typeof value === 'string' ? value : JSON.stringify({ channel: 'test', payload: value })
      const payload = { [FRAME]: { version: 1, streamId, seq }, data }
      fromHost({ kind: 'push', id: `message-${seq}`, payload })
    },
    acknowledge(ackSeq: number) {
      const offer = relay.sockets.flatMap((socket) => socket.sent).findLast(({ kind }) => kind === 'link-open')
      const streamId = (offer as DeviceLinkEnvelope<{ transportStreamId: string }>).payload?.transportStreamId
      fromHost({ kind: 'push', payload: { channel: ACK, payload: { streamId, ackSeq } } })
    },
  }
}
