/*
 * Tests the shared file peer runtime over real peer connections. Most tests hold the phone's bare
 * channels, so that they can count blocks, send frames by hand and break the rules; the last
 * transfer runs between two runtimes. One test needs no connection and checks only how long calls
 * wait.
 */
import { rpcTimeoutMs } from 'tamber-shared/file-peer/rpc-channel'
import { createFilePeerRuntime, type FilePeerRuntimeHost } from 'tamber-shared/file-peer/runtime'
import { expect, onTestFinished, test, vi } from 'vitest'
import { createRtcPeer } from '../node/rtc-peer.ts'

/** Peer connections take their time on a busy machine. */
const until = (check: () => void) => vi.waitFor(check, { timeout: 10_000 })
const TICKET = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'

/** A computer that serves, and a phone of which the test holds the bare channels. */
async function connect(host: FilePeerRuntimeHost, label: string) {
  const closed = vi.fn()
  const computer = createFilePeerRuntime({ ...host, closed }, createRtcPeer)
  const phone = createRtcPeer()
  onTestFinished(() => {
    computer.dispose()
    phone.close()
  })
  // Both channels exist before the offer is made, so a single exchange of descriptions covers
  // them.
  const files = phone.createDataChannel(label)
  const calls = phone.createDataChannel('reads-v1')
  const blocks: number[] = []
  const frames: unknown[] = []
  files.binaryType = 'arraybuffer'
  files.onmessage = ({ data }) => void blocks.push(data.byteLength)
  calls.onmessage = ({ data }) => void frames.push(JSON.parse(data))
  await phone.setLocalDescription(await phone.createOffer())
  await until(() => expect(phone.iceGatheringState).toBe('complete'))
  const sdp = await computer.accept('c', [], phone.localDescription?.sdp as string)
  await phone.setRemoteDescription({ type: 'answer', sdp })
  await until(() => expect([files.readyState, calls.readyState]).toEqual(['open', 'open']))
  const say = (channel: RTCDataChannel, message: object) => channel.send(JSON.stringify(message))
  return { closed, files, calls, blocks, frames, say }
}
const fileOf = (size: number) => {
  const sizes: number[] = []
  const readBatch = async (_connection: string, _ticket: string, offset: number, maxBytes: number) => {
    sizes.push(maxBytes)
    // Past the end this gives an empty string, which is how a reader learns that the file is over.
    return Buffer.alloc(Math.max(0, Math.min(maxBytes, size - offset))).toString('base64')
  }
  return {
    sizes,
    readBatch,
    read: (id: string, ticket: string, offset: number) => readBatch(id, ticket, offset, 16_384),
  }
}

test('a computer sends only against credit', async () => {
  const { readBatch, sizes } = fileOf(60_000)
  const { blocks, closed, files, say } = await connect({ readBatch }, 'files-v2')
  say(files, { credit: 3, ticket: TICKET, offset: 0 })
  await until(() => expect(blocks).toEqual([16_384, 16_384, 16_384]))
  // Credit for three blocks becomes one read of 3 × 16,384 = 49,152 bytes, which is then cut into
  // blocks.
  expect(sizes).toEqual([49_152])
  say(files, { credit: 2 })
  // Of 60,000 bytes 10,848 are left after the first three blocks. The second credit pays for the
  // empty block that ends the file.
  await until(() => expect(blocks.slice(3)).toEqual([10_848, 0]))
  say(files, { credit: 64, ticket: TICKET, offset: 1 })
  await until(() => expect(closed).toHaveBeenCalledWith('c'))
})

// In turn: credit before any ticket was named, more than 64 at once, and one more while 64 are
// still unspent.
test.each([
  [[{ credit: 1 }]],
  [[{ credit: 65, ticket: TICKET, offset: 0 }]],
  [[{ credit: 64, ticket: TICKET, offset: 0 }, { credit: 1 }]],
])('breaking the rules of credit ends the connection (%#)', async (messages) => {
  // The read never finishes, so no credit is used up before the next message arrives.
  const readBatch = () => new Promise<string>(() => {})
  const { closed, files, say } = await connect({ readBatch }, 'files-v2')
  for (const message of messages) say(files, message)
  await until(() => expect(closed).toHaveBeenCalledOnce())
})

test('the older form gives sixteen blocks for each request', async () => {
  // The file fills exactly sixteen blocks, so none of them is short and its end shows only as an
  // empty block at the next request.
  const { blocks, files, say } = await connect({ read: fileOf(16 * 16_384).read }, 'files-v1')
  say(files, { ticket: TICKET, offset: 0, credit: 16 })
  await until(() => expect(blocks).toHaveLength(16))
  say(files, { ticket: TICKET, offset: 16 * 16_384, credit: 16 })
  await until(() => expect(blocks.slice(16)).toEqual([0]))
})

test('calls travel in frames, with their bytes behind them', async () => {
  const invoke = vi.fn(async (_connection: string, text: string, body?: Uint8Array) => `${text}:${body?.length}`)
  const { calls, closed, frames, say } = await connect({ invoke }, 'files-v2')
  say(calls, { key: '7', response: false, data: 'a', last: false })
  // The text of a call is joined from its frames, here to "ab". The last frame announces how many
  // raw bytes follow, and they come as 16,384 + 3,616 = 20,000.
  say(calls, { key: '7', response: false, data: 'b', last: true, body: 20_000 })
  for (const size of [16_384, 3_616]) calls.send(new Uint8Array(size))
  await until(() => expect(frames).toEqual([{ key: '7', response: true, data: 'ab:20000', last: true }]))
  say(calls, { key: '8', response: false, data: '', last: true, body: 20_000 })
  // Five bytes are neither a full block nor all of the 20,000 announced, and such a piece ends the
  // connection.
  calls.send(new Uint8Array(5))
  await until(() => expect(closed).toHaveBeenCalledOnce())
})

test('a call waits at least fifteen seconds and at most an hour', () => {
  // 10,000 is raised to the minimum and two hours are cut to one. A fraction or null does not
  // count as a time and gets the minimum too, even though 20,000.5 lies within the limits.
  expect([10_000, 20_000, 20_000.5, 7_200_000, null].map(rpcTimeoutMs)).toEqual([
    15_000, 20_000, 15_000, 3_600_000, 15_000,
  ])
})

test('a file goes through two runtimes, also from a disk that reads less than asked, and its connection says how', async () => {
  const size = 3_000_000
  const { readBatch: readFully } = fileOf(size)
  // Each read gives at most 10,000 bytes, less than a block, so a short read must not be taken for
  // the end of the file.
  const readBatch = (id: string, ticket: string, offset: number, maxBytes: number) =>
    readFully(id, ticket, offset, Math.min(maxBytes, 10_000))
  const computer = createFilePeerRuntime({ readBatch, invoke: async () => 'x'.repeat(40_000) }, createRtcPeer)
  const phone = createFilePeerRuntime({}, createRtcPeer)
  onTestFinished(() => {
    phone.dispose()
    computer.dispose()
  })
  await phone.answer('c', await computer.accept('c', [], await phone.offer('c', [], true)))
  // The id still belongs to the connection that stands, so a second offer under it is refused.
  await expect(phone.offer('c', [])).rejects.toThrow('FILE_PEER_BUSY')
  let written = 0
  const write = async (offset: number, bytes: Uint8Array) => {
    // Each piece has to begin where the one before ended; a gap, a repeat or a swap fails here.
    expect(offset).toBe(written)
    written += bytes.length
  }
  expect(await phone.receive('c', TICKET, size, write)).toBe(size)
  expect(written).toBe(size)
  expect(await phone.invoke('c', 'read')).toHaveLength(40_000)
  expect(JSON.parse(await phone.stats('c'))).toMatchObject({ connectionState: 'connected', streaming: true })
  // This offer is never answered, so there is no path yet to report on.
  await phone.offer('other', [])
  expect(JSON.parse(await phone.stats('other'))).toMatchObject({ path: 'unknown', protocol: 'unknown', rttMs: null })
})
