/*
 * Runs one countdown for each absent device and wipes its mirror at the end, unless a last check
 * says otherwise. Scheduling and extending both go through arm, which stores a new entry in the
 * caller's map and starts its timer. When that timer fires, the claim is made on the spot or
 * handed to deferWipe for later. The entry held in the map is the sole valid one, so callbacks of
 * replaced or cleared entries do nothing.
 */
import type { Timer } from '@/lib/clock'
import { type AvailabilityMap, shouldWipeUnavailableDeviceMirror } from './presence-availability'

/** However often connections restart, an absent computer's copies are marked offline this long after it left. */
export const PRESENCE_WIPE_MAX_LIFETIME_MS = 30_000
const CONFIRMATION_POSTPONEMENT_MS = 1_000

export interface PresenceWipeTimer {
  readonly deadlineAt: number
  readonly firstScheduledAt: number
  timer: Timer
}
export type PresenceWipeTimers = Map<string, PresenceWipeTimer>

/** Decides at the last moment whether the wipe still has to happen. */
export type WipeClaim = () => boolean

export interface PresenceWipeHooks {
  now: () => number
  setTimer: (callback: () => void, ms: number) => Timer
  clearTimer: (timer: Timer) => void
  isConfirmationInFlight?: (deviceId: string) => boolean
  deferWipe?: (deviceId: string, claim: WipeClaim) => void
  wipe: (deviceId: string) => void
}

export function schedulePresenceWipeTimer(
  timers: PresenceWipeTimers,
  availability: AvailabilityMap,
  deviceId: string,
  delayMs: number,
  hooks: PresenceWipeHooks,
): void {
  // A repeated report of absence must not restart the countdown, so the first schedule wins.
  if (timers.has(deviceId)) return
  const now = hooks.now()
  arm(timers, availability, deviceId, now + delayMs, now, hooks)
}

/** Gives a computer time to report on a fresh connection; never shortens its countdown. */
export function extendPresenceWipeTimerFloor(
  timers: PresenceWipeTimers,
  availability: AvailabilityMap,
  deviceId: string,
  floorMs: number,
  hooks: PresenceWipeHooks,
): void {
  const entry = timers.get(deviceId)
  if (!entry) return
  // First scheduled at 0 and extended by 5000 at 8000, the deadline becomes 13000; extended at
  // 28000, it stops at 30000 instead of 33000.
  const deadline = Math.min(hooks.now() + floorMs, entry.firstScheduledAt + PRESENCE_WIPE_MAX_LIFETIME_MS)
  if (entry.deadlineAt >= deadline) return
  hooks.clearTimer(entry.timer)
  arm(timers, availability, deviceId, deadline, entry.firstScheduledAt, hooks)
}

export function clearPresenceWipeTimer(
  timers: PresenceWipeTimers,
  deviceId: string,
  clearTimer: PresenceWipeHooks['clearTimer'],
): void {
  const entry = timers.get(deviceId)
  if (!entry) return
  clearTimer(entry.timer)
  timers.delete(deviceId)
}

export function clearPresenceWipeTimers(timers: PresenceWipeTimers, clearTimer: PresenceWipeHooks['clearTimer']): void {
  for (const deviceId of [...timers.keys()]) clearPresenceWipeTimer(timers, deviceId, clearTimer)
}

function arm(
  timers: PresenceWipeTimers,
  availability: AvailabilityMap,
  deviceId: string,
  deadlineAt: number,
  firstScheduledAt: number,
  hooks: PresenceWipeHooks,
): void {
  // Compares identity, not the key: after a re-arm the same device has another entry, and the old
  // callback must not act for it.
  const isCurrent = () => timers.get(deviceId) === entry
  const postponedForConfirmation = () => {
    if (!hooks.isConfirmationInFlight?.(deviceId)) return false
    // Replaces the entry under the same key but keeps its first scheduling time, from which later
    // extensions are capped.
    arm(timers, availability, deviceId, hooks.now() + CONFIRMATION_POSTPONEMENT_MS, firstScheduledAt, hooks)
    return true
  }
  const claim: WipeClaim = () => {
    if (!isCurrent() || postponedForConfirmation()) return false
    // Removed before the verdict, so that either way a new countdown can be scheduled and a second
    // call of this claim answers false.
    timers.delete(deviceId)
    return shouldWipeUnavailableDeviceMirror(availability, deviceId)
  }
  const fire = () => {
    if (!isCurrent() || postponedForConfirmation()) return
    if (hooks.deferWipe) hooks.deferWipe(deviceId, claim)
    else if (claim()) hooks.wipe(deviceId)
  }
  const entry: PresenceWipeTimer = {
    deadlineAt,
    firstScheduledAt,
    timer: hooks.setTimer(fire, Math.max(0, deadlineAt - hooks.now())),
  }
  timers.set(deviceId, entry)
}
