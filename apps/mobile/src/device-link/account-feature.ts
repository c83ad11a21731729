/*
 * Ties the device link's remembered data to the account: it announces a session at the beginning
 * and lists what has to be emptied, with the in-memory style resets apart from the cached peer
 * files.
 */
import type { AccountFeature } from '@/auth/account-features'
import { clearPeerFileCaches } from './media/peer-file-cache'
import { resetAgentCapabilitiesCache } from './provider/catalogs/agent-capabilities-cache'
import { sessionConfirmed } from './provider/connection/session-confirmed'
import { clearAllDeviceModelMeta } from './provider/device-model-meta'
import { clearAllDeviceProviders } from './provider/device-providers'
import { clearAllProviderShareCatalogs } from './provider/provider-share-cache'
import { revokedDevicesStore } from './provider/revoked-devices'
import { resetTaskTagCatalogCache } from './provider/task-tag-catalog'
import { resetDeviceResponsivenessTracking } from './provider/unresponsive-devices'

/**
 * A new cache that holds data of one account has to be entered here too. The store's clearAll is
 * wrapped in a function so that it is called on its store.
 */
export const deviceLinkOfAccount: AccountFeature = {
  // Emits at once; nothing here waits for what the listeners start.
  begin: async () => sessionConfirmed.emit(),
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
