import type { AccountFeature } from '@/auth/account-features'
import { clearPeerFileCaches } from './media/peer-file-cache'
import { resetAgentCapabilitiesCache } from './provider/catalogs/agent-capabilities-cache'
import { clearAllDeviceModelMeta } from './provider/device-model-meta'
import { clearAllDeviceProviders } from './provider/device-providers'
import { clearAllProviderShareCatalogs } from './provider/provider-share-cache'
import { revokedDevicesStore } from './provider/revoked-devices'
import { resetTaskTagCatalogCache } from './provider/task-tag-catalog'
import { resetDeviceResponsivenessTracking } from './provider/unresponsive-devices'

export const deviceLinkOfAccount: AccountFeature = {
  forget: [
    clearAllDeviceModelMeta,
    clearAllDeviceProviders,
    clearAllProviderShareCatalogs,
    resetTaskTagCatalogCache,
    resetAgentCapabilitiesCache,
    () => revokedDevicesStore.clearAll(),
    resetDeviceResponsivenessTracking,
  ],
  clear: [() => clearPeerFileCaches()],
}
