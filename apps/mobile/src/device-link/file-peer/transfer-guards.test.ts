/*
 * Pins down the limits around direct transfers: the pauses after failures, the timeouts, which
 * calls may go directly, and the order of calls in an upload. Time is a plain variable handed in
 * as the clock, so the tests need not wait. The upload test replaces the computer and the file
 * with functions that record what they are asked for.
 */
import { canServePeerInvoke, canUsePeerInvoke } from 'tamber-shared/file-peer/peer-invokes'
import { expect, test, vi } from 'vitest'
import { peerAttachmentFinishTimeoutMs, uploadPeerAttachment } from './peer-attachment-upload'
import { createFileTransferWatchdog, createPeerTransferCooldown, filePeerReuseMs } from './transfer-guards'

const TICKET = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'
const metadata = { size: 2_500_000, sha256: 'a'.repeat(64), mimeType: 'image/png', originalName: 'a.png' }

test('a computer that fails again is left alone for longer', () => {
  let now = 0
  const cooldown = createPeerTransferCooldown(() => now)
  // The pause doubles from 30 s. The fifth would be 30,000 × 16 = 480,000 ms and is cut to
  // 300,000.
  expect(Array.from({ length: 6 }, () => cooldown.fail('a'))).toEqual([
    30_000, 60_000, 120_000, 240_000, 300_000, 300_000,
  ])
  now = 299_999
  expect(cooldown.remaining('a')).toBe(1)
  cooldown.success('a')
  expect([cooldown.remaining('a'), cooldown.fail('a')]).toEqual([0, 30_000])
  // With 128 more devices the cache overflows and drops the oldest entry, a, whose pause would
  // otherwise still have 30,000 ms to run.
  for (let at = 0; at < 128; at++) cooldown.fail(`b${at}`)
  expect(cooldown.remaining('a')).toBe(0)
})

test('limits of time', () => {
  // One second more for each 20 MiB begun: 2 GiB is 102.4 of them, so 15 + 103 = 118 s.
  expect([0, 1, 20_971_520, 20_971_521, 2_147_483_648].map(peerAttachmentFinishTimeoutMs)).toEqual([
    15_000, 16_000, 16_000, 17_000, 118_000,
  ])
  expect([59_999, 60_000, 600_000, 'x'].map((idleMs) => filePeerReuseMs(idleMs))).toEqual([
    30_000, 45_000, 285_000, 30_000,
  ])
  expect(filePeerReuseMs(60_000, true)).toBeNull()
  let now = 0
  const watch = createFileTransferWatchdog(() => now)
  now = 15_000
  // Both calls fall at 15,000 ms: without a new byte that is a stall, while progress from 0 to 1
  // starts the count again.
  expect([watch(0), watch(1)]).toEqual(['stalled', null])
})

test('only calls that may be made twice leave the relay', () => {
  const op = 'file-browser:remote-op'
  expect(canUsePeerInvoke(op, [{ op: 'listDir' }])).toBe(true)
  expect(canUsePeerInvoke(op, [{ op: 'writeFile' }])).toBe(false)
  expect(canUsePeerInvoke(op, [{ op: 'listDir' }, 1])).toBe(false)
  expect(canServePeerInvoke('device-link:file-peer', [{ action: 'open' }])).toBe(false)
  expect(canServePeerInvoke('device-link:file-peer', [{ action: 'open', range: {} }])).toBe(true)
})

test('an attachment is sent in order, and given up as a whole', async () => {
  const sent: unknown[] = []
  const invoke = vi.fn(async (request: { op: string }, timeoutMs?: number) => {
    sent.push([request.op, (request as { offset?: number }).offset, timeoutMs])
    return { ticket: TICKET }
  })
  const read = vi.fn(async (_offset: number, length: number) => length)
  const progress = vi.fn()
  await uploadPeerAttachment(metadata, read, invoke, () => {}, progress)
  expect(sent).toEqual([
    ['begin', undefined, undefined],
    ['write', 0, undefined],
    ['write', 1_048_576, undefined],
    ['write', 2_097_152, undefined],
    ['finish', undefined, 16_000],
  ])
  // The last block asks only for the rest: 2,500,000 − 2,097,152 = 402,848.
  expect(read).toHaveBeenLastCalledWith(2_097_152, 402_848)
  expect(progress.mock.calls).toEqual([[1_048_576], [2_097_152], [2_500_000]])

  sent.length = 0
  const shrunk = async (offset: number) => {
    if (offset > 0) throw new Error('FILE_PEER_CHANGED')
    return 0
  }
  await expect(uploadPeerAttachment(metadata, shrunk, invoke, () => {})).rejects.toThrow('FILE_PEER_CHANGED')
  expect(sent.at(-1)).toEqual(['cancel', undefined, undefined])
  sent.length = 0
  // Answers undefined, so there is no ticket to write to or to cancel, and begin stays the only
  // call.
  const refuse = async (request: { op: string }) => void sent.push(request.op)
  await expect(uploadPeerAttachment(metadata, read, refuse, () => {})).rejects.toThrow('INVALID_PEER_ATTACHMENT')
  expect(sent).toEqual(['begin'])
})
