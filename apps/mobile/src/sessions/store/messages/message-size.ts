import { isLocalSystemCard, type RemoteMessage } from './message-identity'

export const MESSAGE_ESTIMATE_BASE_BYTES = 512
/** No row counts for more, so that measuring one costs a bounded walk however large a tool's answer is. */
export const MESSAGE_ESTIMATE_MAX_BYTES = 1_048_576

export interface MessageListStats {
  readonly bytes: number
  readonly count: number
  readonly hasIntrinsicProtectedRows: boolean
}
const estimates = new WeakMap<RemoteMessage, number>()
const listStats = new WeakMap<readonly RemoteMessage[], MessageListStats>()

/** Rows that exist nowhere else: the phone's own cards, and input that the host has not confirmed. */
export const isIntrinsicProtectedRow = (row: RemoteMessage): boolean =>
  isLocalSystemCard(row) || (row.role === 'user' && !row.id)

export function messageListBudgetStats(rows: readonly RemoteMessage[]): MessageListStats {
  let stats = listStats.get(rows)
  if (!stats) {
    const bytes = rows.reduce((sum, row) => sum + estimateMessageBytes(row), 0)
    stats = { bytes, count: rows.length, hasIntrinsicProtectedRows: rows.some(isIntrinsicProtectedRow) }
    listStats.set(rows, stats)
  }
  return stats
}

/** About what a row takes in memory. */
export function estimateMessageBytes(row: RemoteMessage): number {
  let bytes = estimates.get(row)
  if (bytes === undefined) {
    bytes = MESSAGE_ESTIMATE_BASE_BYTES
    for (const value of [row.content, row.agentMeta, row.systemCardData]) {
      if (bytes < MESSAGE_ESTIMATE_MAX_BYTES) bytes += walk(value, MESSAGE_ESTIMATE_MAX_BYTES - bytes)
    }
    estimates.set(row, bytes)
  }
  return bytes
}

/** Without recursion and never further than `limit`: rows come from outside, as deep and as large as they like. */
function walk(root: unknown, limit: number): number {
  if (root === null || root === undefined) return 0
  const seen = new Set<object>()
  const left: unknown[] = [root]
  let bytes = 0
  while (left.length > 0 && bytes < limit) {
    const value = left.pop()
    if (typeof value === 'string') bytes += 2 * value.length
    else if (typeof value === 'number' || typeof value === 'boolean') bytes += 16
    else if (typeof value !== 'object' || value === null) bytes += 8
    else if (!seen.has(value)) {
      seen.add(value)
      if (Array.isArray(value)) {
        bytes += 24 + 8 * value.length
        if (bytes < limit) for (let at = value.length - 1; at >= 0; at--) left.push(value[at])
      } else {
        bytes += 32
        for (const [key, member] of Object.entries(value)) {
          bytes += 16 + 2 * key.length
          if (bytes >= limit) break
          left.push(member)
        }
      }
    }
  }
  return Math.min(bytes, limit)
}
