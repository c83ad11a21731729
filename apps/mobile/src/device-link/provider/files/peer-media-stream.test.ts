/*
 * Tests the player stream without a native engine: the mock keeps the readers it is given and
 * knows which streams are open, and serve() plays the computer. The tests call a reader as a
 * player would and compare the bytes it delivers with the ranges the computer was asked for.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { files } from '@/platform/files/files'
import { newStagedPath, stageFile } from '../../media/peer-file-cache'
import { installPeerFileDownload } from '../../media/peer-hooks'
import { peerMediaPlayback } from '../../media/peer-media'
import type { ByteStreamReader } from '../../skein/skein-engine'
import { openPeerMediaStream } from './peer-media-stream'

/**
 * Vitest lifts vi.mock above the imports, so the state its factory uses has to be created in
 * vi.hoisted.
 */
const native = vi.hoisted(() => ({ readers: [] as unknown[], open: new Set<object>() }))
vi.mock('../../skein/skein-engine', () => ({
  MobileSkeinEngine: { servesPlayers: () => true, create: async () => ({ destroy: async () => {} }) },
  async openNativeByteStream(_engine: unknown, _type: string, createReader: () => unknown) {
    native.readers.push(createReader())
    const stream = {
      url: 'http://127.0.0.1:1/x',
      // Open means being in the set, so close() is what frees a place for another player.
      isOpen: () => native.open.has(stream),
      close: () => void native.open.delete(stream),
    }
    native.open.add(stream)
    return stream
  },
}))

const MB = 1_048_576
const VERSION = 'a'.repeat(64)
const film = { size: 3 * MB, mimeType: 'video/mp4', version: VERSION }

/** A computer that serves ranges of a film whose bytes say in which MB they lie. */
function serve() {
  const state = { version: VERSION, ranges: [] as number[][] }
  const uninstall = installPeerFileDownload(async (_device, _url, _signal, _trace, _file, _progress, range) => {
    if (!range) return null
    const { start, end } = range
    state.ranges.push([start, end])
    const path = await newStagedPath()
    // Each byte holds the MB in which the range starts: a range from 1,048,576 is filled with 1.
    await files.writeBytes(path, new Uint8Array(end - start + 1).fill(Math.floor(start / MB)))
    return stageFile(path, { size: end - start + 1, mimeType: 'video/mp4', version: state.version })
  })
  onTestFinished(uninstall)
  return state
}
const open = (file: object = film) => openPeerMediaStream('pc', 'zqt-video://a', { ...film, ...file }, () => true)

test('a player reads ranges of one version, the beginning without asking twice', async () => {
  const computer = serve()
  const result = await open()
  expect(result && peerMediaPlayback(result)?.url).toBe('http://127.0.0.1:1/x')
  const reader = native.readers.at(-1) as ByteStreamReader
  const got: number[][] = []
  const read = (start: number, end: number) =>
    reader.read(start, end, async (offset, bytes) => void got.push([offset, bytes.length, bytes[0] as number]))
  await read(0, 99)
  // The first 100 bytes came from the range fetched at opening. These two equal reads share one
  // request, so the computer sees two ranges in all.
  await Promise.all([read(MB, MB + 9), read(MB, MB + 9)])
  expect(got).toEqual([
    [0, 100, 0],
    [0, 10, 1],
    [0, 10, 1],
  ])
  expect(computer.ranges).toEqual([
    [0, MB - 1],
    [MB, MB + 9],
  ])
  // The file changes during playback; the next range has to fail instead of mixing the bytes of
  // two versions.
  computer.version = 'b'.repeat(64)
  await expect(read(2 * MB, 2 * MB + 9)).rejects.toMatchObject({ code: 'FILE_PEER_CHANGED' })
  // The set of open streams belongs to the module and outlives a test; left open, this one would
  // take a place in the next.
  if (result) peerMediaPlayback(result)?.close()
})

test('pictures, empty files and a fifth player take another road', async () => {
  serve()
  for (const unfit of [{ mimeType: 'image/png' }, { size: 0 }, { size: 2_147_483_649 }, { version: 'x' }])
    expect(await open(unfit)).toBeNull()
  // All five start together, before any stream is open, so the one refusal shows that openings
  // under way count too.
  const players = await Promise.all([open(), open(), open(), open(), open()])
  expect(players.filter((player) => player === null)).toHaveLength(1)
  const first = players.find((player) => player !== null)
  if (first) peerMediaPlayback(first)?.close()
  expect(await open()).not.toBeNull()
})
