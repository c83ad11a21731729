import { asRecord, readFlag, readNumber, readText } from '@/lib/read-record'
import type { CodexBucketTable } from './codex-buckets'
import { type QuotaLevel, resetTimeLevel, willLeaveQuotaUnused } from './quota-levels'

const WEEK_MS = 604_800_000

/** One of the accounts that serve a provider together. */
export interface SubscriptionAccount {
  id: string
  identity?: string
  /** Taken out of use by its owner. */
  paused: boolean
  status: string
  running: number
  limit: number
  plan: string | null
  usage?: { codex?: { buckets?: CodexBucketTable }; claude?: unknown }
}
export interface SubscriptionAccountsReply {
  providerId: string
  /** Whether the computer has a pool of accounts for the provider at all. */
  configured: boolean
  /** The account of the task that was asked about; missing is not the same as none. */
  boundAccountId?: string | null
  accounts: SubscriptionAccount[]
}

/** The answer of a computer, or null for one that says something else than it was asked. */
export function readSubscriptionAccounts(value: unknown, providerId: string): SubscriptionAccountsReply | null {
  const reply = asRecord(value)
  const configured = readFlag(reply?.configured)
  if (!reply || reply.providerId !== providerId || configured === null || !Array.isArray(reply.accounts)) return null
  return {
    providerId,
    configured,
    ...(Object.hasOwn(reply, 'boundAccountId') && { boundAccountId: readText(reply.boundAccountId) }),
    // One odd account costs its own place only.
    accounts: reply.accounts.flatMap((account) => readAccount(account) ?? []),
  }
}

function readAccount(value: unknown): SubscriptionAccount | null {
  const account = asRecord(value)
  const id = readText(account?.id)
  if (!account || !id) return null
  const identity = readText(account.identity)
  const usage = asRecord(account.usage)
  return {
    id,
    ...(identity !== null && { identity }),
    paused: account.paused === true,
    status: readText(account.status) ?? '',
    running: readNumber(account.running) ?? 0,
    limit: readNumber(account.limit) ?? 0,
    plan: readText(account.plan),
    ...(usage && { usage: { codex: asRecord(usage.codex) ?? undefined, claude: usage.claude } }),
  }
}

export type SelectableAccount = SubscriptionAccount | 'no single account' | 'not configured'

/** The account that a task works on, or that the next one would surely take. */
export function selectableSubscriptionAccount(reply: SubscriptionAccountsReply, isOfTask = false): SelectableAccount {
  const { configured, boundAccountId, accounts } = reply
  if (!configured) return 'not configured'
  if (isOfTask && boundAccountId === undefined) return 'no single account'
  if (boundAccountId) return accounts.find(({ id }) => id === boundAccountId) ?? 'no single account'
  const free = accounts.filter(({ paused, status, running, limit }) => !paused && status === 'ready' && running < limit)
  return free.length === 1 && free[0]?.identity?.trim() ? free[0] : 'no single account'
}

/** Whose quotas count together. */
export function subscriptionQuotaAccounts({ boundAccountId, accounts }: SubscriptionAccountsReply) {
  return accounts.filter(({ id, paused, status }) =>
    boundAccountId ? id === boundAccountId : !paused && (status === 'ready' || status === 'limited'),
  )
}

export interface SubscriptionQuotaMember {
  /** Whole percent; null when it is not known. */
  remaining: number | null
  resetLevel: QuotaLevel
  /** Quota would go to waste at a reset that is near. */
  resetSoon: boolean
}
export interface SubscriptionQuotaOverview {
  members: SubscriptionQuotaMember[]
  nextResetIndex: number | null
  reset: { remaining: number | null; level: QuotaLevel; time: string } | null
  /** Every account weighs the same; null as long as one of them is not known. */
  average: number | null
  resetSoonCount: number
}
interface Quota {
  remaining?: number | null
  /** Seconds since the epoch. */
  resetsAt?: number | null
}

export function subscriptionQuotaOverview(quotas: readonly Quota[], now: number): SubscriptionQuotaOverview {
  const members = quotas.map((quota) => memberOf(quota, now))
  const soon = members.flatMap(({ resetSoon }, index) => (resetSoon ? [index] : []))
  const resetOf = (index: number) => quotas[index]?.resetsAt ?? 0
  const nextResetIndex =
    soon.length === 0 ? null : soon.reduce((first, index) => (resetOf(index) < resetOf(first) ? index : first))
  const next = nextResetIndex === null ? undefined : members[nextResetIndex]
  const known = members.flatMap(({ remaining }) => remaining ?? [])
  return {
    members,
    nextResetIndex,
    reset:
      next && nextResetIndex !== null
        ? { remaining: next.remaining, level: next.resetLevel, time: timeText(resetOf(nextResetIndex) * 1_000 - now) }
        : null,
    average:
      members.length > 0 && known.length === members.length
        ? Math.round(known.reduce((sum, remaining) => sum + remaining, 0) / known.length)
        : null,
    resetSoonCount: soon.length,
  }
}

function memberOf({ remaining, resetsAt }: Quota, now: number): SubscriptionQuotaMember {
  const seconds = readNumber(resetsAt, Number.MIN_VALUE)
  const left = seconds === null ? 0 : seconds * 1_000 - now
  const given = readNumber(remaining)
  // What was left before a reset says nothing about now.
  const isKnown = given !== null && (seconds === null || left > 0)
  const known = isKnown ? Math.round(Math.min(100, Math.max(0, given))) : null
  const goesUnused =
    known !== null && willLeaveQuotaUnused({ usedPercent: 100 - known, windowMs: WEEK_MS, leftMs: left })
  const resetLevel = resetTimeLevel(left, goesUnused)
  return { remaining: known, resetLevel, resetSoon: resetLevel !== 'normal' }
}

/** Full hours; minutes only when there are none. */
function timeText(leftMs: number): string {
  const hours = Math.floor(leftMs / 3_600_000)
  return hours > 0 ? `${hours}h` : `${Math.max(1, Math.ceil(leftMs / 60_000))}m`
}
