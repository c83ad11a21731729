import { isRecord } from '../is-record.ts'
import { asRecord, parseJson } from '../read-record.ts'
import { decodeUtf8 } from './encodings.ts'
import type { PeerAddress } from './engine/engine-types.ts'

const MAX_CANDIDATES = 16
const MAX_ADDRESS_LENGTH = 128
const MAX_TEXT_LENGTH = 8_192
const PROBE_EVERY_MS = 10_000
const PROBES_AT_ONCE = 4

function isPeerAddress(value: unknown): value is PeerAddress {
  if (!isRecord(value)) return false
  const { address, port } = value
  const isPort = Number.isInteger(port) && (port as number) >= 1 && (port as number) <= 65_535
  return typeof address === 'string' && address.length <= MAX_ADDRESS_LENGTH && isPort
}

/** Addresses at which the other device may be reached without the relay, as it says itself. */
export class PeerCandidates {
  private list: PeerAddress[] = []
  private cursor = 0
  private nextProbe = 0
  private text = ''

  /** Lines of JSON, in whatever pieces. False when a line doesn't end. */
  read(bytes: Uint8Array): boolean {
    this.text += decodeUtf8(bytes)
    if (this.text.length > MAX_TEXT_LENGTH) return false
    const lines = this.text.split('\n')
    this.text = lines.pop() ?? ''
    for (const line of lines) this.take(line)
    return true
  }
  private take(line: string): void {
    // A newer device may say more than this one understands.
    const { candidates } = asRecord(parseJson(line)) ?? {}
    if (!Array.isArray(candidates)) return
    this.list = candidates.filter(isPeerAddress).slice(0, MAX_CANDIDATES)
    this.cursor = 0
    this.nextProbe = 0
  }

  /** Those whose turn it is to be tried. */
  takeDue(now: number): PeerAddress[] {
    const { list, cursor } = this
    if (list.length === 0 || now < this.nextProbe) return []
    const count = Math.min(PROBES_AT_ONCE, list.length)
    this.nextProbe = now + PROBE_EVERY_MS
    this.cursor = (cursor + count) % list.length
    return Array.from({ length: count }, (_, at) => list[(cursor + at) % list.length] as PeerAddress)
  }
}
