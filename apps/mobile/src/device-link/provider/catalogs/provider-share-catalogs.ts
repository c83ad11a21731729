import type { RegistryProvider } from 'model-providers/provider-registry'
import type { ProviderShareFavoriteSource } from 'tamber-shared/model-favorites'
import type { ProviderDirectory } from 'tamber-shared/records'
import { asRecord, readFitting, readList, readText } from '@/lib/read-record'
import { orderDeviceProviders } from '../device-providers'
import { readProviderMetadataContinuity } from './provider-metadata-continuity'
import { readSharedProviderRecord } from './provider-records'
import { parseProviderShareReceivedCatalogs } from './received-provider-shares'

/** A provider that somebody lends, as the pickers list it. */
export interface ProviderShareCatalogEntry {
  /** "share:" and the share id: the pseudo computer under which the share is listed. */
  agentDeviceId: string
  shareId: string
  providerId: string
  providerLabel: string
  ownerName: string
  status: 'active' | 'paused'
  hostOnline: boolean
  favoriteSource?: ProviderShareFavoriteSource
  /** Null when missing, invalid, paused or no longer vouched for. */
  payload: ProviderDirectory<RegistryProvider> | null
}

export interface ProviderShareCatalogs {
  entries: ProviderShareCatalogEntry[]
  /** False while the computer still gathers them: what is missing may only be late. */
  ready: boolean
}

export function parseProviderShareCatalogsResult(reply: unknown): ProviderShareCatalogs {
  return { entries: parseProviderShareCatalogs(reply), ready: asRecord(reply)?.ready !== false }
}

export function parseProviderShareCatalogs(reply: unknown): ProviderShareCatalogEntry[] {
  return parseProviderShareReceivedCatalogs(reply).map((share) => ({
    agentDeviceId: share.agentDeviceId,
    shareId: share.shareId,
    providerId: share.providerId,
    providerLabel: share.providerLabel,
    ownerName: share.owner.displayName,
    status: share.status,
    hostOnline: share.hostOnline,
    ...(share.favoriteSource && { favoriteSource: share.favoriteSource }),
    payload: parseProviderShareCatalogPayload(share.catalog, share.providerId),
  }))
}

/** The catalogue of the one provider that is shared; others in it were never offered. */
export function parseProviderShareCatalogPayload(
  catalog: unknown,
  providerId: string,
): ProviderDirectory<RegistryProvider> | null {
  const record = asRecord(catalog)
  if (!record || !Array.isArray(record.providers)) return null
  const providers = readFitting(record.providers, readSharedProviderRecord)
  const payload: ProviderDirectory<RegistryProvider> = {
    providers: providers.filter((provider) => provider.id === providerId),
  }
  const continuity = readProviderMetadataContinuity(record)
  const order = readList(record.providerOrder, readText)
  const overrides = asRecord(record.modelVisibilityOverrides)
  if (continuity) payload.providerContinuity = continuity
  if (order) payload.providerOrder = order
  if (overrides) {
    const flags = Object.entries(overrides).filter((entry): entry is [string, boolean] => typeof entry[1] === 'boolean')
    payload.modelVisibilityOverrides = Object.fromEntries(flags)
  }
  return orderDeviceProviders(payload)
}

/** The next list; a share that came without its catalogue keeps the one it had. */
export function mergeProviderShareCatalogs(
  previous: readonly ProviderShareCatalogEntry[],
  next: readonly ProviderShareCatalogEntry[],
): ProviderShareCatalogEntry[] {
  return next.map((entry) => {
    if (entry.status === 'paused') return withoutPayload(entry)
    if (entry.payload) return entry
    const known = previous.find((other) => other.agentDeviceId === entry.agentDeviceId)
    return known?.payload && known.providerId === entry.providerId ? { ...entry, payload: known.payload } : entry
  })
}

export function withoutPayload(entry: ProviderShareCatalogEntry): ProviderShareCatalogEntry {
  return entry.payload ? { ...entry, payload: null } : entry
}
