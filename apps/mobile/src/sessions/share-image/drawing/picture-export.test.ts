/*
 * Runs the export with a real gate and a clock moved by hand, so that seconds of waiting cost
 * none. Each test plays the part of the component and calls `drawn` once the picture has been
 * drawn anew.
 */
import { expect, test, vi } from 'vitest'
import { ManualClock, settle } from '@/lib/manual-clock'
import { createConversationShareAssetGate } from './asset-gate'
import { PictureExport } from './picture-export'

function begin(capture: () => Promise<string> | null = async () => 'png') {
  const clock = new ManualClock()
  const gate = createConversationShareAssetGate(['slow', 'broken'])
  const drawWith = vi.fn<(ready: ReadonlySet<string>) => void>()
  const work = new PictureExport({ gate, drawWith, capture, clock })
  const outcome = work.start()
  // Some outcomes reject before the test looks at them; without a handler the runner would report
  // an unhandled rejection.
  outcome.catch(() => undefined)
  return { clock, gate, drawWith, work, outcome }
}

test('a picture that decodes slowly is waited for, one that can not be decoded is left out', async () => {
  const { clock, gate, drawWith, work, outcome } = begin()
  gate.markFailed('broken')
  work.drawn(false)
  // Ten seconds are less than the fifteen allowed for decoding, so the slow picture still holds
  // everything up.
  await clock.advance(10_000)
  expect(drawWith).not.toHaveBeenCalled()
  gate.markReady('slow')
  await settle()
  expect(drawWith).toHaveBeenCalledWith(new Set(['slow']))
  work.drawn(false)
  expect(await outcome).toBe('png')
  expect(work.start()).toBe(outcome)
  // Settling must clear both timers, the one for decoding and the one for the whole export.
  expect(clock.pending).toBe(0)
})

test('what never decodes ends the waiting, what is never captured the export', async () => {
  const { clock, drawWith, work, outcome } = begin(() => new Promise(() => undefined))
  await clock.advance(15_000)
  expect(drawWith).toHaveBeenCalledWith(new Set())
  work.drawn(false)
  // 15 and 5 seconds make the 20 after which the export gives up.
  await clock.advance(5_000)
  await expect(outcome).rejects.toThrow('conversation share svg export timed out')
})

test.each([
  ['content is too large', true, async () => 'png'],
  ['svg renderer is unavailable', false, () => null],
  ['svg export was empty', false, async () => ''],
])('fails: %s', async (message, isTooLarge, capture) => {
  const { clock, work, outcome } = begin(capture)
  await clock.advance(15_000)
  work.drawn(isTooLarge)
  await expect(outcome).rejects.toThrow(`conversation share ${message}`)
})
