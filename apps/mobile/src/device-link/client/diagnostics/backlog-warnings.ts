/*
 * Keeps warnings about unsent messages rare, short and free of unknown names. A limiter decides
 * whether a key may warn again, and `summarizeBacklog` turns the pending entries of all peers into
 * one line that shows who holds the bytes. Labels come from the envelope; for an answer they need
 * the channel of the invoke it answers, which `InboundInvokeChannels` remembers. The stores are
 * capped, so old entries can drop out.
 */
import { REMOTE_INVOKE_ALLOWLIST } from 'tamber-shared/channels'
import { channelOf, type DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { PUSH_FORWARD_ALLOWLIST } from 'tamber-shared/session-events'
import { parseProviderSharePeer, parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { LruCache } from '@/lib/lru-cache'
import type { PeerTransport } from '../streams/peer-transport'

export const BACKLOG_WARN_MESSAGES = 48
export const BACKLOG_WARN_BYTES = 4_194_304
export const BACKLOG_WARN_INTERVAL_MS = 30_000
const MAX_KEYS = 256
const MAX_LABELS = 6
const MAX_PEERS = 5
const MAX_INVOKE_CHANNELS = 512
const MAX_REQUEST_ID = 128

export type BacklogLevel = 'high' | 'full'
type Backlog = Pick<PeerTransport, 'pending' | 'pendingBytes'>

/** One warning per key and interval. */
export class BacklogWarnLimiter {
  private readonly lastAt = new LruCache<string, number>({ maxEntries: MAX_KEYS })
  private readonly intervalMs: number

  constructor(intervalMs = BACKLOG_WARN_INTERVAL_MS) {
    this.intervalMs = intervalMs
  }

  /**
   * A refused call does not move the stored time, so a steady stream still warns once per
   * interval. With 30_000 ms, a warning at 0 refuses 29_999 and allows 30_000. A key pushed out of
   * the cache counts as new and may warn early.
   */
  shouldWarn(key: string, now: number): boolean {
    const last = this.lastAt.peek(key)
    if (last !== undefined && now - last < this.intervalMs) return false
    this.lastAt.set(key, now)
    return true
  }
}

/** The channels of invokes that computers sent, so that the label of an answer can name what it answers. */
export class InboundInvokeChannels {
  private readonly channels = new LruCache<string, string>({ maxEntries: MAX_INVOKE_CHANNELS })

  rememberInboundInvokeChannel(envelope: DeviceLinkEnvelope): void {
    const channel = channelOf(envelope)
    const { src, id } = envelope
    if (!src || !id || id.length > MAX_REQUEST_ID || !channel || !isBacklogChannel(channel)) return
    // The zero character keeps sender and id apart; joined directly, "a" with "bc" and "ab" with
    // "c" would share a key.
    this.channels.set(`${src}\0${id}`, channel)
  }

  get(peer: string, requestId: string): string | undefined {
    return this.channels.peek(`${peer}\0${requestId}`)
  }

  clear(): void {
    this.channels.clear()
  }
}

export const isBacklogChannel = (channel: unknown): channel is string =>
  typeof channel === 'string' && (REMOTE_INVOKE_ALLOWLIST.has(channel) || PUSH_FORWARD_ALLOWLIST.has(channel))

/** Names what a pending entry carries, without names that are not known to be harmless. */
export function backlogLabel(envelope: DeviceLinkEnvelope, answeredChannel?: string): string {
  const named = (channel: unknown) => (isBacklogChannel(channel) ? channel : 'unknown')
  if (envelope.kind === 'invoke-result') return `result:${named(answeredChannel)}`
  if (envelope.kind === 'invoke' || envelope.kind === 'push') return `${envelope.kind}:${named(channelOf(envelope))}`
  return envelope.kind
}

/**
 * Scoped peers are tried first, so that the tag shows part of the device id inside them and not
 * the start of the scoped string.
 */
export function backlogPeerTag(peer: string): string {
  const share = parseProviderSharePeer(peer)
  if (share) return `share:${share.deviceId.slice(0, 8)}`
  const task = parseSharedTaskPeer(peer)
  return task ? `task:${task.deviceId.slice(0, 8)}` : peer.slice(0, 8)
}

interface Tally {
  count: number
  bytes: number
}
const add = (tally: Tally, bytes: number) => {
  tally.count++
  tally.bytes += bytes
}
/**
 * Rounds to whole KiB: 3 messages of 2,560 bytes in total give `3/3KiB`, and 500 bytes show as
 * `0KiB`.
 */
const size = ({ count, bytes }: Tally) => `${count}/${Math.round(bytes / 1024)}KiB`
const largest = (tallies: Iterable<[string, Tally]>, most: number) =>
  [...tallies]
    .sort(([, a], [, b]) => b.bytes - a.bytes)
    .slice(0, most)
    .map(([name, tally]) => `${name}=${size(tally)}`)
    .join(',')
/**
 * Returns the stored object itself, so `add` on the result updates the map.
 */
const tallyIn = (tallies: Map<string, Tally>, key: string): Tally => {
  const known = tallies.get(key) ?? { count: 0, bytes: 0 }
  tallies.set(key, known)
  return known
}

/**
 * Either limit is enough: 48 small messages count as high, and so does a single one of 4 MiB.
 */
export const isHighBacklog = (record: Backlog) =>
  record.pending.size >= BACKLOG_WARN_MESSAGES || record.pendingBytes >= BACKLOG_WARN_BYTES

export function summarizeBacklog(
  peer: string,
  peerTransport: ReadonlyMap<string, Backlog>,
  level: BacklogLevel,
): string {
  const own = peerTransport.get(peer)
  const direct: Tally = { count: 0, bytes: 0 }
  const labels = new Map<string, Tally>()
  for (const entry of own?.pending.values() ?? []) {
    // Direct entries of the peer itself are counted here and again under their label, so `direct`
    // is a share of `pending` and not an addition to it.
    if (entry.path === 'direct') add(direct, entry.bytes)
    add(tallyIn(labels, entry.diagChannel ?? 'unlabeled'), entry.bytes)
  }
  const otherDirect: Tally = { count: 0, bytes: 0 }
  const others = new Map<string, Tally>()
  let otherBytes = 0
  for (const [id, record] of peerTransport) {
    if (id === peer) continue
    for (const entry of record.pending.values()) {
      // For other peers direct entries are kept apart, so `otherPeers` covers only what does not
      // go over a direct path.
      if (entry.path === 'direct') {
        add(otherDirect, entry.bytes)
        continue
      }
      add(tallyIn(others, id), entry.bytes)
      otherBytes += entry.bytes
    }
  }
  // Tallied by full id and shortened only now; two peers with the same first eight characters stay
  // separate rows.
  const tagged = [...others].map(([id, tally]): [string, Tally] => [backlogPeerTag(id), tally])
  return [
    `device-link send backlog ${level}`,
    `dst=${backlogPeerTag(peer)}`,
    `pending=${size({ count: own?.pending.size ?? 0, bytes: own?.pendingBytes ?? 0 })}`,
    `direct=${size(direct)}`,
    `top=[${largest(labels, MAX_LABELS)}]`,
    `otherPeers=${size({ count: others.size, bytes: otherBytes })} [${largest(tagged, MAX_PEERS)}]`,
    `otherDirect=${size(otherDirect)}`,
  ].join(' ')
}
