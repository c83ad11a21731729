import type { CatalogModel, CatalogProvider } from '../catalog-record.ts'
import { applyModelMetadata } from '../registry/catalog-model-metadata.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { resolveModelMetadata, routesOfProvider } from '../registry/resolve-metadata.ts'

const UNKNOWN_WINDOW = 200_000

/** A provider that lists nothing for an agent serves that agent what the registry routes to it. */
export function withRegistryModels(provider: CatalogProvider, registry: ModelRegistry | undefined): CatalogProvider {
  const missing = provider.agents.filter((agent) => !provider.models[agent]?.length)
  if (!registry || missing.length === 0) return provider
  const modelsFor = (agent: string): CatalogModel[] =>
    routesOfProvider(registry, provider.id)
      .all.filter(({ entry, route }) => entry.status !== 'retired' && route.agents.includes(agent))
      .map(({ entry, route }) => {
        const metadata = resolveModelMetadata(registry, provider.id, route.modelId, { agent })
        const own: CatalogModel = {
          id: route.modelId,
          name: entry.name,
          contextWindow: UNKNOWN_WINDOW,
          contextWindowVerified: false,
          efforts: [],
          defaultEffort: null,
          ...(entry.status === undefined ? {} : { status: entry.status }),
          ...(entry.sortOrder === undefined ? {} : { sortOrder: entry.sortOrder }),
          ...(entry.newSessionDefault === undefined ? {} : { newSessionDefault: entry.newSessionDefault }),
          ...(entry.defaultEnabled === undefined ? {} : { defaultEnabled: entry.defaultEnabled }),
        }
        return { ...applyModelMetadata(own, metadata), name: entry.name }
      })
  return {
    ...provider,
    models: { ...provider.models, ...Object.fromEntries(missing.map((agent) => [agent, modelsFor(agent)])) },
  }
}
