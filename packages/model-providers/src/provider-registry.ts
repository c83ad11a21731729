import type { AgentRouting, CatalogModel, CatalogProvider, MediaModel, ModelAccessCatalog } from './catalog-record.ts'
import { isAgentSelectableModel, isModelSelectableForNewRoute } from './model-categories.ts'
import { isZephynAutoModelId, isZephynDistributedProvider, PROVIDER_MEDIA_FIELDS } from './provider-lists.ts'
import { type DisabledProviders, isModelDisabled, isProviderDisabled } from './switched-off.ts'
import type { AgentKind } from './vocabulary.ts'

/** A provider as pickers see it. */
export interface RegistryProvider extends CatalogProvider {
  connected: boolean
  /** Switched off as a whole by the user. */
  suspended?: true
  disableOverrideCount?: number
  modelDiscoveryFailure?: Record<string, unknown>
  /** Set by the computer that sends its providers to other devices. */
  remoteInvocationEnabled?: boolean
  subscriptionPoolAlias?: unknown
  logoKind?: string
  group?: unknown
  openAiAccount?: { identity?: string | null; reconnectRequired?: boolean }
  subscriptionAccount?: { identity?: string | null }
}

export function buildRegistry(
  catalog: ModelAccessCatalog,
  connections: Readonly<Record<string, boolean>>,
  discoveryFailures: Readonly<Record<string, Record<string, unknown>>> = {},
  overrides?: DisabledProviders,
): RegistryProvider[] {
  const keys = Object.keys(overrides?.disabledModels ?? {})
  const own = <T>(map: Readonly<Record<string, T>>, id: string) => (Object.hasOwn(map, id) ? map[id] : undefined)
  return catalog.providers.map((provider) => {
    const failure = own(discoveryFailures, provider.id)
    const isSuspended = isProviderDisabled(overrides, provider.id)
    const modelKeys = keys.filter((key) => key.startsWith(`${provider.id}:`)).length
    const disableCount = modelKeys + Number(isSuspended)
    const registered: RegistryProvider = { ...provider, connected: own(connections, provider.id) === true }
    if (isSuspended) registered.suspended = true
    if (disableCount > 0) registered.disableOverrideCount = disableCount
    if (failure) {
      const { detail: _, ...told } = failure
      registered.modelDiscoveryFailure = told
    }
    return modelKeys > 0 ? withSwitchedOffModels(registered, overrides) : registered
  })
}

function withSwitchedOffModels(provider: RegistryProvider, overrides: DisabledProviders | undefined): RegistryProvider {
  const mark = <M extends CatalogModel | MediaModel>(list: M[] | undefined) =>
    list?.map((model) => (isModelDisabled(overrides, provider.id, model.id) ? { ...model, disabled: true } : model))
  const marked: RegistryProvider = {
    ...provider,
    models: Object.fromEntries(Object.entries(provider.models).map(([agent, list]) => [agent, mark(list)])),
  }
  for (const field of PROVIDER_MEDIA_FIELDS) if (provider[field]) marked[field] = mark(provider[field])
  return marked
}

type Providers = readonly RegistryProvider[]
type Id = string | null | undefined

const servesAgent = (provider: CatalogProvider, agent: AgentKind): boolean => {
  const routing = provider.routing[agent]
  return provider.agents.includes(agent) && routing !== undefined && routing.disabled !== true
}

export const providersForAgent = (providers: Providers, agent: AgentKind) =>
  providers.filter((provider) => servesAgent(provider, agent))

export const connectedProvidersForAgent = (
  providers: Providers,
  agent: AgentKind,
  { includeSuspended = false }: { includeSuspended?: boolean } = {},
) =>
  providers.filter(
    (provider) => provider.connected && servesAgent(provider, agent) && (includeSuspended || !provider.suspended),
  )

/**
 * Aggregators list thousands of models, and every row of a picker asks for some of them by id. A list is indexed when
 * it is first asked; lists of a registry are never changed in place.
 */
const indexes = new WeakMap<readonly CatalogModel[], Map<string, CatalogModel>>()

export function getModel(
  provider: Pick<CatalogProvider, 'models'>,
  modelId: string,
  agent: string,
): CatalogModel | undefined {
  const models = provider.models[agent]
  if (!models) return undefined
  let index = indexes.get(models)
  if (!index) {
    index = new Map()
    for (const model of models) if (!index.has(model.id)) index.set(model.id, model)
    indexes.set(models, index)
  }
  return index.get(modelId)
}

export const providerOffersModel = (provider: CatalogProvider, modelId: string, agent: AgentKind): boolean =>
  getModel(provider, modelId, agent) !== undefined

export interface SourceOptions {
  onlyConnected?: boolean
  includeDisabled?: boolean
}

function isSource(
  provider: RegistryProvider,
  modelId: string,
  agent: AgentKind,
  { onlyConnected = true, includeDisabled = false }: SourceOptions = {},
): boolean {
  if ((provider.suspended && !includeDisabled) || (onlyConnected && !provider.connected)) return false
  const model = servesAgent(provider, agent) && getModel(provider, modelId, agent)
  return !!model && (includeDisabled || model.disabled !== true)
}

export const isUserProvider = (provider: Pick<CatalogProvider, 'source'>) => ({
  userProvider: provider.source === 'user',
})

const isChatSource = (provider: RegistryProvider, modelId: string, agent: AgentKind, options?: SourceOptions) => {
  const model = isSource(provider, modelId, agent, options) && getModel(provider, modelId, agent)
  return !!model && isAgentSelectableModel(model, isUserProvider(provider))
}
const isNewRouteSource = (provider: RegistryProvider, modelId: string, agent: AgentKind) => {
  const model = isSource(provider, modelId, agent) && getModel(provider, modelId, agent)
  return !!model && isModelSelectableForNewRoute(model, isUserProvider(provider))
}

export const sourcesForModel = (providers: Providers, modelId: string, agent: AgentKind, options?: SourceOptions) =>
  providers.filter((provider) => isSource(provider, modelId, agent, options))

export const chatEligibleSourcesForModel = (
  providers: Providers,
  modelId: string,
  agent: AgentKind,
  options?: SourceOptions,
) => providers.filter((provider) => isChatSource(provider, modelId, agent, options))

/** Whom a model comes from when nobody has said so. */
export function nativeDefaultSourceId(providers: readonly { id: string }[], agent: AgentKind): string | null {
  const has = (id: string) => providers.some((provider) => provider.id === id)
  if (agent === 'codex' && has('openai')) return 'openai'
  return has('zq') ? 'zq' : (providers[0]?.id ?? null)
}

/** The source of a new route. A source that was chosen and can't serve now is never replaced by another one. */
export function effectiveSourceIdForModel(
  providers: Providers,
  preferredId: Id,
  modelId: string,
  agent: AgentKind,
): string | null {
  const isEligible = (provider: RegistryProvider) => isNewRouteSource(provider, modelId, agent)
  if (!preferredId) return nativeDefaultSourceId(providers.filter(isEligible), agent)
  const preferred = providers.find((provider) => provider.id === preferredId)
  if (!preferred) return null
  if (isEligible(preferred)) return preferredId
  // A model that the gateway chooses itself may have moved to another provider of the same house.
  const hasMoved =
    isZephynAutoModelId(modelId) && isZephynDistributedProvider(preferred) && !getModel(preferred, modelId, agent)
  if (!hasMoved) return null
  const successors = providers.filter((provider) => isZephynDistributedProvider(provider) && isEligible(provider))
  return nativeDefaultSourceId(successors, agent)
}

export function movedZephynAutoSourceId(
  providers: Providers,
  { model, providerId, agent }: { model: string; providerId?: string | null; agent: AgentKind },
): string | null {
  const stored = providerId ?? (agent === 'pi' ? 'zq' : null)
  if (!isZephynAutoModelId(model) || !stored) return null
  const source = effectiveSourceIdForModel(providers, stored, model, agent)
  return source === stored ? null : source
}

/** The source that a running session still has, even if nobody could choose it anew. */
export function actualSourceIdForModel(
  providers: Providers,
  preferredId: Id,
  modelId: string,
  agent: AgentKind,
): string | null {
  const isEligible = (provider: RegistryProvider) => isChatSource(provider, modelId, agent, { includeDisabled: true })
  if (!preferredId) return nativeDefaultSourceId(providers.filter(isEligible), agent)
  return providers.some((provider) => provider.id === preferredId && isEligible(provider)) ? preferredId : null
}

export function resolveRoute(
  providers: Providers,
  providerId: string,
  modelId: string,
  agent: AgentKind,
): { provider: RegistryProvider; model: CatalogModel; routing: AgentRouting } | null {
  const provider = providers.find(({ id }) => id === providerId)
  const model = provider && getModel(provider, modelId, agent)
  const routing = provider?.routing[agent]
  return provider && model && routing && servesAgent(provider, agent) ? { provider, model, routing } : null
}

export const modelSupportsFastMode = (
  provider: Pick<CatalogProvider, 'models'> | null | undefined,
  modelId: string,
  agent: AgentKind,
): boolean => !!provider && getModel(provider, modelId, agent)?.supportsFastMode === true

export function sessionModelSupportsFastMode(
  providers: Providers,
  preferredId: Id,
  modelId: string,
  agent: AgentKind,
): boolean {
  const sourceId = effectiveSourceIdForModel(providers, preferredId, modelId, agent)
  return modelSupportsFastMode(
    providers.find(({ id }) => id === sourceId),
    modelId,
    agent,
  )
}
