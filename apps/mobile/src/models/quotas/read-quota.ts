import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import { errorMessage } from '@/lib/coded-error'
import { asRecord, readTrimmed } from '@/lib/read-record'
import {
  readSubscriptionAccounts,
  type SubscriptionAccount,
  selectableSubscriptionAccount,
  subscriptionQuotaAccounts,
} from './subscription-accounts'
import type { QuotaSource } from './weekly-quota'

const ACCOUNTS = 'tamber:subscription-accounts'
const DEFAULT_PROVIDERS: Record<QuotaSource, string> = { codex: 'openai', claude: 'anthropic', xai: 'xai' }

/** One provider of one computer whose quota is read. */
export interface QuotaTarget {
  /** The provider. */
  id: string
  deviceId: string
  key: string
  source: QuotaSource
  /** Another account is another quota. */
  identity: unknown
}

/** What a computer reported of an account. */
export interface AccountQuota {
  source: QuotaSource
  raw: unknown
  /** Null: one of several, nobody knows which. Missing: the provider's own. */
  accountIdentity?: string | null
}
export interface StoredQuota extends AccountQuota {
  /** The accounts that serve the provider together. */
  members?: AccountQuota[]
}

export type QuotaInvoke = (deviceId: string, channel: string, args: unknown[]) => Promise<unknown>

/** Only these can be served by several accounts, and never those that somebody else lends. */
export const isPoolTarget = ({ id, source, deviceId }: Pick<QuotaTarget, 'id' | 'source' | 'deviceId'>): boolean =>
  !deviceId.startsWith('share:') && (source === 'claude' || source === 'codex') && DEFAULT_PROVIDERS[source] === id

/** Null for an answer that is no use; fails as the computer does. */
export async function readQuota(
  target: QuotaTarget,
  taskId: string | undefined,
  invoke: QuotaInvoke,
): Promise<StoredQuota | null> {
  const { id, deviceId, source } = target
  if (isPoolTarget(target)) {
    const pool = await readPool(target, taskId, invoke)
    if (pool !== 'none') return pool
  }
  const channel = source === 'codex' ? 'tamber:usage:codex-rate-limits' : `tamber:usage:${source}-subscription`
  const raw = await invoke(deviceId, channel, [id])
  const named = asRecord(raw)?.providerId ?? DEFAULT_PROVIDERS[source]
  return named === id ? { source, raw } : null
}

/** "none": the computer knows no accounts for the provider, and the older report holds. */
async function readPool(target: QuotaTarget, taskId: string | undefined, invoke: QuotaInvoke) {
  const { id, deviceId, source } = target
  const request = { action: 'read', providerId: id, ...(taskId && { taskId }) }
  let answer: unknown
  try {
    answer = await invoke(deviceId, ACCOUNTS, [request])
  } catch (error) {
    if (isAccountsRefused(error)) return 'none'
    throw error
  }
  if (answer == null) return 'none'
  const reply = readSubscriptionAccounts(answer, id)
  if (!reply) return null
  const selected = selectableSubscriptionAccount(reply, taskId !== undefined)
  if (selected === 'not configured') return 'none'
  const pool = subscriptionQuotaAccounts(reply)
  if (typeof selected === 'object' && (reply.boundAccountId || pool.length <= 1))
    return quotaOfAccount(selected, source)
  return { source, raw: null, accountIdentity: null, members: pool.map((account) => quotaOfAccount(account, source)) }
}

/** Older computers say so in a sentence alone. */
const isAccountsRefused = (error: unknown): boolean =>
  isChannelRefused(error) ||
  (remoteErrorCode(error) === null && errorMessage(error).includes(`channel '${ACCOUNTS}' not allowed remotely`))

function quotaOfAccount({ identity, plan, usage }: SubscriptionAccount, source: QuotaSource): AccountQuota {
  const accountIdentity = readTrimmed(identity)
  if (source === 'claude') return { source, raw: usage?.claude ?? null, accountIdentity }
  const buckets = usage?.codex?.buckets
  const raw = buckets && {
    account: { planType: plan },
    rateLimits: buckets.codex ?? Object.values(buckets)[0] ?? {},
    rateLimitsByLimitId: buckets,
  }
  return { source, raw: raw ?? null, accountIdentity }
}
