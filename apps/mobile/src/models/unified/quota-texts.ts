/*
 * Puts quota figures into short localized texts: whose account a provider draws on, what is left
 * of a model's week, and how a group of accounts stands together. A quota with `members` is
 * handled as a pool, so `modelQuotaLabel` stays silent for it and `poolQuota` speaks instead.
 * `sourceQuota` asks for the pool first and falls back to the single figure. The time comes in as
 * `now`, so the countdowns of one text agree with each other.
 */
import type { RegistryProvider } from 'model-providers/provider-registry'
import { i18n } from '@/i18n/i18n'
import { type QuotaTimeUnit, quotaCountdown } from '../quotas/quota-levels'
import { subscriptionQuotaOverview } from '../quotas/subscription-accounts'
import type { MemberQuota, ProviderQuota } from '../quotas/use-model-quotas'
import { mobileWeeklyQuota } from '../quotas/weekly-quota'
import type { PoolQuota, SourceQuota } from './picker-types'

const unitLabel = (unit: QuotaTimeUnit) => i18n.t(`models.unified.timeUnit.${unit}`)
const remainingText = (percent: number) => i18n.t('session.menu.usage.remaining', { percent })
/**
 * Empty, null and false parts drop out, so an optional part leaves no stray separator:
 * `joined('2h', null, '40%')` gives `2h · 40%`.
 */
const joined = (...parts: (string | null | undefined | false)[]) => parts.filter(Boolean).join(' · ')

const countdown = ({ resetsAt, windowMinutes }: Pick<MemberQuota, 'resetsAt' | 'windowMinutes'>, now: number) =>
  quotaCountdown(resetsAt, now, unitLabel, windowMinutes)

/** Whose account a provider draws on, or how many share the work. */
export function accountLabel(
  quota: ProviderQuota | undefined,
  provider?: Pick<RegistryProvider, 'openAiAccount' | 'subscriptionAccount'>,
): string {
  if (quota?.members) return i18n.t('models.unified.accountCount', { count: quota.members.length })
  if (quota?.accountIdentity) return quota.accountIdentity
  // Null and undefined differ here: null says that no account is assigned, while undefined or an
  // empty identity falls through to what the provider itself reports.
  if (quota?.accountIdentity === null) return i18n.t('models.unified.accountUnassigned')
  const known = [provider?.openAiAccount?.identity, provider?.subscriptionAccount?.identity]
  return known.find((identity) => typeof identity === 'string' && identity.trim())?.trim() ?? ''
}

/** What is left of a model's week; a provider with several accounts says so in its heading instead. */
export function modelQuotaLabel(quota: ProviderQuota | undefined, modelId: string, now: number): string | null {
  const week = quota && !quota.members ? mobileWeeklyQuota(quota.source, quota.raw, now, modelId) : null
  // Null passes straight through when there is no weekly figure; a missing countdown leaves just
  // the percentage.
  return week && joined(countdown(week, now), `${week.remaining}%`)
}

export function poolQuota(quota: ProviderQuota | undefined, now: number): PoolQuota | undefined {
  if (!quota?.members) return undefined
  const { members } = quota
  const overview = subscriptionQuotaOverview(members, now)
  const { average, reset, nextResetIndex, resetSoonCount } = overview
  const summary =
    average === null
      ? i18n.t('models.unified.quotaUpdating')
      : i18n.t('models.unified.quotaAverage', { percent: average })
  const labels = members.map((member, index) => {
    // `overview.members` is read by the same index as `members`, so both must keep one order; an
    // account without a figure gets a dash.
    const { remaining = null, resetSoon = false } = overview.members[index] ?? {}
    return joined(
      member.accountIdentity || i18n.t('models.unified.accountFallback', { index: index + 1 }),
      remaining === null ? '—' : remainingText(remaining),
      resetSoon && i18n.t('models.unified.quotaResetSoon'),
      countdown(member, now),
    )
  })
  // Index 0 is a valid answer, hence the comparison with null instead of a truth test.
  const next = nextResetIndex === null ? undefined : members[nextResetIndex]
  const nextRemaining = nextResetIndex === null ? null : (overview.members[nextResetIndex]?.remaining ?? null)
  // Passing the literal `{time}` as the duration marks where the time belongs in the translated
  // sentence, so that the words before and after it can be drawn separately in any word order.
  const [before = '', after = ''] = i18n.t('models.unified.quotaResetIn', { duration: '{time}' }).split('{time}')
  return {
    ...(average === null ? {} : { remaining: average }),
    summary,
    ...(reset ? { reset } : {}),
    resetParts: [before, after],
    ...(next
      ? {
          resetDescription: joined(
            i18n.t('models.unified.quotaResetIn', { duration: countdown(next, now) }),
            nextRemaining !== null && remainingText(nextRemaining),
          ),
        }
      : {}),
    resetSoon: resetSoonCount > 0,
    members: labels.map((label, index) => ({ remaining: overview.members[index]?.remaining ?? undefined, label })),
    label: [
      summary,
      ...labels,
      i18n.t('models.unified.quotaAverageHint'),
      ...(resetSoonCount > 0 ? [i18n.t('models.unified.quotaResetHint')] : []),
    ].join('\n'),
  }
}

export function sourceQuota(quota: ProviderQuota | undefined, now: number): SourceQuota | undefined {
  const pool = poolQuota(quota, now)
  // Without members `pool` is undefined, so this return also covers a quota with no figure at all.
  // A remaining 0 goes on to get its label.
  if (pool || quota?.remaining === undefined) return pool
  const { remaining } = quota
  return {
    remaining,
    label: joined(countdown(quota, now) ?? i18n.t('session.menu.usage.week'), remainingText(remaining)),
  }
}
