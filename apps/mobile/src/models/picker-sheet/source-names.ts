import { i18n } from '@/i18n/i18n'
import { type MobileProviderGroups, providerGroupEntryKey } from '../groups/provider-groups'
import { mobileProviderAccountTitle } from '../providers/provider-account-title'
import type { ProviderQuota } from '../quotas/use-model-quotas'
import type { PickerCatalog } from '../unified/picker-types'
import { accountLabel } from '../unified/quota-texts'

/** What is left of a provider's account; null stands for the computer that holds the task. */
export type QuotaOf = (deviceId: string | null, providerId: string) => ProviderQuota | undefined

type GroupSizes = Pick<MobileProviderGroups, 'sizes'>

function partsOf({ deviceId, providers }: PickerCatalog, providerId: string, quotaOf: QuotaOf, { sizes }: GroupSizes) {
  const found = providers.find(({ id }) => id === providerId)
  const account = accountLabel(quotaOf(deviceId, providerId), found) || null
  const count = sizes.get(providerGroupEntryKey(deviceId, providerId))
  return {
    provider: found ? mobileProviderAccountTitle(found, account) : providerId,
    group: count === undefined ? null : i18n.t('models.unified.groupBadge', { count }),
  }
}

/** A provider with whose account it is, and for how many computers it stands. */
export function providerLabel(...place: Parameters<typeof partsOf>): string {
  const { provider, group } = partsOf(...place)
  return group ? i18n.t('models.unified.providerGroup', { provider, group }) : provider
}

/** The same, with the computer where it isn't the task's own. */
export function sourceTitle(...place: Parameters<typeof partsOf>): string {
  const [{ deviceId, name: device }] = place
  if (deviceId === null) return providerLabel(...place)
  const { provider, group } = partsOf(...place)
  return group
    ? i18n.t('models.unified.remoteProviderGroup', { provider, device, group })
    : i18n.t('models.unified.remoteProvider', { provider, device })
}
