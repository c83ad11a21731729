/*
 * Runs the shared direct link runtime over real peer connections, with a bare peer on the other
 * side so that chunks and channel options can be seen and forged. The runtime makes the offer in
 * the first test and answers one in the second. Its events go to mocks, which the tests poll
 * because everything arrives asynchronously.
 */
import { createDirectRtcRuntime } from 'tamber-shared/direct-link/rtc-runtime'
import type { DirectRuntimeEvents } from 'tamber-shared/direct-link/types'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRtcPeer } from '../node/rtc-peer.ts'

/** Peer connections take their time on a busy machine. */
const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000 })
const listen = () => ({ open: vi.fn(), message: vi.fn(), drained: vi.fn(), closed: vi.fn() })

test('texts of every size arrive whole, and a broken chunk ends the connection', async () => {
  const runtime = createDirectRtcRuntime(createRtcPeer)
  const phone = listen()
  const caller = runtime.create('a', phone)
  const desk = createRtcPeer()
  onTestFinished(() => {
    caller.close()
    desk.close()
  })
  const chunks: Uint8Array[] = []
  const opened = new Promise<RTCDataChannel>((resolve) => {
    desk.ondatachannel = ({ channel }) => {
      channel.binaryType = 'arraybuffer'
      channel.onmessage = ({ data }) => void chunks.push(new Uint8Array(data))
      resolve(channel)
    }
  })
  await desk.setRemoteDescription({ type: 'offer', sdp: await caller.offer() })
  await desk.setLocalDescription(await desk.createAnswer())
  // No candidates are passed on separately, so the description is handed over only once it holds
  // all of them.
  await until(() => expect(desk.iceGatheringState).toBe('complete'))
  await caller.answer(desk.localDescription?.sdp as string)
  const channel = await opened
  await until(() => expect(phone.open).toHaveBeenCalledOnce())

  expect(() => caller.send('')).toThrow('DIRECT_CHANNEL_BACKPRESSURE')
  caller.send('x'.repeat(16_383))
  // The ü takes two bytes in UTF-8, so this text has 16,384 bytes, one more than fits beside the
  // leading byte of a chunk. The text before it, with 16,383, just fits.
  caller.send(`ü${'x'.repeat(16_382)}`)
  await until(() => expect(chunks).toHaveLength(3))
  // The first byte is 1 on the last chunk of a text and 0 while more follows. The byte left over
  // from the second text travels alone, which makes a chunk of two.
  expect(chunks.map((chunk) => [chunk[0], chunk.length])).toEqual([
    [1, 16_384],
    [0, 16_384],
    [1, 2],
  ])
  // The two bytes of one ü come in separate chunks, so decoding has to wait until they are joined.
  channel.send(new Uint8Array([0, 0xc3]))
  channel.send(new Uint8Array([1, 0xbc]))
  await until(() => expect(phone.message).toHaveBeenCalledWith('ü'))
  // A leading byte other than 0 or 1 is not skipped: it costs the connection.
  channel.send(new Uint8Array([2, 65]))
  await until(() => expect(phone.closed).toHaveBeenCalledWith('channel-closed'))
  expect(() => caller.send('late')).toThrow('DIRECT_CHANNEL_CLOSED')
})

test('only one channel of the agreed kind is taken', async () => {
  const events: DirectRuntimeEvents = listen()
  const desk = createDirectRtcRuntime(createRtcPeer).create('b', events)
  const phone = createRtcPeer()
  onTestFinished(() => {
    desk.close()
    phone.close()
  })
  // Both channels bear the same label, so only the missing order tells the wrong one apart.
  const wrong = phone.createDataChannel('device-link-v1', { ordered: false })
  const right = phone.createDataChannel('device-link-v1')
  await phone.setLocalDescription(await phone.createOffer())
  await until(() => expect(phone.iceGatheringState).toBe('complete'))
  await phone.setRemoteDescription({ type: 'answer', sdp: await desk.accept(phone.localDescription?.sdp as string) })
  await until(() => expect([wrong.readyState, right.readyState]).toEqual(['closed', 'open']))
  expect(events.open).toHaveBeenCalledOnce()
})
