/*
 * Builds full catalog records for models that a list or the registry names. When a provider's list
 * for an agent is absent or empty, the registry's routes for that provider and agent are turned
 * into records by the same builder that serves listed models, so both kinds come out in one shape.
 */
import type { CatalogModel, CatalogProvider } from '../catalog-record.ts'
import { applyModelMetadata } from '../registry/catalog-model-metadata.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { type ResolvedMetadata, resolveModelMetadata, routesOfProvider } from '../registry/resolve-metadata.ts'

const UNKNOWN_WINDOW = 200_000

type ListedFacts = Pick<CatalogModel, 'id' | 'name'> &
  Partial<Pick<CatalogModel, 'status' | 'sortOrder' | 'newSessionDefault' | 'defaultEnabled'>>

/** A model that some list names, with all that is known of it. The list's own name for it holds. */
export function listedModel(listed: ListedFacts, metadata: ResolvedMetadata): CatalogModel {
  const { id, name, status, sortOrder, newSessionDefault, defaultEnabled } = listed
  // Optional facts are added only when defined, so an absent one leaves no key holding undefined.
  const own: CatalogModel = {
    id,
    name,
    contextWindow: UNKNOWN_WINDOW,
    contextWindowVerified: false,
    efforts: [],
    defaultEffort: null,
    ...(status === undefined ? {} : { status }),
    ...(sortOrder === undefined ? {} : { sortOrder }),
    ...(newSessionDefault === undefined ? {} : { newSessionDefault }),
    ...(defaultEnabled === undefined ? {} : { defaultEnabled }),
  }
  return { ...applyModelMetadata(own, metadata), name }
}

/** A provider that lists nothing for an agent serves that agent what the registry routes to it. */
export function withRegistryModels(provider: CatalogProvider, registry: ModelRegistry | undefined): CatalogProvider {
  // An empty list counts as missing, just like an absent one.
  const missing = provider.agents.filter((agent) => !provider.models[agent]?.length)
  if (!registry || missing.length === 0) return provider
  // The route's id replaces the entry's own, and the metadata is resolved for this one agent.
  const modelsFor = (agent: string): CatalogModel[] =>
    routesOfProvider(registry, provider.id)
      .all.filter(({ entry, route }) => entry.status !== 'retired' && route.agents.includes(agent))
      .map(({ entry, route }) =>
        listedModel(
          { ...entry, id: route.modelId },
          resolveModelMetadata(registry, provider.id, route.modelId, { agent }),
        ),
      )
  // The filled lists are spread last, so they replace the empty ones while other agents keep
  // theirs.
  return {
    ...provider,
    models: { ...provider.models, ...Object.fromEntries(missing.map((agent) => [agent, modelsFor(agent)])) },
  }
}
