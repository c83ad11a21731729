import { fnv1a } from '../fnv1a.ts'

// Stamps that order the changes of all replicas as plain texts: by time, then by a counter, then by replica.

export interface HlcClock {
  wallMs: number
  counter: number
  /** The replica's name; without dots. */
  nodeId: string
}

export type Stamp = string

const WALL_LENGTH = 10
const COUNTER_LENGTH = 4
const LARGEST_COUNTER = 36 ** COUNTER_LENGTH - 1
/** Time, counter and both dots. Stamps that share it were issued in the same moment. */
export const HLC_PREFIX_LENGTH = WALL_LENGTH + COUNTER_LENGTH + 2

const CANONICAL = /^[0-9a-z]{10}\.[0-9a-z]{4}\.[^.]+$/s

const whole = (value: number) => Math.max(0, Math.trunc(value))
const base36 = (value: number, length: number) => whole(value).toString(36).padStart(length, '0')

function readBase36(text: string): number {
  const value = Number.parseInt(text, 36)
  return Number.isNaN(value) ? 0 : value
}

export function createHlcClock(nodeId: string, wallMs = 0): HlcClock {
  const name = nodeId.trim()
  if (!name) throw new Error('hlc nodeId is required')
  if (name.includes('.')) throw new Error('hlc nodeId must not contain "."')
  return { wallMs: whole(wallMs), counter: 0, nodeId: name }
}

export const formatHlc = ({ wallMs, counter, nodeId }: HlcClock): Stamp =>
  `${base36(wallMs, WALL_LENGTH)}.${base36(counter, COUNTER_LENGTH)}.${nodeId}`

export const isCanonicalHlc = (value: unknown): value is Stamp => typeof value === 'string' && CANONICAL.test(value)
export const hlcNodeId = (value: unknown) => (isCanonicalHlc(value) ? value.slice(HLC_PREFIX_LENGTH) : null)
export const hlcWallMs = (stamp: Stamp) => readBase36(stamp.slice(0, WALL_LENGTH))

export const compareHlc = (a: Stamp, b: Stamp) => (a === b ? 0 : a < b ? -1 : 1)
export const maxHlc = (a: Stamp, b: Stamp) => (a >= b ? a : b)
export const minHlc = (a: Stamp, b: Stamp) => (a <= b ? a : b)

/** The next stamp of this replica: after each that it issued or saw, whatever its wall clock says. */
export function tickHlc(clock: HlcClock, nowMs: number): { clock: HlcClock; stamp: Stamp } {
  const now = whole(nowMs)
  const next = now > clock.wallMs ? { ...clock, wallMs: now, counter: 0 } : { ...clock, counter: clock.counter + 1 }
  if (next.counter > LARGEST_COUNTER) return tickHlc({ ...clock, wallMs: clock.wallMs + 1, counter: -1 }, now)
  return { clock: next, stamp: formatHlc(next) }
}

export function observeHlc(clock: HlcClock, remote: Stamp, nowMs: number): HlcClock {
  const remoteWall = hlcWallMs(remote)
  const remoteCounter = readBase36(remote.slice(WALL_LENGTH + 1, WALL_LENGTH + 1 + COUNTER_LENGTH))
  const wallMs = Math.max(clock.wallMs, remoteWall, whole(nowMs))
  const counters = [
    ...(wallMs === clock.wallMs ? [clock.counter] : []),
    ...(wallMs === remoteWall ? [remoteCounter] : []),
  ]
  return { ...clock, wallMs, counter: Math.max(0, ...counters) }
}

/** The same for every replica that moves the same incarnation to the same term. */
export function deriveMoveTag(sourceTag: Stamp, targetKey: string): Stamp {
  return `${sourceTag.slice(0, HLC_PREFIX_LENGTH)}mv${base36(fnv1a(`${sourceTag}\0${targetKey}`), 7)}`
}
