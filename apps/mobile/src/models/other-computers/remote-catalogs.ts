import { remoteInvocationModels } from 'model-providers/provider-lists'
import type { RegistryProvider } from 'model-providers/provider-registry'
import type { ProviderShareFavoriteSource } from 'tamber-shared/model-favorites'
import type { ProviderShareCatalogEntry } from '@/device-link/provider/catalogs/provider-share-catalogs'
import { i18n } from '@/i18n/i18n'
import { isProviderShareAgentDeviceId } from '../agents/agent-switch-intent'
import type { VisibilityOverrides } from '../providers/model-sections'

/** What another computer, or somebody's shared provider, offers to an agent of this one. */
export interface RemoteAgentCatalog {
  /** A computer, or "share:" and the share's id. */
  deviceId: string
  name: string
  status: 'ready' | 'loading' | 'error'
  offline?: true
  favoriteSource?: ProviderShareFavoriteSource
  providers: RegistryProvider[]
  modelVisibilityOverrides?: VisibilityOverrides
}

/** The providers that their computer opens to the user's other computers, with the models that it opens. */
export const remoteAgentProviders = (providers: readonly RegistryProvider[]): RegistryProvider[] =>
  providers.filter((provider) => provider.remoteInvocationEnabled === true).map(remoteInvocationModels)

interface ShareCatalogs {
  shares: readonly ProviderShareCatalogEntry[]
  /** The computer has named all of them. */
  loaded: boolean
  keepDeviceIds: readonly string[]
  /** Nothing but what is kept. */
  keepOnly?: boolean
}

export function providerShareRemoteCatalogs(input: ShareCatalogs): RemoteAgentCatalog[] {
  const { shares, loaded, keepDeviceIds, keepOnly } = input
  const names = shareNames(shares)
  const kept = new Set(keepDeviceIds.filter(isProviderShareAgentDeviceId))
  const catalogs = new Map<string, RemoteAgentCatalog>()
  for (const share of shares) {
    const { agentDeviceId: deviceId, payload, favoriteSource } = share
    if (catalogs.has(deviceId)) continue
    const isOnline =
      share.status === 'active' && (share.hostOnline || (payload?.providerContinuity?.remainingMs ?? 0) > 0)
    if (!kept.has(deviceId) && (keepOnly || !isOnline)) continue
    const providers = remoteAgentProviders(payload?.providers ?? []).filter(({ id }) => id === share.providerId)
    catalogs.set(deviceId, {
      ...{ deviceId, name: names.get(share) ?? '', status: payload ? 'ready' : 'error', providers },
      ...(isOnline ? {} : { offline: true }),
      ...(favoriteSource ? { favoriteSource } : {}),
      ...(payload?.modelVisibilityOverrides ? { modelVisibilityOverrides: payload.modelVisibilityOverrides } : {}),
    })
  }
  if (loaded)
    for (const deviceId of kept)
      if (!catalogs.has(deviceId))
        catalogs.set(deviceId, {
          ...{ deviceId, name: i18n.t('providerShare.picker.unavailable'), status: 'error', providers: [] },
        })
  return [...catalogs.values()]
}

/** Two of the same kind from the same person are numbered, also when only one of them shows. */
function shareNames(shares: readonly ProviderShareCatalogEntry[]): Map<ProviderShareCatalogEntry, string> {
  const counts = new Map<string, number>()
  return new Map(
    shares.map((share) => {
      const kind = JSON.stringify([share.ownerName, share.providerLabel])
      const index = (counts.get(kind) ?? 0) + 1
      counts.set(kind, index)
      const name = i18n.t('providerShare.picker.shareName', { owner: share.ownerName })
      return [share, index === 1 ? name : i18n.t('providerShare.picker.numbered', { name, index })]
    }),
  )
}
