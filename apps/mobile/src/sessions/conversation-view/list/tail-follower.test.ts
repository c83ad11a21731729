/*
 * Drives the follower with a hand-moved clock and hand-drawn frames, against a fake list whose
 * offset changes as soon as it is corrected. The tests read the recorded moves and events to see
 * when it corrects, waits, lets go or reports.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import { ManualFrames } from './manual-frames'
import { createMobileTailFollower, type MobileTailFollowerSnapshot } from './tail-follower'

function followed(change: Partial<MobileTailFollowerSnapshot> = {}) {
  const clock = new ManualClock()
  const frames = new ManualFrames()
  const list: MobileTailFollowerSnapshot = {
    stickToLatest: true,
    userControllingScroll: false,
    preservingHistory: false,
    animatedScrollUntil: 0,
    layoutSettleAt: 0,
    metrics: { contentHeight: 1000, viewportHeight: 400, offsetY: 600 },
    ...change,
  }
  const moves: number[] = []
  const events: string[] = []
  const seeks: (() => void)[] = []
  const follower = createMobileTailFollower(
    {
      // Copies, so a snapshot the follower holds does not change under it.
      read: () => ({ ...list, metrics: { ...list.metrics } }),
      seekEnd: ({ animated }) => {
        events.push('seek')
        // An animated seek stays open until the test resolves it; any other is over at once.
        if (animated) return new Promise<void>((resolve) => seeks.push(resolve))
      },
      correctOffset: (offsetY) => {
        moves.push(offsetY)
        list.metrics.offsetY = offsetY
      },
      onSettled: () => events.push('settled'),
      onMeasurementOscillation: () => events.push('oscillates'),
    },
    { clock, frames },
  )
  const grow = (height: number) => {
    list.metrics.contentHeight += height
    follower.contentChanged()
  }
  return { clock, frames, list, moves, events, seeks, follower, grow }
}

test('a list at its end stays there while it grows, before anything is drawn', () => {
  const { frames, moves, events, grow } = followed()
  grow(30)
  grow(20)
  // The ends are 1030 - 400 and 1050 - 400, set within the calls themselves.
  expect(moves).toEqual([630, 650])
  frames.draw(2)
  expect(events).toEqual(['settled'])
  expect(frames.pending).toBe(0)
})

test('whoever drags the list up keeps it, however much streams in', () => {
  const { frames, list, moves, grow, follower } = followed()
  grow(30)
  list.userControllingScroll = true
  list.metrics.offsetY = 500
  grow(100)
  frames.draw(4)
  follower.requestEnd({ animated: false })
  expect(moves).toEqual([630])
  // Force gets past the hand for the seek, but the check after it still stops while the hand is
  // there.
  follower.requestEnd({ animated: false }, true)
  list.userControllingScroll = false
  follower.reconcile()
  frames.draw(2)
  // The content is now 1130 high, so the check finds 500 and corrects to 730.
  expect(moves).toEqual([630, 730])
})

test('only the latest seek leads to a check, and none after a reset', async () => {
  const { clock, frames, seeks, follower } = followed()
  follower.requestEnd({ animated: true })
  follower.requestEnd({ animated: true })
  // The second request has replaced this seek, so its end must start no check.
  seeks[0]?.()
  await clock.advance(0)
  expect(frames.pending).toBe(0)
  seeks[1]?.()
  await clock.advance(0)
  expect(frames.pending).toBe(1)
  follower.requestEnd({ animated: true })
  follower.reset()
  seeks[2]?.()
  await clock.advance(0)
  expect(frames.pending).toBe(0)
})

test('heights that swing to and fro are sat out and reported once', async () => {
  const { clock, frames, moves, events, grow } = followed()
  // The first growth sets a direction and each later one reverses it. The sixth reversal, at the
  // seventh call, starts the pause of 300 ms.
  for (let index = 0; index < 12; index++) grow(index % 2 ? -40 : 40)
  expect(events).toEqual(['oscillates'])
  const before = moves.length
  grow(40)
  expect(moves).toHaveLength(before)
  await clock.advance(300)
  // Two frames lead to the check that corrects 600 to 640, two more to the one that settles.
  frames.draw(4)
  expect(moves.at(-1)).toBe(640)
  expect(events).toEqual(['oscillates', 'settled'])
})
