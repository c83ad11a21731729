import { asRecord, readInteger, readText } from '@/lib/read-record'
import type { ReceivedNotification } from '@/platform/notifications/notifications-types'

/** How many of the account's tasks wait, run, or have ended unseen, as the cloud counts them. */
export interface TaskBadgeSnapshot {
  schemaVersion: 1
  accountId: string
  /** False when not every computer has been heard. */
  complete: boolean
  /** Decimal digits; a higher number is newer. */
  version: string
  waitingCount: number
  unreadCount: number
  runningCount: number
  /** Those that wait or have not been seen. */
  badgeCount: number
}

const COUNTS = ['waitingCount', 'unreadCount', 'runningCount', 'badgeCount'] as const

/** Null for a snapshot of another account, and for one that contradicts itself. */
export function parseTaskBadgeSnapshot(value: unknown, accountId: string): TaskBadgeSnapshot | null {
  const record = asRecord(value)
  if (record?.schemaVersion !== 1 || record.accountId !== accountId || typeof record.complete !== 'boolean') return null
  if (!/^(0|[1-9]\d*)$/.test(readText(record.version) ?? '')) return null
  if (COUNTS.some((name) => readInteger(record[name], 0) === null)) return null
  const snapshot = record as unknown as TaskBadgeSnapshot
  return snapshot.badgeCount === snapshot.waitingCount + snapshot.unreadCount ? snapshot : null
}

export function readNotificationTaskBadge({ request }: ReceivedNotification, accountId: string) {
  const payloads = [request.content.data, asRecord(request.trigger)?.payload].map(asRecord)
  for (const payload of payloads) {
    const snapshot = parseTaskBadgeSnapshot(payload?.taskActivity, accountId)
    if (snapshot) return snapshot
  }
  return null
}

/** Without leading zeros, a longer number is the higher one. */
export const isOlderVersion = (version: string, than: string): boolean =>
  version.length === than.length ? version < than : version.length < than.length
