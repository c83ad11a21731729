import { FILE_PEER_IDLE_MS } from 'tamber-shared/file-peer/file-peer-messages'
import { LruCache } from '@/lib/lru-cache'
import { asRecord, parseJson } from '@/lib/read-record'

export const FILE_PEER_COMMAND_TIMEOUT_MS = 15_000
export const FILE_PEER_RECEIVE_TIMEOUT_MS = 60_000
export const FILE_PEER_PROGRESS_SAMPLE_MS = 1_000
const FIRST_PAUSE_MS = 30_000
const MAX_PAUSE_MS = 300_000
const MAX_FAILURES = 5
const MAX_DEVICES = 128

export type TransferPath = 'relay' | 'direct' | 'unknown'

/** Each failure makes the next try wait longer, so that a network which blocks the way costs little. */
export function createPeerTransferCooldown(now: () => number = Date.now) {
  const entries = new LruCache<string, { failures: number; until: number }>({ maxEntries: MAX_DEVICES })
  return {
    remaining: (device: string) => Math.max(0, (entries.peek(device)?.until ?? 0) - now()),
    fail(device: string): number {
      const failures = Math.min(MAX_FAILURES, (entries.peek(device)?.failures ?? 0) + 1)
      const pause = Math.min(MAX_PAUSE_MS, FIRST_PAUSE_MS * 2 ** (failures - 1))
      entries.set(device, { failures, until: now() + pause })
      return pause
    },
    success: (device: string) => void entries.delete(device),
    clear: () => entries.clear(),
  }
}

/** Says "stalled" when a transfer has not moved for a while. */
export function createFileTransferWatchdog(now: () => number = Date.now) {
  let highest = 0
  let movedAt = now()
  return (progress: number): 'stalled' | null => {
    if (progress > highest) {
      highest = progress
      movedAt = now()
    }
    return now() - movedAt >= FILE_PEER_COMMAND_TIMEOUT_MS ? 'stalled' : null
  }
}

/** How long an unused connection is kept, always ending before the computer ends it. Null: as long as the link. */
export function filePeerReuseMs(idleMs: unknown, isSessionBound?: unknown): number | null {
  if (isSessionBound === true) return null
  if (typeof idleMs !== 'number' || !Number.isFinite(idleMs) || idleMs < FILE_PEER_RECEIVE_TIMEOUT_MS)
    return FIRST_PAUSE_MS
  return Math.min(FILE_PEER_IDLE_MS, idleMs) - FILE_PEER_COMMAND_TIMEOUT_MS
}

export function fileTransferPath(stats: unknown): TransferPath {
  const path = asRecord(typeof stats === 'string' ? parseJson(stats) : stats)?.path
  return path === 'relay' || path === 'direct' ? path : 'unknown'
}
