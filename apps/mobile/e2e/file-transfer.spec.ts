/*
 * Streams 16,000,000 bytes from a peer in this process to the peer program in the browser page,
 * over a connection made by offer and answer. The page hands each piece to fromPage, which
 * compares it with the expected bytes, counts it and now and then measures memory before it
 * replies. The baseline is taken once the connection stands, so that only the transfer counts.
 */
import { createHash } from 'node:crypto'
import { createRtcPeer } from 'computer/node/rtc-peer'
import { createFilePeerRuntime } from 'tamber-shared/file-peer/runtime'
import { FILE_PEER_PAGE } from '../src/device-link/file-peer/page/file-peer.page.generated'
import { expect, test } from './world'

/** Some sixteen times what may be on its way at once. */
const SIZE = 16_000_000
const TICKET = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'
/**
 * A digest of 64 bytes, repeated 4,096 times. Batches are cut from its beginning and writes are
 * compared with that same beginning, so a write must start on a multiple of 64 bytes and be no
 * longer than this buffer.
 */
const BATCH = Buffer.alloc(262_144, createHash('sha512').update('zephyn').digest())
const MB = 1_048_576

test('a large file leaves the hidden page whole, and never stands in its memory', async ({ page, context }) => {
  const readBatch = async (_connection: string, _ticket: string, offset: number, maxBytes: number) =>
    BATCH.subarray(0, Math.max(0, Math.min(maxBytes, SIZE - offset))).toString('base64')
  const computer = createFilePeerRuntime({ readBatch }, createRtcPeer)
  const devTools = await context.newCDPSession(page)
  /** What the page holds on to, bytes outside the script's own heap included. */
  const held = async () => {
    // Without this, memory that is already free to go would count as held.
    await devTools.send('HeapProfiler.collectGarbage')
    const { usedSize, backingStorageSize } = await devTools.send('Runtime.getHeapUsage')
    return usedSize + backingStorageSize
  }

  let written = 0
  const looks: number[] = []
  const replies = new Map<string, (reply: { ok: boolean; result: string }) => void>()
  const tell = (message: object) =>
    page.evaluate((text) => {
      const { hostPage } = window as unknown as { hostPage: { onmessage(text: string): void } }
      hostPage.onmessage(text)
    }, JSON.stringify(message))
  await page.exposeFunction('fromPage', async (text: string) => {
    const { type, id, args, ...reply } = JSON.parse(text)
    if (type === 'reply') replies.get(id)?.(reply)
    if (type !== 'write') return
    const [, offset, data] = args
    const bytes = Buffer.from(data, 'base64')
    const isNext = offset === written && bytes.equals(BATCH.subarray(0, bytes.length))
    written += bytes.length
    // Measures after 4, 8 and 12 MB. The fourth mark, 16,777,216 bytes, lies beyond SIZE, hence
    // the three looks expected below.
    if (written > (looks.length + 1) * 4 * MB) looks.push(await held())
    await tell({ type: 'writeReply', id, ok: isNext })
  })
  await page.evaluate((program) => {
    const { fromPage } = window as unknown as { fromPage(text: string): void }
    // hostPage has to exist before the program is appended, since an inline script runs at once.
    Object.assign(window, { hostPage: { post: fromPage, onmessage: null } })
    const script = document.createElement('script')
    script.textContent = program
    document.body.append(script)
  }, FILE_PEER_PAGE)
  const command = async (action: string, ...args: unknown[]) => {
    // The resolver is stored before the command goes out, so that a quick reply finds it. Replies
    // are keyed by action, so the same action must not be under way twice.
    const reply = new Promise<{ ok: boolean; result: string }>((resolve) => replies.set(action, resolve))
    await tell({ id: action, action, args })
    const { ok, result } = await reply
    expect(ok).toBe(true)
    return result
  }

  const answer = await computer.accept('c', [], await command('offer', 'c', [], true))
  await command('answer', 'c', answer)
  const before = await held()
  expect(await command('receive', 'c', TICKET, SIZE)).toBe(SIZE)
  expect(written).toBe(SIZE)
  expect(looks).toHaveLength(3)
  expect(Math.max(...looks) - before).toBeLessThan(4 * MB)
  computer.dispose()
})
