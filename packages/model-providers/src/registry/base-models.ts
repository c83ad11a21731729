import { type ModelMetadata, mergeModelMetadata } from './model-metadata.ts'
import type { BaseModel, ModelRegistry, RegistryEntry, RegistryRoute } from './registry-record.ts'

const indexes = new WeakMap<readonly BaseModel[], Map<string, BaseModel | null>>()

/** A name that two models claim belongs to neither. */
function indexOf(baseModels: readonly BaseModel[]) {
  let index = indexes.get(baseModels)
  if (!index) {
    index = new Map()
    for (const model of baseModels)
      for (const name of new Set([model.id, ...model.aliases])) index.set(name, index.has(name) ? null : model)
    indexes.set(baseModels, index)
  }
  return index
}

export function findBaseModel(registry: ModelRegistry | null | undefined, name: string | undefined) {
  if (!registry?.baseModels || name === undefined) return undefined
  return indexOf(registry.baseModels).get(name) ?? undefined
}

/** What the registry says of an entry, on one route and for one agent where these are named. */
export function registryEntryDefaults(
  registry: ModelRegistry | null | undefined,
  entry: RegistryEntry,
  route?: RegistryRoute,
  agent?: string,
  extra?: ModelMetadata,
): ModelMetadata {
  return mergeModelMetadata(
    findBaseModel(registry, entry.modelRef)?.defaults,
    extra,
    entry,
    route?.defaults,
    agentOverride(entry, agent),
  )
}

export const agentOverride = (entry: RegistryEntry, agent: string | undefined) =>
  agent !== undefined && entry.perAgent && Object.hasOwn(entry.perAgent, agent) ? entry.perAgent[agent] : undefined
