import { clearAllDeviceModelMeta } from '@/device-link/provider/device-model-meta'
import { clearAllDeviceProviders } from '@/device-link/provider/device-providers'
import { clearAllProviderShareCatalogs } from '@/device-link/provider/provider-share-cache'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { clearSessionScheduleIndexCache } from '@/device-link/provider/schedule-index-cache'
import { resetTaskTagCatalogCache } from '@/device-link/provider/task-tag-catalog'
import { resetDeviceResponsivenessTracking } from '@/device-link/provider/unresponsive-devices'
import { clearAccountMediaCache } from '@/files/account-media-cache'
import { clearPeerFileCaches } from '@/files/peer-file-cache'
import { clearSharedCopies } from '@/files/share-copy'
import { resetHomeViewedPriorityHold } from '@/home/data/list/priority-context'
import { clearHomeSessionPrCache } from '@/home/data/pull-requests/home-session-pr-cache'
import { clearCachedHomeListSnapshot } from '@/home/data/sync/home-list-snapshot'
import { resetAgentCapabilitiesCache } from '@/models/catalog/agent-capabilities-cache'
import { startPicture } from '@/platform/screen/start-picture'
import { clearRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import { discardComposerUploads } from '@/sessions/composer/attachments/use-composer-attachment-intake'
import { resetComposerPaletteCache } from '@/sessions/composer/palettes/palette-cache'
import { clearMobileChatHistoryStore } from '@/sessions/history-view/disk/chat-history-store'
import { clearHistoryDisk } from '@/sessions/history-view/disk/history-disk-authority'
import { clearCachedSessionMessages } from '@/sessions/history-view/disk/session-message-cache'
import { clearRemoteHistoryViews } from '@/sessions/history-view/reads/remote-history-views'
import { clearRateHistoryCache } from '@/sessions/presentation/figures/token-rate-cache'
import { clearMessageReadingPositions } from '@/sessions/store/messages/reading-positions'
import { clearAnalyticsConsent } from './analytics-consent'
import { getMobileAuthOwner, subscribeMobileAuthOwner } from './auth-owner'
import { stopMobileOxbowReporting } from './oxbow'

/**
 * What this run has read from the computers of one account. Two accounts may reach the same computer with different
 * rights, so none of it may outlive a change. A feature that keeps such a cache adds its line here.
 */
const caches: (() => void)[] = [
  clearAllDeviceModelMeta,
  clearAllDeviceProviders,
  clearAllProviderShareCatalogs,
  clearSessionScheduleIndexCache,
  resetTaskTagCatalogCache,
  resetAgentCapabilitiesCache,
  resetComposerPaletteCache,
  discardComposerUploads,
  clearRateHistoryCache,
  () => revokedDevicesStore.clearAll(),
  resetDeviceResponsivenessTracking,
  () => clearRemoteHistoryViews(),
  resetHomeViewedPriorityHold,
]

/** Until the returned function is called, each change of the account starts with empty caches. */
export function clearCachesWithAccount(): () => void {
  let { accountKey } = getMobileAuthOwner()
  return subscribeMobileAuthOwner(() => {
    const next = getMobileAuthOwner().accountKey
    if (next === accountKey) return
    accountKey = next
    startPicture.keepOnlyFor(next)
    for (const clear of caches) clear()
  })
}

/**
 * Everything that the phone stores of an account beside its credentials, cleared when the account's session ends. A
 * feature that keeps such data adds its line here.
 */
const stores: ((accountKey: string) => unknown)[] = [
  async () => {
    await stopMobileOxbowReporting()
    await clearAnalyticsConsent()
  },
  () => clearCachedSessionMessages(),
  () => clearMessageReadingPositions(),
  () => clearHistoryDisk(),
  () => clearMobileChatHistoryStore(),
  () => clearCachedHomeListSnapshot(),
  () => clearHomeSessionPrCache(),
  () => clearRemoteResourceCache(),
  clearAccountMediaCache,
  () => clearPeerFileCaches(),
  () => clearSharedCopies(),
]

/** Never fails: one store that cannot be cleared must not keep the others. */
export async function clearAccountData(accountKey: string): Promise<void> {
  await Promise.allSettled(stores.map(async (clear) => clear(accountKey)))
}
