import type { RegistryProvider } from 'model-providers/provider-registry'
import { getCachedDeviceProviders } from '@/device-link/provider/device-providers'
import { getCachedProviderShareCatalogs } from '@/device-link/provider/provider-share-cache'

/** The providers from which an agent draws: those of its task's computer, of another one, or a shared one. */
export function providersOfAgent(hostDeviceId: string, agentDeviceId: string | null): readonly RegistryProvider[] {
  const shares = getCachedProviderShareCatalogs(hostDeviceId)
  const share = shares?.find((entry) => entry.agentDeviceId === agentDeviceId)
  return (share ? share.payload : getCachedDeviceProviders(agentDeviceId ?? hostDeviceId))?.providers ?? []
}
