import { asRecord, readFitting, readNumber, readText, type UnknownRecord } from '@/lib/read-record'

export interface RateLimitWindow {
  usedPercent?: number
  windowMinutes?: number
  /** Seconds since the epoch. */
  resetsAt?: number
}
/** What limits a family of models, or all models of an account. */
export interface CodexRateLimitSnapshot extends UnknownRecord {
  limitId?: string
  /** The family of models that it is about. */
  limitName?: string
  primary?: RateLimitWindow
  secondary?: RateLimitWindow
}
export type CodexBucketTable = Record<string, CodexRateLimitSnapshot>

export const CODEX_DEFAULT_LIMIT_BUCKET = '__default__'
export const UNSAFE_BUCKET_KEYS: ReadonlySet<string> = new Set(['__proto__', 'constructor', 'prototype'])
/** They stand for any model. */
export const GENERIC_BUCKET_KEYS_BY_PRIORITY: readonly string[] = ['codex', CODEX_DEFAULT_LIMIT_BUCKET]
export const GENERIC_BUCKET_KEYS: ReadonlySet<string> = new Set(GENERIC_BUCKET_KEYS_BY_PRIORITY)
export const STALE_BUCKET_GRACE_MS = 86_400_000

const tokenOf = (text: unknown): string => (readText(text) ?? '').toLowerCase().replace(/[^a-z0-9]/g, '')

function readBucketTable(value: unknown): CodexBucketTable | null {
  const entries = Object.entries(asRecord(value) ?? {}).flatMap(([key, bucket]) => {
    const record = UNSAFE_BUCKET_KEYS.has(key) ? null : asRecord(bucket)
    return record ? [[key, record as CodexRateLimitSnapshot] as const] : []
  })
  return entries.length > 0 ? Object.fromEntries(entries) : null
}

export function codexLimitBucketKey(snapshot: CodexRateLimitSnapshot | null | undefined): string {
  const id = readText(snapshot?.limitId)
  return id && !UNSAFE_BUCKET_KEYS.has(id) ? id : CODEX_DEFAULT_LIMIT_BUCKET
}

/** When nobody can have looked at the bucket for a day; null for one whose resets aren't all known. */
function staleAt(bucket: CodexRateLimitSnapshot): number | null {
  const windows = readFitting([bucket.primary, bucket.secondary], asRecord)
  const resets = windows.map(({ resetsAt }) => readNumber(resetsAt, Number.MIN_VALUE))
  if (resets.length === 0 || resets.includes(null)) return null
  return Math.max(...(resets as number[])) * 1_000 + STALE_BUCKET_GRACE_MS
}

export function isCodexBucketStale(bucket: CodexRateLimitSnapshot | null | undefined, now: number): boolean {
  if (!bucket) return true
  const at = staleAt(bucket)
  return at !== null && at < now
}

/** The bucket that speaks for a model: the one that names it best, else one for all models, never one for others. */
export function matchCodexBucketForModel(
  table: CodexBucketTable | null | undefined,
  modelId?: string,
  now = Date.now(),
): CodexRateLimitSnapshot | null {
  const fresh = Object.entries(table ?? {}).filter(([, bucket]) => !isCodexBucketStale(bucket, now))
  const model = tokenOf(modelId)
  let best: { bucket: CodexRateLimitSnapshot; length: number } | null = null
  for (const [, bucket] of fresh) {
    const name = tokenOf(bucket.limitName)
    if (!model || !name) continue
    if (name === model) return bucket
    if (model.includes(name) && name.length > (best?.length ?? 0)) best = { bucket, length: name.length }
  }
  if (best) return best.bucket
  for (const key of GENERIC_BUCKET_KEYS_BY_PRIORITY) {
    const generic = fresh.find(([name]) => name === key)
    if (generic) return generic[1]
  }
  return null
}

interface BucketSources {
  /** The table of the account's limits. */
  byLimitId?: unknown
  /** Another one, which some reports of use carry. */
  appServerBuckets?: unknown
}

export const resolveCodexBucketTable = ({ byLimitId, appServerBuckets }: BucketSources): CodexBucketTable | null =>
  readBucketTable(byLimitId) ?? readBucketTable(appServerBuckets)

interface CodexUsageSources<Fallback> extends BucketSources {
  fallback?: Fallback
  modelId?: string
  nowMs?: number
}
export function selectCodexUsageForModel<Fallback = never>(
  sources: CodexUsageSources<Fallback>,
): CodexRateLimitSnapshot | Fallback | null {
  const table = resolveCodexBucketTable(sources)
  return table ? matchCodexBucketForModel(table, sources.modelId, sources.nowMs) : (sources.fallback ?? null)
}

/** When the next bucket drops out of view. */
export function nextCodexBucketStaleAtMs(table: unknown, now: number): number | null {
  const ends = Object.values(readBucketTable(table) ?? {}).flatMap((bucket) => staleAt(bucket) ?? [])
  const coming = ends.filter((at) => at >= now)
  return coming.length > 0 ? Math.min(...coming) : null
}
