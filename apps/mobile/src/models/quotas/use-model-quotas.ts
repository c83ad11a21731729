import { useEffect, useMemo } from 'react'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { subscribeRemoteSubscriptionAccountsChanged } from '@/device-link/provider/push-listeners'
import { parseJson, readText } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { isProviderShareAgentDeviceId } from '../agents/agent-switch-intent'
import { QuotaWatch, type QuotaWatchOptions } from './quota-watch'
import { type AccountQuota, isPoolTarget, type QuotaTarget, type StoredQuota } from './read-quota'
import { mobileQuotaSource, mobileWeeklyQuota, type QuotaProvider, type WeeklyQuota } from './weekly-quota'

/** What is left of an account's week, as far as that is known, and the report that says it. */
export type MemberQuota = AccountQuota & Partial<WeeklyQuota>
export interface ProviderQuota extends MemberQuota {
  members?: MemberQuota[]
}
interface OtherComputer {
  deviceId: string
  providers: readonly QuotaProvider[]
  offline?: boolean
}

/** Providers of the present computer by their id, those of others by computer and id. */
const quotaKey = (deviceId: string, providerId: string, currentDeviceId: string): string =>
  deviceId === currentDeviceId ? providerId : JSON.stringify([deviceId, providerId])

function targetsOf(currentDeviceId: string, computers: readonly OtherComputer[]): QuotaTarget[] {
  const targets = new Map<string, QuotaTarget>()
  for (const { deviceId, providers } of computers) {
    for (const provider of providers) {
      const source = mobileQuotaSource(provider)
      if (!source) continue
      const key = quotaKey(deviceId, provider.id, currentDeviceId)
      const identity = provider.openAiAccount ?? provider.subscriptionAccount
      targets.set(key, { id: provider.id, deviceId, key, source, identity })
    }
  }
  return [...targets.values()]
}

/** One for each set of providers, however many places show them. */
const watches = new Map<string, QuotaWatch>()

function watchFor(binding: string, options: QuotaWatchOptions): QuotaWatch {
  const known = watches.get(binding)
  if (known) return known
  // Those that nobody looks at any more are of no use to anybody.
  for (const [key, watch] of watches) if (!watch.isFollowed) watches.delete(key)
  const watch = new QuotaWatch(options)
  watches.set(binding, watch)
  return watch
}

/**
 * What is left of the subscriptions of a computer and of the user's other ones, read while the picker wants it and the
 * app is before the user. `scope` is the JSON of a list whose second entry is the present computer.
 */
export function useMobileModelQuotas(
  scope: string,
  enabled: boolean,
  providers: readonly QuotaProvider[],
  otherComputers: readonly OtherComputer[] = [],
  taskId?: string,
) {
  const place = parseJson(scope)
  const [accountId, device] = Array.isArray(place) ? place : []
  const deviceId = readText(device) ?? ''
  const { status, connectionEpoch, invoke } = useDeviceLink(deviceId)
  const others = otherComputers.filter(
    (computer) => !computer.offline && !isProviderShareAgentDeviceId(computer.deviceId),
  )
  const targetText = JSON.stringify(targetsOf(deviceId, [{ deviceId, providers }, ...others]))
  const binding = JSON.stringify([accountId, deviceId, taskId ?? null, connectionEpoch, targetText])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the binding stands for all that it is made of
  const watch = useMemo(
    () =>
      watchFor(binding, {
        targets: JSON.parse(targetText) as QuotaTarget[],
        ...(taskId && { task: { id: taskId, deviceId } }),
        invoke: (target, channel, args) => invoke(target, channel, args, { background: true }),
        appState,
        onAccountsChanged: subscribeRemoteSubscriptionAccountsChanged,
      }),
    [binding, invoke],
  )
  const isWatching = enabled && status === 'online' && targetText !== '[]'
  useEffect(() => (isWatching ? watch.follow() : undefined), [watch, isWatching])

  const { values, now } = useStore(watch.figures)
  return useMemo(() => {
    const targets = JSON.parse(targetText) as QuotaTarget[]
    const defaults = targets.filter(isPoolTarget).map(({ key, source }): [string, StoredQuota] => [
      key,
      // Which account it will be is known only once the computer has told.
      { source, raw: null, accountIdentity: null },
    ])
    const stored = Object.entries({ ...Object.fromEntries(defaults), ...values })
    const quotas = Object.fromEntries(stored.map(([key, value]) => [key, toProviderQuota(value, now)]))
    const quotaOf = (ofDevice: string, providerId: string): ProviderQuota | undefined =>
      quotas[quotaKey(ofDevice, providerId, deviceId)]
    return { quotas, now, quotaOf }
  }, [targetText, values, now, deviceId])
}

const withWeek = <Quota extends AccountQuota>(quota: Quota, now: number) => ({
  ...quota,
  ...mobileWeeklyQuota(quota.source, quota.raw, now),
})
const toProviderQuota = ({ members, ...quota }: StoredQuota, now: number): ProviderQuota => ({
  ...withWeek(quota, now),
  ...(members && { members: members.map((member) => withWeek(member, now)) }),
})
