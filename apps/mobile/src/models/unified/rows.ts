/*
 * Turns catalog entries into picker rows and ties rows to stored favorites. A `RowSource` merely
 * pairs a catalog with an entry; `buildRow` does the dearer work of settling agent, effort, speed,
 * prices and availability. Favorites travel both ways: `favoriteSources` finds the catalog and
 * entry behind a stored provider name, and `favoriteSourceOf` forms that name from a row, so both
 * must keep to the same naming. A null `deviceId` means the computer that holds the task, and
 * engines, key status, pricing and the agent checks of the context apply to that one alone.
 */
import { getModel } from 'model-providers/provider-registry'
import { resolveStoredModelEntry } from 'model-providers/stored-model'
import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import type { AgentKind } from 'tamber-shared/agent-kind'
import {
  agentDeviceFavoriteSource,
  parseAgentDeviceFavoriteSource,
  parseProviderShareFavoriteSource,
  providerShareFavoriteWireKey,
} from 'tamber-shared/model-favorites'
import type { DeviceApiKeyStatus, ModelPricing } from '@/device-link/provider/device-model-meta'
import { isProviderShareAgentDeviceId } from '../agents/agent-switch-intent'
import type { ModelMemory } from '../choices/model-memory'
import { budgetDisabledHint, budgetRowDisabled, effortLabelFor } from '../pickers/model-row-texts'
import { mobileCostMarks } from '../prices/cost-marks'
import { matchesEntry, modelKey } from './entries'
import {
  defaultEffortOf,
  type MobileModelConfig,
  type MobileModelFavorite,
  resolveMobileModelConfig,
} from './model-config'
import type { ModelSelection, PickerCatalog, ProviderMark, UnifiedPickerRow } from './picker-types'

/** A row before anybody looks at it: lists of thousands are made of these. */
export interface RowSource {
  /**
   * A favorite carries its `uid` here, so it can stand in a list beside the plain row of the same
   * model. `remembered` is looked up by this key.
   */
  key: string
  catalog: PickerCatalog
  entry: UnifiedModelEntry
  favorite?: MobileModelFavorite
}

/** All that decides what a row would run. */
export interface RowContext {
  selection: ModelSelection | null
  /** The task exists: its agent stays unless the model is another's own. */
  isSession: boolean
  /**
   * Keyed by `modelKey` with the entry's own model id, not with the name that an agent uses for
   * it.
   */
  engines: Readonly<Record<string, AgentKind>>
  memoryOf: (deviceId: string | null) => ModelMemory | undefined
  /** What was set for rows of other computers while the sheet is open. */
  remembered: ReadonlyMap<string, MobileModelConfig>
  fastCapable: (agent: AgentKind) => boolean
  isUsable: (agent: AgentKind) => boolean
  apiKeyStatus: DeviceApiKeyStatus | 'unknown'
  pricing: ModelPricing | null
}

/**
 * The two forms can't collide: a host key is a JSON array such as `["p","m"]` and starts with a
 * bracket, while the same model elsewhere becomes `remote:d1:["p","m"]`.
 */
export const rowKey = ({ deviceId }: PickerCatalog, { providerId, modelId }: UnifiedModelEntry): string =>
  deviceId === null ? modelKey(providerId, modelId) : `remote:${deviceId}:${modelKey(providerId, modelId)}`

/**
 * For rows of other computers, where `fastCapable` of the context is not asked: the entry's
 * capability alone then decides on speed.
 */
const always = () => true

export function isLiveSource({ catalog, entry }: RowSource, selection: ModelSelection | null): boolean {
  // The provider is compared through the catalog's `sourceId`, not through `selection.providerId`,
  // so a catalog whose `sourceId` is null has no live row. `matchesEntry` also accepts the name
  // under which an agent runs the model.
  return selection !== null && catalog.sourceId === entry.providerId && matchesEntry(entry, selection.modelId)
}

export function buildRow(source: RowSource, context: RowContext): UnifiedPickerRow {
  const { key, catalog, entry, favorite } = source
  const { selection, isSession, engines } = context
  const { deviceId, name } = catalog
  const isHost = deviceId === null
  const selected = !favorite && isLiveSource(source, selection)
  // Remembered settings count just for a row that is neither in force nor a favorite, since those
  // two bring their own values. Otherwise the config is resolved afresh. Example: in an existing
  // task run by `cc`, a model with no native agent and no override stays with `cc` if that is a
  // candidate; for a new task nothing is pinned and the recommended agent wins.
  const config =
    (!selected && !favorite && context.remembered.get(key)) ||
    resolveMobileModelConfig(entry, {
      ...(favorite ? { favorite } : {}),
      ...(selected && selection
        ? { live: { agent: selection.agentKind, effort: selection.effort, fast: selection.fastMode } }
        : {}),
      ...(isSession && selection ? { pinned: selection.agentKind } : {}),
      ...(isHost ? { override: engines[modelKey(entry.providerId, entry.modelId)] } : {}),
      memory: context.memoryOf(deviceId),
      fastCapable: isHost ? context.fastCapable : always,
    })
  const provider = catalog.providers.find(({ id }) => id === entry.providerId)
  // Key status and prices are looked up by `config.modelId`, because the chosen agent may name the
  // model differently from the entry.
  const lacksKey = isHost && budgetRowDisabled(config.modelId, context.apiKeyStatus, provider)
  const model = provider && getModel(provider, config.modelId, config.agent)
  // Three things disable a row: a lacking key, an agent for which the entry has no capability, and
  // an agent that the host can't use. The capability test matters for remembered configs, which
  // are taken over unchecked. A hint accompanies the lacking key alone.
  return {
    key,
    entry,
    config,
    ...(favorite ? { favorite } : {}),
    providerMark: providerMarkOf(catalog, entry.providerId),
    ...(isHost ? {} : { remoteDevice: { deviceId, name } }),
    selected,
    disabled: lacksKey || !entry.capabilities[config.agent] || (isHost && !context.isUsable(config.agent)),
    ...(lacksKey ? { disabledHint: budgetDisabledHint() } : {}),
    effortLabel: config.effort && effortLabelFor(model, config.effort, null),
    costMarks: mobileCostMarks(provider, config.modelId, config.agent, isHost ? context.pricing : null),
  }
}

export function providerMarkOf({ providers }: PickerCatalog, providerId: string): ProviderMark {
  const provider = providers.find(({ id }) => id === providerId)
  return {
    providerId,
    name: provider?.name ?? providerId,
    ...(provider ? { routing: provider.routing, logoKind: provider.logoKind } : {}),
  }
}

// Favorites

/** How favorites name the provider of a row; null for one that can't become a favorite. */
export function favoriteSourceOf({ catalog, entry }: RowSource): string | null {
  const { deviceId, favoriteSource } = catalog
  const { providerId } = entry
  if (deviceId === null) return providerId
  // A share's key is given out just when it was made for this very provider; a mismatch yields
  // null, and the row can't be stored.
  if (isProviderShareAgentDeviceId(deviceId))
    return favoriteSource?.providerId === providerId ? providerShareFavoriteWireKey(favoriteSource) : null
  try {
    // Names that can't be encoded throw; the row then merely counts as one that can't become a
    // favorite.
    return agentDeviceFavoriteSource({ deviceId, providerId })
  } catch {
    return null
  }
}

/** The favorites in their order; what none of these computers has now is left out, and stays stored. */
export function favoriteSources(
  favorites: readonly MobileModelFavorite[],
  catalogs: readonly PickerCatalog[],
): RowSource[] {
  // An empty array per unresolved favorite removes it without disturbing the order of the rest.
  return favorites.flatMap((favorite) => {
    const place = placeOfFavorite(favorite, catalogs)
    const entry = place && resolveStoredModelEntry(place.catalog.entries, place.providerId, favorite.modelId)
    return entry ? [{ key: favorite.uid, catalog: place.catalog, entry, favorite }] : []
  })
}

function placeOfFavorite({ providerId }: MobileModelFavorite, catalogs: readonly PickerCatalog[]) {
  const place = (isIt: (catalog: PickerCatalog) => boolean, id: string) => {
    const catalog = catalogs.find(isIt)
    return catalog && { catalog, providerId: id }
  }
  // The order carries meaning: a name that is neither a device's nor a share's is taken as a plain
  // provider id of the host.
  const device = parseAgentDeviceFavoriteSource(providerId)
  if (device) return place((catalog) => catalog.deviceId === device.deviceId, device.providerId)
  const share = parseProviderShareFavoriteSource(providerId)
  if (!share) return place((catalog) => catalog.deviceId === null, providerId)
  // Shares are compared by their whole encoded key, the same one that `favoriteSourceOf` forms,
  // while the entry is then sought under the bare provider id.
  return place(
    ({ favoriteSource }) => favoriteSource !== undefined && providerShareFavoriteWireKey(favoriteSource) === providerId,
    share.providerId,
  )
}

/** The favorite that says exactly what a row would run. */
export function storedFavoriteOf(
  source: RowSource,
  config: MobileModelConfig,
  favorites: readonly MobileModelFavorite[],
): MobileModelFavorite | undefined {
  const { catalog, entry } = source
  const place = favoriteSourceOf(source)
  // A favorite without effort stands for the default: if that is `high`, it equals a config with
  // `high`. The last test compares by identity, so `entry` must be the very object held in
  // `catalog.entries`; a copy would match nothing. A null `place` matches no favorite either.
  return favorites.find(
    (favorite) =>
      favorite.providerId === place &&
      favorite.agent === config.agent &&
      (favorite.effort || defaultEffortOf(entry, favorite.agent)) === config.effort &&
      // Computers keep a single word for both speeds.
      Boolean(favorite.fast) === Boolean(config.fast) &&
      resolveStoredModelEntry(catalog.entries, entry.providerId, favorite.modelId) === entry,
  )
}
