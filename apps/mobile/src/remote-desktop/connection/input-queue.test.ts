/*
 * Checks how the queue merges and sends input while an earlier request is still under way, using a
 * sender whose promise the test settles by hand.
 */
import type { DesktopInput, TouchPoint } from 'tamber-shared/remote-desktop/input'
import { expect, test } from 'vitest'
import { InputQueue } from './input-queue'

/**
 * Builds one touch event from short tuples. Every x is 0, so only y and the phase tell the touches
 * apart.
 */
const touch = (...touches: [id: number, y: number, phase: TouchPoint['phase']][]): DesktopInput => ({
  kind: 'touch',
  touches: touches.map(([id, y, phase]) => ({ id, x: 0, y, phase })),
})

test('what glides melts together while the way is taken; no beginning and no end gets lost', async () => {
  const sent: DesktopInput[][] = []
  let arrive = () => {}
  const queue = new InputQueue(
    (events) => {
      sent.push(events)
      return new Promise<void>((resolve) => {
        arrive = resolve
      })
    },
    () => undefined,
  )
  // Goes out at once as the first request and stays pending, so everything added below has to wait
  // and can be merged.
  queue.add([{ kind: 'release' }])
  queue.add([
    { kind: 'scroll', dx: 0, dy: 1500 },
    { kind: 'scroll', dx: 1, dy: 400 },
  ])
  // More than one event may carry.
  queue.add([{ kind: 'scroll', dx: 0, dy: 400 }])
  queue.add([touch([0, 0.1, 'began']), touch([0, 0.2, 'moved']), touch([0, 0.3, 'moved'])])
  queue.add([touch([0, 0.3, 'stationary'], [1, 0.5, 'began'])])
  // Finger 0 moves in the first event and rests in the second, so the merged event must still call
  // it moved.
  queue.add([touch([0, 0.4, 'moved'], [1, 0.5, 'stationary']), touch([1, 0.6, 'moved'], [0, 0.4, 'stationary'])])
  queue.add([touch([0, 0.4, 'ended'], [1, 0.6, 'stationary'])])
  arrive()
  // Lets the awaiting flush resume and send its second batch before the check.
  await new Promise((resolve) => setTimeout(resolve))
  // The first two scrolls add up to 1500 + 400 = 1900. The third stays apart, because a sum of
  // 2300 is refused.
  expect(sent[1]).toEqual([
    { kind: 'scroll', dx: 1, dy: 1900 },
    { kind: 'scroll', dx: 0, dy: 400 },
    touch([0, 0.1, 'began']),
    touch([0, 0.3, 'moved']),
    touch([0, 0.3, 'stationary'], [1, 0.5, 'began']),
    touch([1, 0.6, 'moved'], [0, 0.4, 'moved']),
    touch([0, 0.4, 'ended'], [1, 0.6, 'stationary']),
  ])
})
