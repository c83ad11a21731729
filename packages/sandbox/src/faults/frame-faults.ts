import type { Clock, Timer } from 'tamber-shared/clock'
import { channelOf, type DeviceLinkEnvelope, ROUTED_KINDS } from 'tamber-shared/envelope'
import { decodeTransportJson, parseTransportPayload } from 'tamber-shared/reliable-frames'
import { seededRandom } from 'tamber-shared/seeded-random'
import type { FrameGate, Member } from '../relay/relay-link.ts'

/** Something that goes wrong with frames on their way out of the relay. Fields that are missing fit everything. */
export interface FrameFault {
  /** `delay` holds up the whole line, as a slow network does; `reorder` lets up to three later frames overtake. */
  do: 'drop' | 'repeat' | 'delay' | 'reorder'
  /** Of the fitting frames, this share (0 to 1) is hit; the same seed hits the same ones. */
  chance?: number
  seed?: number
  /** Over after so many hits. */
  times?: number
  /** Length of a delay. */
  ms?: number
  /** Device that would get the frame. */
  to?: string
  /** Device that sent it. */
  from?: string
  /** Without a kind, only frames between devices are hit: the relay's own answers keep the connection alive. */
  kind?: string
  channel?: string
}

export interface FrameFaults extends FrameGate {
  add(fault: FrameFault): void
  /** Frames still held back go out at once. */
  clear(): void
  /** The relay neither hears nor answers, but keeps the sockets open. Without a device: for all. */
  silence(ms: number, deviceId?: string): void
}

const REORDER_LIMIT_MS = 250

interface Line {
  waiting: { at: number; deliver: () => void }[]
  timer: Timer | null
  overtaken: { after: number; deliver: () => void; timer: Timer }[]
}

export function createFrameFaults(clock: Clock): FrameFaults {
  let faults: (FrameFault & { random: () => number; left: number })[] = []
  const lines = new Map<string, Line>()
  const silentUntil = new Map<string, number>()

  const keyOf = (member: Member) => `${member.accountId} ${member.deviceId}`
  const lineOf = (key: string) => {
    const line = lines.get(key) ?? { waiting: [], timer: null, overtaken: [] }
    lines.set(key, line)
    return line
  }

  function hit(member: Member, envelope: DeviceLinkEnvelope) {
    return faults.find((fault) => {
      if (fault.left <= 0 || (fault.to && fault.to !== member.deviceId) || (fault.from && fault.from !== envelope.src))
        return false
      if (fault.kind ? fault.kind !== envelope.kind : !ROUTED_KINDS.has(envelope.kind)) return false
      if (fault.channel && fault.channel !== innerChannel(envelope)) return false
      if (fault.random() >= (fault.chance ?? 1)) return false
      fault.left -= 1
      return true
    })
  }

  /** Sends what is due; the rest waits for its time in its order. */
  function advance(line: Line): void {
    clock.clearTimeout(line.timer)
    line.timer = null
    while (line.waiting[0] && line.waiting[0].at <= clock.monotonic()) line.waiting.shift()?.deliver()
    const next = line.waiting[0]
    if (next) line.timer = clock.setTimeout(() => advance(line), next.at - clock.monotonic())
  }
  function queue(line: Line, delayMs: number, deliver: () => void): void {
    const at = Math.max(clock.monotonic() + delayMs, line.waiting.at(-1)?.at ?? 0)
    line.waiting.push({ at, deliver })
    advance(line)
  }
  function letOvertake(line: Line, after: number, deliver: () => void): void {
    const entry = { after, deliver, timer: clock.setTimeout(() => release(entry), REORDER_LIMIT_MS) }
    const release = (held: typeof entry) => {
      line.overtaken = line.overtaken.filter((other) => other !== held)
      queue(line, 0, held.deliver)
    }
    line.overtaken.push(entry)
  }
  function passedBy(line: Line): void {
    for (const held of [...line.overtaken]) {
      held.after -= 1
      if (held.after > 0) continue
      clock.clearTimeout(held.timer)
      line.overtaken = line.overtaken.filter((other) => other !== held)
      queue(line, 0, held.deliver)
    }
  }
  function empty(key: string, send: boolean): void {
    const line = lines.get(key)
    if (!line) return
    lines.delete(key)
    clock.clearTimeout(line.timer)
    for (const { timer } of line.overtaken) clock.clearTimeout(timer)
    if (send) for (const { deliver } of [...line.waiting, ...line.overtaken]) deliver()
  }

  const isSilent = (member: Member) => {
    const until = Math.max(silentUntil.get('') ?? 0, silentUntil.get(member.deviceId) ?? 0)
    return until > clock.monotonic()
  }

  return {
    pass(member, envelope, deliver) {
      if (isSilent(member)) return
      const fault = hit(member, envelope)
      const key = keyOf(member)
      if (!fault && !lines.has(key)) return deliver()
      const line = lineOf(key)
      if (fault?.do === 'drop') return
      if (fault?.do === 'reorder') return letOvertake(line, 1 + Math.floor(fault.random() * 3), deliver)
      queue(line, fault?.do === 'delay' ? (fault.ms ?? 1_000) : 0, deliver)
      if (fault?.do === 'repeat') queue(line, 0, deliver)
      passedBy(line)
    },
    hears: (member) => !isSilent(member),
    release: (member) => empty(keyOf(member), false),
    add(fault) {
      faults.push({ ...fault, random: seededRandom(fault.seed ?? 1), left: fault.times ?? Number.POSITIVE_INFINITY })
    },
    clear() {
      faults = []
      silentUntil.clear()
      for (const key of [...lines.keys()]) empty(key, true)
    },
    silence: (ms, deviceId = '') => void silentUntil.set(deviceId, clock.monotonic() + ms),
  }
}

/** The channel of an invoke or push, also inside a numbered frame that holds it whole. */
function innerChannel(envelope: DeviceLinkEnvelope): string | undefined {
  const frame = parseTransportPayload(envelope.payload)
  if (!frame) return channelOf(envelope)
  if (frame.meta.segment) return undefined
  try {
    return channelOf({ ...envelope, payload: decodeTransportJson(frame.data) })
  } catch {
    return undefined
  }
}
