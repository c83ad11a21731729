import { useEffect, useReducer } from 'react'
import { PROVIDER_SHARE_RECEIVED_CATALOGS_CHANNEL } from '@/device-link/provider/catalogs/received-provider-shares'
import { useDeviceLinkOperations, useDeviceLinkState } from '@/device-link/provider/device-link-context'
import {
  evictProviderShareCatalogs,
  getCachedProviderShareCatalogs,
  isProviderShareCatalogComplete,
  refreshProviderShareCatalogs,
  subscribeProviderShareCatalogs,
} from '@/device-link/provider/provider-share-cache'

/** Logos have grown since the first version; computers send the new kinds only to those who know them. */
const REQUEST = { capabilities: ['provider-logo-kinds-v2'] }
const NONE: never[] = []
const readVersions = new Map<string, number>()

/** The provider that others share with the user, as the computer received them. */
export function useProviderShares(deviceId: string | undefined, enabled: boolean) {
  const { invoke } = useDeviceLinkOperations()
  const { connectionEpoch, version, isOnline } = useDeviceLinkState((link) => ({
    connectionEpoch: link.connectionEpoch,
    version: (deviceId && link.providerShareCatalogVersions.get(deviceId)) || 0,
    isOnline: deviceId !== undefined && link.getConnectionState(deviceId).status === 'online',
  }))
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another connection or version is another answer
  useEffect(() => {
    if (!enabled || !isOnline || !deviceId) return undefined
    // What was withdrawn goes at once, not with the next answer.
    if ((readVersions.get(deviceId) ?? version) !== version) evictProviderShareCatalogs(deviceId)
    readVersions.set(deviceId, version)
    const end = subscribeProviderShareCatalogs(deviceId, drawAgain)
    const read = () => invoke(deviceId, PROVIDER_SHARE_RECEIVED_CATALOGS_CHANNEL, [REQUEST])
    refreshProviderShareCatalogs(deviceId, read).catch(() => undefined)
    return end
  }, [enabled, isOnline, deviceId, connectionEpoch, version, invoke])

  const shares = (enabled && deviceId && getCachedProviderShareCatalogs(deviceId)) || NONE
  const isLoaded = shares !== NONE && deviceId !== undefined && isProviderShareCatalogComplete(deviceId) !== false
  return { shares, loaded: isLoaded }
}
