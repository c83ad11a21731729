/*
 * Finds out which account a task works on, asks the computer for its usage and brings the
 * differing replies into one shape. The session's family picks the reader: Codex, ChatGPT through
 * another agent, Claude, xAI or the gateway. Each starts from an empty usage and adds only what it
 * can read, so missing figures leave empty lists. Percentages used become percentages left, and
 * windows already reset are dropped. Failed calls reject to the caller, except where the default
 * Codex account has an older call to fall back on.
 */
import { isCodexGatewayWireModel } from 'model-providers/model-categories'
import { asRecord, readFlag, readNumber, readOneOf, readText, readTrimmed, type UnknownRecord } from '@/lib/read-record'
import { type CodexRateLimitSnapshot, selectCodexUsageForModel } from '../quotas/codex-buckets'
import type {
  AccountUsageAmount,
  AccountUsageCredits,
  AccountUsageWindow,
  SessionMenuAccountUsage,
} from './account-usage'
import { matchScopedWindowForModel } from './claude-model-limits'
import {
  accountFamily,
  isElsewhere,
  modelOf,
  namedAccount,
  providerIdOf,
  readDefaultClaudeRoute,
  SUBSCRIPTION_USAGE_SOURCES,
  sessionSubscriptionFamily,
  shouldFallbackToLegacyCodexUsage,
  type UsageProvider,
  type UsageSession,
} from './session-subscription'

/**
 * Thirty minutes in milliseconds; a figure of exactly that age still counts as current.
 */
export const XAI_USAGE_STALE_MS = 1_800_000
const WEEK_MINUTES = 10_080
const GATEWAY = 'zq'

/** The computer that holds the account. */
export interface AccountUsageReader {
  getClaudeSessionRoute(sessionId: string): Promise<unknown>
  getCodexRateLimits(providerId?: string): Promise<unknown>
  getAccountUsage(agent: 'codex' | 'claude-code', providerId?: string): Promise<unknown>
  getSubscriptionUsage(provider: 'claude' | 'xai', providerId?: string): Promise<unknown>
}

/**
 * Makes new arrays on each call, so no two results share a list.
 */
const emptyUsage = (source: SessionMenuAccountUsage['source']): SessionMenuAccountUsage => ({
  ...{ source, plan: null, updatedAt: null, windows: [], amounts: [] },
})
export const unavailableSessionMenuAccountUsage = () => emptyUsage('unavailable')

/** What is left of the account on which a task works. Fails as the computer does. */
export async function readSessionMenuAccountUsage(
  session: UsageSession,
  reader: AccountUsageReader,
  provider?: UsageProvider | null,
): Promise<SessionMenuAccountUsage> {
  // Comes first, so that the reader is asked nothing for such a session.
  if (isElsewhere(session)) return unavailableSessionMenuAccountUsage()
  // Awaited before the switch because the family depends on the route, and the gateway check
  // further down uses it again.
  const route = await readDefaultClaudeRoute(session, reader)
  switch (sessionSubscriptionFamily(session, provider, route)) {
    case 'codex':
      return session.agentKind === 'codex'
        ? readCodexAccount(session, reader)
        : readChatgptBridgeAccount(session, reader)
    case 'claude':
      return readClaudeAccount(session, reader)
    case 'xai':
      return readXaiAccount(session, reader)
    case null: {
      const providerId = providerIdOf(session)
      // With no provider named, the route or the kind of model must show that the gateway is
      // meant.
      const isUnnamedGateway =
        route === 'gateway' || (session.agentKind === 'codex' && isCodexGatewayWireModel(modelOf(session)))
      if (providerId === GATEWAY || (providerId === null && isUnnamedGateway)) return readGatewayAccount(reader)
      // A named provider that belongs to no account family is paid by key; with no provider, or
      // one of such a family, nothing can be told.
      return emptyUsage(providerId === null || accountFamily(providerId, provider) ? 'unavailable' : 'api')
    }
  }
}

async function readGatewayAccount(reader: AccountUsageReader): Promise<SessionMenuAccountUsage> {
  const reply = asRecord(await reader.getAccountUsage('claude-code'))
  const usage = { ...emptyUsage('gateway'), updatedAt: readNumber(reply?.fetchedAt) }
  const currency = readOneOf(reply?.currency, ['CNY', 'USD'])
  // An amount cannot be shown without its currency, so only the time of the figures is kept.
  if (!currency) return usage
  const amounts: AccountUsageAmount[] = []
  const [spend, limit] = [readNumber(reply?.spend, 0), readNumber(reply?.maxBudget, Number.MIN_VALUE)]
  const today = readNumber(reply?.todaySpend, 0)
  // The cycle needs both the spend and a budget, since it is shown as one against the other;
  // today's spend stands by itself.
  if (spend !== null && limit !== null) amounts.push({ id: 'cycle', amount: spend, limit, currency })
  if (today !== null) amounts.push({ id: 'today', amount: today, currency })
  return { ...usage, amounts }
}

async function readClaudeAccount(session: UsageSession, reader: AccountUsageReader): Promise<SessionMenuAccountUsage> {
  const reply = asRecord(await reader.getSubscriptionUsage('claude', providerIdOf(session) ?? undefined))
  // Taken after the reply, so that a window which ended during the wait is dropped as well.
  const now = Date.now()
  const scoped = matchScopedWindowForModel(reply?.scoped, session.model)
  const scopedLabel = readText(scoped?.modelDisplayName)
  // Gives a list of one window or none, ready to be spread; an absent part has no utilization and
  // so yields none.
  const window = (id: string, minutes: number, part: unknown, modelLabel?: string | null) => {
    const record = asRecord(part)
    return usageWindow({ id, minutes, used: record?.utilization, resetsAt: record?.resetsAt, modelLabel }, now)
  }
  return {
    ...emptyUsage('claude'),
    plan: readTrimmed(reply?.subscriptionType),
    updatedAt: readNumber(reply?.updatedAt),
    windows: [
      ...window('five-hour', 300, reply?.fiveHour),
      ...window('seven-day', WEEK_MINUTES, reply?.sevenDay),
      ...(scopedLabel === null ? [] : window('model:seven-day', WEEK_MINUTES, scoped, scopedLabel)),
    ],
  }
}

async function readXaiAccount(session: UsageSession, reader: AccountUsageReader): Promise<SessionMenuAccountUsage> {
  const reply = asRecord(await reader.getSubscriptionUsage('xai', providerIdOf(session) ?? undefined))
  const usage = {
    ...emptyUsage('xai'),
    plan: readTrimmed(reply?.planLabel),
    updatedAt: readNumber(reply?.updatedAt),
  }
  // An outdated reply keeps its plan and time, but its percentage and balance are not shown.
  if (!reply || !isXaiWeeklyUsageCurrent(reply, Date.now())) return usage
  const balance = readNumber(reply.prepaidBalance, Number.MIN_VALUE)
  // The check above has already turned away a reply without this percentage, so the 0 is there for
  // the type alone.
  const remainingPercent = leftOf(readNumber(reply.creditUsagePercent) ?? 0)
  return {
    ...usage,
    windows: [{ id: 'week', minutes: WEEK_MINUTES, remainingPercent, resetsAt: readNumber(reply.resetsAt) }],
    amounts: balance === null ? [] : [{ id: 'balance', amount: balance, currency: 'USD' }],
  }
}

/** The week's figure is old, or of the week before. */
export function isXaiWeeklyUsageCurrent(usage: UnknownRecord | null | undefined, now: number): boolean {
  const updatedAt = readNumber(usage?.updatedAt, Number.MIN_VALUE)
  // Both the percentage and the time of the update are required; a missing reset, by contrast,
  // does not make the figure outdated.
  if (readNumber(usage?.creditUsagePercent) === null || updatedAt === null) return false
  const resetsAt = readNumber(usage?.resetsAt, Number.MIN_VALUE)
  return now - updatedAt <= XAI_USAGE_STALE_MS && (resetsAt === null || now < resetsAt * 1_000)
}

async function readCodexAccount(session: UsageSession, reader: AccountUsageReader): Promise<SessionMenuAccountUsage> {
  // A list to be spread as arguments: empty for the default account, which the catch below relies
  // on.
  const account = namedAccount(session)
  // Filled step by step. The fallback replaces `limits` and `further`, while what else was read
  // before the failure stays.
  const read: CodexReport = { limits: null, accountOnly: true }
  try {
    const reply = asRecord(await reader.getCodexRateLimits(...account))
    read.limits = asRecord(reply?.rateLimits)
    read.byLimitId = reply?.rateLimitsByLimitId
    const owner = asRecord(reply?.account)
    // Thrown inside the try, so that the catch decides about it just as about a failed call.
    if (!owner) throw new Error('rate limits without an account')
    read.plan = readText(owner.planType)
    read.fetchedAt = Date.now()
    const usage = asRecord(await reader.getAccountUsage('codex', ...account))
    read.further = [usage, ...Object.values(asRecord(usage?.appServerBuckets) ?? {})]
  } catch (error) {
    // The older call names no provider, so for a named account it could tell of another one; there
    // the error is passed on.
    if (account.length > 0 || !shouldFallbackToLegacyCodexUsage(error)) throw error
    read.limits = asRecord(await reader.getAccountUsage('codex'))
    read.further = []
  }
  return projectCodexAccount(session, read)
}

/** A ChatGPT model that another agent uses: only the account's own web page tells of it. */
async function readChatgptBridgeAccount(session: UsageSession, reader: AccountUsageReader) {
  const reply = asRecord(await reader.getAccountUsage('codex', ...namedAccount(session)))
  // The web snapshot is preferred; the reply itself serves only if it came from the web. Otherwise
  // the limits are null.
  const limits = asRecord(reply?.webSnapshot) ?? (reply?.source === 'openai-web' ? reply : null)
  return projectCodexAccount(session, { limits, accountOnly: false })
}

interface CodexReport {
  limits: UnknownRecord | null
  byLimitId?: unknown
  plan?: string | null
  fetchedAt?: number
  /** Where credits may be told of, too. */
  further?: unknown[]
  accountOnly: boolean
}

/**
 * Joins the general bucket and the one for the session's model into one usage, for both ways of
 * reading above.
 */
function projectCodexAccount(session: UsageSession, report: CodexReport): SessionMenuAccountUsage {
  const { limits, byLimitId, plan = null, fetchedAt = null, further = [], accountOnly } = report
  const now = Date.now()
  const sources = { fallback: limits, byLimitId, appServerBuckets: limits?.appServerBuckets, nowMs: now }
  const modelId = modelOf(session)
  const general = selectCodexUsageForModel(sources)
  const own = selectCodexUsageForModel({ ...sources, modelId })
  // Both selections may return the same object; the set keeps it once, so that its windows are not
  // listed twice.
  const buckets = [...new Set([general, own])].filter((bucket) => bucket !== null)
  // Each bucket's own time comes first, then that of the limits, then that of the fetch. The
  // earliest of them is reported, so the usage never looks fresher than its oldest bucket.
  const times = buckets.flatMap((bucket) => readNumber(bucket.updatedAt ?? limits?.updatedAt ?? fetchedAt) ?? [])
  // The order is the priority: the first record that tells of credits is used, and the others are
  // not merged in.
  const credits = codexCredits([...buckets, limits, ...further])
  return {
    ...emptyUsage(SUBSCRIPTION_USAGE_SOURCES.codex),
    accountOnly,
    plan: readText(own?.planType) ?? plan,
    updatedAt: times.length > 0 ? Math.min(...times) : fetchedAt,
    windows: buckets.flatMap((bucket) => codexWindows(bucket, bucket === general ? null : modelId, now)),
    ...(credits && { credits }),
  }
}

/** The windows of a bucket; `modelId` when it limits that model alone. */
function codexWindows(bucket: CodexRateLimitSnapshot | UnknownRecord, modelId: string | null, now: number) {
  // A model's bucket without a name of its own is labelled with the model's id.
  const modelLabel = modelId === null ? null : (readText(bucket.limitName) ?? modelId)
  return ['primary', 'secondary'].flatMap((part) => {
    const window = asRecord(bucket[part])
    const minutes = readNumber(window?.windowMinutes)
    // The prefix keeps the ids apart when the general and the model's windows stand in one list.
    const id = modelId === null ? part : `model:${part}`
    return usageWindow({ id, minutes, used: window?.usedPercent, resetsAt: window?.resetsAt, modelLabel }, now)
  })
}

function codexCredits(records: unknown[]): AccountUsageCredits | null {
  // A record counts only if it has at least one of the two flags; a balance alone is passed over.
  const credits = records
    .map((record) => asRecord(asRecord(record)?.credits))
    .find((found) => readFlag(found?.hasCredits) !== null || readFlag(found?.unlimited) !== null)
  if (!credits) return null
  // The balance is text and may have commas: "1,234.50" becomes 1234.5. Empty text must not reach
  // Number, which would make it 0.
  const digits = readTrimmed(credits.balance)?.replaceAll(',', '')
  const balance = digits ? readNumber(Number(digits)) : null
  const status = statusOf()
  return balance === null && status === null ? null : { balance, status }
  // Unlimited outranks depleted. "available" is told only when no balance is known, since a known
  // balance says more by itself.
  function statusOf(): AccountUsageCredits['status'] {
    if (credits?.unlimited === true) return 'unlimited'
    if (credits?.hasCredits === false) return 'depleted'
    return credits?.hasCredits === true && balance === null ? 'available' : null
  }
}

/**
 * 30 used leaves 70; 120 used leaves 0 and not -20.
 */
const leftOf = (used: number): number => Math.min(100, Math.max(0, 100 - used))

interface WindowInput {
  id: string
  minutes: number | null
  used: unknown
  resetsAt: unknown
  modelLabel?: string | null
}
/** None for a window that says nothing, or that has begun anew since. */
function usageWindow({ id, minutes, used, resetsAt, modelLabel }: WindowInput, now: number): AccountUsageWindow[] {
  const [usedPercent, reset] = [readNumber(used), readNumber(resetsAt)]
  // A reset at exactly `now` counts as passed; a window without a reset is kept.
  if (usedPercent === null || (reset !== null && reset * 1_000 <= now)) return []
  const remainingPercent = leftOf(usedPercent)
  // The label is left out altogether when it is null or empty, as the field is optional and not
  // nullable.
  return [{ id, minutes, remainingPercent, resetsAt: reset, ...(modelLabel && { modelLabel }) }]
}
