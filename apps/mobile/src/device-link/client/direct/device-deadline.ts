import type { Clock, Timer } from '@/lib/clock'

/** A right that ends: a device may sleep or change its clock, so it counts only while both clocks say so. */
export interface DeviceDeadline {
  wallUntil: number
  monotonicUntil: number
  timer: Timer
}

export function startDeadline(clock: Clock, ms: number, onEnd: () => void): DeviceDeadline {
  return { wallUntil: clock.now() + ms, monotonicUntil: clock.monotonic() + ms, timer: clock.setTimeout(onEnd, ms) }
}

export const isAhead = (deadline: DeviceDeadline | undefined, clock: Clock): boolean =>
  deadline !== undefined && clock.now() < deadline.wallUntil && clock.monotonic() < deadline.monotonicUntil
