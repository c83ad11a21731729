import { REMOTE_INVOKE_ALLOWLIST } from 'tamber-shared/channels'
import type { InvokePayload } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import { parseProviderSharePeer, parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { type Clock, systemClock, type Timer } from '@/lib/clock'

const WINDOW_MS = 30_000
const RECORDS_PER_KEY = 4
const MAX_FIELD_LENGTH = 1200
const MAX_PART_LENGTH = 1600
/** Stages of which one outcome must not hide another. */
const KEY_FIELD: Record<string, string> = {
  admission: 'reason',
  request: 'outcome',
  execution: 'outcome',
  send: 'outcome',
}

/** Says in the log where traffic waited: without contents, without whole ids, and a few lines per kind and window. */
export class StallDiagnostics {
  private readonly emit: (line: string) => void
  private readonly clock: Clock
  private readonly instance = Math.floor(Math.random() * 0x1_0000_0000).toString(16)
  private sequence = 0
  private counts = new Map<string, number>()
  private suppressed = new Map<string, number>()
  private window: Timer | null = null

  constructor(emit: (line: string) => void, clock: Clock = systemClock) {
    this.emit = emit
    this.clock = clock
  }

  record(stage: string, fields: Record<string, unknown>): void {
    try {
      this.window ??= this.clock.setTimeout(() => this.flush(), WINDOW_MS)
      const keyField = KEY_FIELD[stage]
      const key = keyField ? `${stage}:${fields[keyField]}` : stage
      const count = this.counts.get(key) ?? 0
      if (count >= RECORDS_PER_KEY) {
        this.suppressed.set(key, (this.suppressed.get(key) ?? 0) + 1)
        return
      }
      this.counts.set(key, count + 1)
      const event = ++this.sequence
      const parts = pack(fields)
      for (const [at, part] of parts.entries()) {
        this.line({ stage, instance: this.instance, event, part: at + 1, parts: parts.length, ...part })
      }
    } catch {
      // A diagnosis never disturbs the traffic it watches.
    }
  }

  /** Ends the window and says what it held back. */
  flush(): void {
    this.clock.clearTimeout(this.window)
    this.window = null
    const counts = Object.fromEntries(this.suppressed)
    const anySuppressed = this.suppressed.size > 0
    this.counts = new Map()
    this.suppressed = new Map()
    if (anySuppressed) this.line({ stage: 'suppressed', instance: this.instance, counts })
  }

  private line(content: object): void {
    this.emit(`device-link diagnostic ${JSON.stringify(content)}`)
  }
}

function pack(fields: Record<string, unknown>): Record<string, unknown>[] {
  let part: Record<string, unknown> = {}
  const parts = [part]
  for (const [name, value] of Object.entries(fields).flatMap(flatten)) {
    if (Object.keys(part).length > 0 && JSON.stringify({ ...part, [name]: value }).length > MAX_PART_LENGTH) {
      part = {}
      parts.push(part)
    }
    part[name] = value
  }
  return parts
}

function flatten([name, value]: [string, unknown]): [string, unknown][] {
  if (!isRecord(value) || JSON.stringify(value).length <= MAX_FIELD_LENGTH) return [[name, value]]
  return Object.entries(value).map(([inner, member]) => [`${name}.${inner}`, member])
}

/** Only known channels are named: another one may carry what a plugin or person typed. */
export function diagnosticChannel(channel: unknown): string {
  return REMOTE_INVOKE_ALLOWLIST.has(channel as string) ? (channel as string) : 'unknown'
}

/** The first 8 characters of an id, enough to follow it through a log and not enough to use it. */
export function diagnosticRef(id: string | null | undefined): string {
  const plain = (parseSharedTaskPeer(id) ?? parseProviderSharePeer(id))?.deviceId ?? id
  return plain && /^[0-9a-f-]{8,128}$/i.test(plain) ? plain.slice(0, 8) : 'unknown'
}

export function diagnosticOperation(payload: InvokePayload): string {
  if (payload.channel !== 'tamber:remote-resources:invoke') return diagnosticChannel(payload.channel)
  const [request] = payload.args
  if (!isRecord(request)) return 'unknown'
  const { actionId } = request
  const isNamed = actionId === 'management:snapshot' || actionId === 'management:ui-consent'
  return isNamed ? actionId : 'other-resource-action'
}
