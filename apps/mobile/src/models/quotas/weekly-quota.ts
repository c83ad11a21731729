import type { OpenRecord } from 'tamber-shared/records'
import { asRecord, readName, readNumber } from '@/lib/read-record'
import { type CodexBucketTable, type CodexRateLimitSnapshot, matchCodexBucketForModel } from './codex-buckets'

/** The subscriptions whose weekly quota a computer can tell. */
export type QuotaSource = 'codex' | 'claude' | 'xai'

export interface WeeklyQuota {
  /** Whole percent. */
  remaining: number
  /** Seconds since the epoch. */
  resetsAt: number | null
  windowMinutes: number | null
}

const WEEK_MINUTES = 10_080
const FRESH_MS = 1_800_000

/** What is read of a provider; computers of other versions may send it otherwise. */
export interface QuotaProvider {
  id: string
  connected?: boolean
  suspended?: boolean
  source?: unknown
  auth?: unknown
  access?: unknown
  openAiAccount?: unknown
  subscriptionAccount?: unknown
}

/** Whose subscription a provider draws on; null for one that is paid by use, signed out or out of order. */
export function mobileQuotaSource(provider: QuotaProvider): QuotaSource | null {
  const { id, connected, suspended, source, openAiAccount, access } = provider
  const auth = asRecord(provider.auth)
  const accessKind = asRecord(access)?.kind
  const hasQuota =
    connected &&
    !suspended &&
    !asRecord(openAiAccount)?.reconnectRequired &&
    auth?.method === 'oauth' &&
    (access == null || accessKind === 'subscription')
  if (!hasQuota) return null
  if (id === 'openai' || auth.native === 'codex') return 'codex'
  if (auth.native === 'claude' || auth.native === 'xai') return auth.native
  if (source !== 'builtin') return null
  return id === 'anthropic' ? 'claude' : id === 'xai' ? 'xai' : null
}

/** What is left of the week, as far as the report still tells; null when it doesn't. */
export function mobileWeeklyQuota(
  source: QuotaSource,
  raw: unknown,
  now: number,
  modelId?: string,
): WeeklyQuota | null {
  const report: OpenRecord = asRecord(raw) ?? {}
  const window = weekOf(source, report, now, modelId)
  const used = readNumber(window?.used)
  if (!window || used === null) return null
  const resetsAt = readNumber(window.resetsAt, Number.MIN_VALUE)
  if (resetsAt !== null && resetsAt * 1_000 <= now) return null
  const remaining = Math.round(Math.min(100, Math.max(0, 100 - used)))
  return { remaining, resetsAt, windowMinutes: source === 'xai' ? null : WEEK_MINUTES }
}

function weekOf(source: QuotaSource, report: OpenRecord, now: number, modelId?: string) {
  if (source === 'codex') {
    const bucket = matchCodexBucketForModel(codexTableOf(report), modelId, now)
    const windows = [bucket?.primary, bucket?.secondary].map(asRecord)
    const week = windows.find((window) => window?.windowMinutes === WEEK_MINUTES)
    return week && { used: week.usedPercent, resetsAt: week.resetsAt }
  }
  if (source === 'claude') {
    const week = asRecord(report.sevenDay)
    return week && { used: week.utilization, resetsAt: week.resetsAt }
  }
  const updatedAt = readNumber(report.updatedAt, Number.MIN_VALUE)
  const isFresh = updatedAt !== null && now - updatedAt <= FRESH_MS
  return isFresh ? { used: report.creditUsagePercent, resetsAt: report.resetsAt } : null
}

/** The account's limits by their ids; older reports have a single one. */
export function codexTableOf(report: OpenRecord): CodexBucketTable | null {
  const only = asRecord(report.rateLimits) as CodexRateLimitSnapshot | null
  if (!only) return null
  const table = asRecord(report.rateLimitsByLimitId) as CodexBucketTable | null
  return table ?? { [readName(only.limitId) ?? 'codex']: only }
}
