import type { CatalogProvider, MediaDefaults, MediaModel } from '../catalog-record.ts'
import { PROVIDER_MEDIA_FIELDS, providerCatalogId, providerMediaField } from '../provider-lists.ts'
import { registryEntryDefaults } from '../registry/base-models.ts'
import { type ModelMetadata, mergeModelMetadata, pickModelMetadata } from '../registry/model-metadata.ts'
import type { ModelRegistry, RegistryEntry, RegistryRoute } from '../registry/registry-record.ts'
import { resolveModelMetadata, routesOfProvider } from '../registry/resolve-metadata.ts'

export interface MediaProjection {
  /** Adds what the registry knows to lists that the provider doesn't have. */
  addDeclared?: boolean
  /** The models' own fields are the provider's live answer. */
  live?: boolean
  userMetadata?: (modelId: string, model: MediaModel) => ModelMetadata | undefined
}

interface DeclaredRoute {
  entry: RegistryEntry
  route: RegistryRoute
  metadata: ModelMetadata
}

const DEFAULTS_FIELDS = [
  ['imageModels', 'imageDefaults'],
  ['videoModels', 'videoDefaults'],
  ['embeddingModels', 'embeddingDefaults'],
] as const

/** The provider with its media models as the registry knows them: completed, moved to the list of their kind. */
export function projectProviderMediaModels<T extends CatalogProvider>(
  provider: T,
  registry: ModelRegistry | undefined,
  options: MediaProjection = {},
): T {
  if (!registry || registry.schemaVersion < 4) return provider
  const catalogId = providerCatalogId(provider)
  const declared: DeclaredRoute[] = routesOfProvider(registry, catalogId)
    .all.filter(({ route }) => route.agents.length === 0)
    .map(({ entry, route }) => ({
      entry,
      route,
      metadata: mergeModelMetadata(registryEntryDefaults(registry, entry, route), route.forceOverrides),
    }))
  const declaredById = new Map(declared.toReversed().map((item) => [item.route.modelId, item]))
  const retired = new Set(declared.flatMap(({ entry, route }) => (entry.status === 'retired' ? route.modelId : [])))
  const registryId = (id: string) =>
    catalogId !== provider.id && id.startsWith(`${provider.id}/`) ? catalogId + id.slice(provider.id.length) : id

  const result = new Map<string, Map<string, MediaModel>>()
  const listFor = (field: string) => {
    const list = result.get(field) ?? new Map<string, MediaModel>()
    result.set(field, list)
    return list
  }
  const project = (model: MediaModel): MediaModel & { mode?: string } => {
    const id = registryId(model.id)
    const user = options.userMetadata?.(model.id, model)
    const own = options.live ? pickModelMetadata(model) : model.discoveredMetadata
    const metadata = resolveModelMetadata(registry, catalogId, id, {
      ...(own ? { own } : {}),
      ...(user ? { user } : {}),
    })
    const match = declaredById.get(id)
    const ownApi = provider.source === 'user' && model.sourceAgent ? (user?.nativeApi ?? model.nativeApi) : undefined
    const nativeApi = ownApi ?? match?.entry.nativeApi
    const defaultEnabled = match?.entry.defaultEnabled
    const { inheritedContextWindow, ...fields } = metadata
    return {
      ...model,
      ...fields,
      ...(nativeApi === undefined ? {} : { nativeApi }),
      ...(defaultEnabled === undefined ? {} : { defaultEnabled }),
      id: model.id,
      name: metadata.name ?? model.name,
    }
  }

  for (const field of PROVIDER_MEDIA_FIELDS) {
    const models = [...((provider[field] as MediaModel[] | undefined) ?? [])]
    const addsDeclared = options.addDeclared && provider.source !== 'user' && provider.id !== 'zq' && !provider[field]
    const known = new Set(models.map((model) => model.id))
    for (const { entry, route, metadata } of addsDeclared ? declared : []) {
      if (entry.status === 'retired' || providerMediaField(metadata.mode) !== field || known.has(route.modelId))
        continue
      known.add(route.modelId)
      models.push({ id: route.modelId, name: metadata.name ?? entry.name })
    }
    if (!provider[field] && models.length === 0) continue
    listFor(field)
    for (const model of models) {
      if (retired.has(registryId(model.id))) continue
      const projected = project(model)
      const target = projected.mode === undefined ? field : providerMediaField(projected.mode)
      if (!target) continue
      const list = listFor(target)
      if (!list.has(model.id)) list.set(model.id, projected)
    }
  }

  const projected: T = { ...provider }
  for (const [field, models] of result) Object.assign(projected, { [field]: [...models.values()] })
  for (const [field, defaultsField] of DEFAULTS_FIELDS) {
    const defaults = provider[defaultsField]
    if (!defaults) continue
    const kept = keptDefaults(defaults, new Set((projected[field] ?? []).map((model) => model.id)))
    if (kept) Object.assign(projected, { [defaultsField]: kept })
    else delete projected[defaultsField]
  }
  return projected
}

function keptDefaults(defaults: MediaDefaults, listed: Set<string>): MediaDefaults | null {
  if (!listed.has(defaults.standard)) return null
  return {
    standard: defaults.standard,
    ...(defaults.draft !== undefined && listed.has(defaults.draft) ? { draft: defaults.draft } : {}),
    ...(defaults.best !== undefined && listed.has(defaults.best) ? { best: defaults.best } : {}),
  }
}
