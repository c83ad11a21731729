/*
 * Runs the wipe countdown on a manual clock and records when the wipe happens, in milliseconds
 * since the start. The cases cover a raised floor, a link still being opened and a computer that
 * has returned.
 */
import { expect, test } from 'vitest'
import { ManualClock } from '@/lib/manual-clock'
import {
  clearPresenceWipeTimers,
  extendPresenceWipeTimerFloor,
  type PresenceWipeHooks,
  type PresenceWipeTimers,
  schedulePresenceWipeTimer,
} from './presence-wipe-timers'

function startCountdown(overrides: Partial<PresenceWipeHooks> = {}) {
  const clock = new ManualClock()
  const started = clock.now()
  const timers: PresenceWipeTimers = new Map()
  const availability = new Map([['mac', false]])
  const wipedAt: number[] = []
  const hooks: PresenceWipeHooks = {
    now: clock.now,
    setTimer: clock.setTimeout,
    clearTimer: clock.clearTimeout,
    wipe: () => wipedAt.push(clock.now() - started),
    ...overrides,
  }
  schedulePresenceWipeTimer(timers, availability, 'mac', 10_000, hooks)
  return { clock, timers, availability, wipedAt, hooks }
}

// A floor counts from the moment it is set: 5,000 + 2,000 = 7,000 leaves the end at 10,000, 5,000
// + 8,000 moves it to 13,000, and 5,000 + 60,000 is cut to 30,000.
test.each([
  ['nothing', 0, 0, 10_000],
  ['a shorter floor', 5_000, 2_000, 10_000],
  ['a longer floor', 5_000, 8_000, 13_000],
  ['a floor beyond the longest life', 5_000, 60_000, 30_000],
])('%s moves the end of the countdown accordingly', async (_case, after, floor, expected) => {
  const { clock, timers, availability, wipedAt, hooks } = startCountdown()
  await clock.advance(after)
  extendPresenceWipeTimerFloor(timers, availability, 'mac', floor, hooks)
  // Scheduling again while a countdown runs must not restart it, or the end would move far beyond
  // the expected time.
  schedulePresenceWipeTimer(timers, availability, 'mac', 60_000, hooks)
  await clock.advance(60_000)
  expect(wipedAt).toEqual([expected])
  expect(clock.pending).toBe(0)
})

test('a link that is being opened postpones the end; a computer that came back is spared', async () => {
  let isOpening = true
  const busy = startCountdown({ isConfirmationInFlight: () => isOpening })
  // The regular end at 10,000 has passed with the link still opening, so nothing may be wiped
  // until the flag turns false.
  await busy.clock.advance(12_500)
  isOpening = false
  await busy.clock.advance(1_000)
  expect(busy.wipedAt).toEqual([13_000])

  const back = startCountdown()
  // The countdown holds this same map, so the change alone must spare the computer; its timer is
  // not cancelled.
  back.availability.set('mac', true)
  await back.clock.advance(20_000)
  expect(back.wipedAt).toEqual([])
  clearPresenceWipeTimers(back.timers, back.hooks.clearTimer)
})
