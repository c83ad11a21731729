import { agentOverride, findBaseModel } from './base-models.ts'
import { type ModelMetadata, mergeModelMetadata } from './model-metadata.ts'
import type { AgentOverride, ModelRegistry, RegistryEntry, RegistryRoute } from './registry-record.ts'
import { canonicalJson } from './value-checks.ts'

const LONGEST_ID = 256

/** The registry's entries, each split so that all routes of one say the same of the model. */
export function expandedRegistryEntries(registry: ModelRegistry): RegistryEntry[] {
  if (registry.schemaVersion < 4) return registry.models
  const taken = new Set(registry.models.map((entry) => entry.id))
  return registry.models.flatMap((entry) => expandEntry(registry, entry, taken))
}

export function expandEntry(registry: ModelRegistry, entry: RegistryEntry, taken: Set<string>): RegistryEntry[] {
  const groups = new Map<string, { candidate: Omit<RegistryEntry, 'routes'>; routes: RegistryRoute[] }>()
  for (const route of entry.routes) {
    const candidate = candidateFor(registry, entry, route)
    const key = canonicalJson(candidate)
    const group = groups.get(key)
    if (group) group.routes.push(route)
    else groups.set(key, { candidate, routes: [route] })
  }
  return [...groups.values()].map(({ candidate, routes }, at) =>
    keepOwnAgents({ ...candidate, id: at === 0 ? entry.id : freeId(entry.id, at + 1, taken), routes }),
  )
}

function candidateFor(registry: ModelRegistry, entry: RegistryEntry, route: RegistryRoute) {
  const baseDefaults = findBaseModel(registry, entry.modelRef)?.defaults
  const merged = (agent?: string) =>
    mergeModelMetadata(baseDefaults, entry, route.defaults, agentOverride(entry, agent), route.forceOverrides)
  const onRoute = merged()
  // One agent without a default effort: then each agent carries its own.
  const isSplit = Boolean(onRoute.defaultEffort) && route.agents.some((agent) => merged(agent).defaultEffort === null)
  const overrides: Record<string, AgentOverride> | undefined = isSplit
    ? Object.fromEntries(route.agents.map((agent) => [agent, agentOverride(entry, agent) ?? {}]))
    : entry.perAgent
  const { defaultEffort, supportsImageInput, ...fields } = onRoute
  const { routes, perAgent, defaultEffort: own, supportsImageInput: _, ...rest } = entry
  return {
    ...rest,
    ...fields,
    ...(overrides
      ? {
          perAgent: Object.fromEntries(
            Object.entries(overrides).map(([agent, override]) => [agent, agentFields(override, merged(agent))]),
          ),
        }
      : {}),
    ...(defaultEffort && !isSplit ? { defaultEffort } : {}),
  } as Omit<RegistryEntry, 'routes'>
}

function agentFields({ defaultEffort: _, ...override }: AgentOverride, metadata: ModelMetadata): AgentOverride {
  const { contextWindow, efforts, supportsFastMode, defaultEffort } = metadata
  return {
    ...override,
    ...(contextWindow === undefined ? {} : { contextWindow }),
    ...(efforts === undefined ? {} : { efforts }),
    ...(supportsFastMode === undefined ? {} : { supportsFastMode }),
    ...(defaultEffort ? { defaultEffort } : {}),
  }
}

function freeId(id: string, position: number, taken: Set<string>): string {
  for (let attempt = 0; ; attempt++) {
    const suffix = `::route-${position}${attempt === 0 ? '' : `~${attempt}`}`
    const wanted = id.slice(0, LONGEST_ID - suffix.length) + suffix
    if (taken.has(wanted)) continue
    taken.add(wanted)
    return wanted
  }
}

function keepOwnAgents(entry: RegistryEntry): RegistryEntry {
  const agents = new Set(entry.routes.flatMap((route) => route.agents))
  const { perAgent, newSessionDefault, ...rest } = entry
  const overrides = Object.entries(perAgent ?? {}).filter(([agent]) => agents.has(agent))
  const defaults = (newSessionDefault ?? []).filter((agent) => agents.has(agent))
  return {
    ...rest,
    ...(overrides.length > 0 ? { perAgent: Object.fromEntries(overrides) } : {}),
    ...(defaults.length > 0 ? { newSessionDefault: defaults } : {}),
  }
}
