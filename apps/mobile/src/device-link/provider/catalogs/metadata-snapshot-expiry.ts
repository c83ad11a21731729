import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { readProviderMetadataContinuity } from './provider-metadata-continuity'

/** A moment on both clocks: the wall clock may be set, the other may stand still. */
export interface Moment {
  wall: number
  mono: number
}
export const momentOf = (clock: Clock): Moment => ({ wall: clock.now(), mono: clock.monotonic() })
export const later = (moment: Moment, ms: number): Moment => ({ wall: moment.wall + ms, mono: moment.mono + ms })
/** What is left until the nearer of the two deadlines. */
export const msUntil = (deadline: Moment, clock: Clock): number =>
  Math.min(deadline.wall - clock.now(), deadline.mono - clock.monotonic())

interface Entry {
  deadline: Moment
  expired: () => void
  timer: Timer
}

/** Ends the life of kept metadata when its host's word for it runs out. */
export class MetadataSnapshotExpiry {
  private readonly entries = new Map<string, Entry>()
  private readonly clock: Clock

  constructor(clock: Clock = systemClock) {
    this.clock = clock
  }

  /** False when the snapshot has expired already: it must not be kept. `start` is when it was asked for. */
  remember(key: string, payload: unknown, start: Moment, expired: () => void): boolean {
    this.forget(key)
    const continuity = readProviderMetadataContinuity(payload)
    if (!continuity) return true
    const deadline = later(start, continuity.remainingMs)
    const left = msUntil(deadline, this.clock)
    if (left <= 0) return false
    const entry: Entry = { deadline, expired, timer: this.clock.setTimeout(() => this.end(key, entry), left) }
    this.entries.set(key, entry)
    return true
  }

  /** Also notices what expired while the app slept and its timers stood still. */
  valid(key: string): boolean {
    const entry = this.entries.get(key)
    if (!entry || msUntil(entry.deadline, this.clock) > 0) return true
    this.end(key, entry)
    return false
  }

  forget(key: string): void {
    this.clock.clearTimeout(this.entries.get(key)?.timer)
    this.entries.delete(key)
  }

  clear(): void {
    for (const key of [...this.entries.keys()]) this.forget(key)
  }

  private end(key: string, entry: Entry): void {
    if (this.entries.get(key) !== entry) return
    this.forget(key)
    entry.expired()
  }
}
