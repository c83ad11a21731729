/*
 * Works out the facts that hold for one provider's model and one agent by merging layers, from
 * older generations at the bottom to the user's settings at the top. The model's route is found
 * through an index that is built once per registry object and shared with the other lookups. After
 * the merge, the context window is reconciled with its maximum and marked if no layer stated it,
 * and the default effort is fitted to the efforts on offer. Because the indexes are cached by
 * object, a registry must not be changed in place once it has been asked.
 */
import { MODEL_ACCESS_EFFORTS } from '../vocabulary.ts'
import { agentOverride, findBaseModel, registryEntryDefaults } from './base-models.ts'
import { generationCapabilities, indexGenerations } from './model-generations.ts'
import { type ModelMetadata, mergeModelMetadata, pickModelMetadata } from './model-metadata.ts'
import type { ModelRegistry, RegistryEntry, RegistryRoute } from './registry-record.ts'

/** Its window was taken over from an older generation or from a maximum. Lives in memory only. */
export interface ResolvedMetadata extends ModelMetadata {
  inheritedContextWindow?: boolean
}

export interface MetadataSources {
  /** What the provider's own list or discovery reported. */
  own?: ResolvedMetadata
  /**
   * The top layer: it wins even over what a route forces.
   */
  user?: ModelMetadata
  agent?: string
  /** Stands below what the registry says. */
  extra?: ModelMetadata
  /**
   * Undefined leaves the registry's default alone; any other value, null included, joins the merge
   * above it.
   */
  defaultEffort?: string | null
  /** Stands in for the search among older generations; an empty one ends it. */
  inherited?: ModelMetadata
  interfaceDefaults?: ModelMetadata
}

interface RouteMatch {
  entry: RegistryEntry
  route: RegistryRoute
}

const LONG_WINDOW = '[1m]'

export const withoutLongWindow = (id: string) => (id.endsWith(LONG_WINDOW) ? id.slice(0, -LONG_WINDOW.length) : id)

/**
 * Ordered by preference, with the id as given first. For xai, grok-4[1m] gives grok-4[1m],
 * xai/grok-4[1m], grok-4 and xai/grok-4. The last one is the most reduced form, by which
 * resolveModelMetadata looks for older base models.
 */
function candidateIds(providerId: string, modelId: string): string[] {
  const ids = [modelId]
  if (providerId === 'openai' && modelId.startsWith('chatgpt/')) ids.push(modelId.slice('chatgpt/'.length))
  if (providerId === 'xai' && !modelId.startsWith('xai/')) ids.push(`xai/${modelId}`)
  if (providerId === 'anthropic' && /-\d{8}$/.test(modelId)) ids.push(modelId.slice(0, -9))
  return [...ids, ...ids.filter((id) => id.endsWith(LONG_WINDOW)).map(withoutLongWindow)]
}

interface ProviderRoutes {
  all: RouteMatch[]
  byModel: Map<string, RouteMatch[]>
  /** Routes to older generations of a model. */
  olderThan?: (modelId: string) => RouteMatch[]
}

/**
 * Keyed by the registry object itself: a copy gets an index of its own, and an index goes when its
 * registry does. Entries added later to an indexed registry would not be found.
 */
const routeIndexes = new WeakMap<ModelRegistry, Map<string, ProviderRoutes>>()

/** The routes of one provider, in the registry's order. */
export function routesOfProvider(registry: ModelRegistry, providerId: string): ProviderRoutes {
  let index = routeIndexes.get(registry)
  if (!index) {
    index = new Map()
    for (const entry of registry.models)
      for (const route of entry.routes) {
        const routes = index.get(route.providerId) ?? { all: [], byModel: new Map<string, RouteMatch[]>() }
        index.set(route.providerId, routes)
        const match = { entry, route }
        routes.all.push(match)
        const sameModel = routes.byModel.get(route.modelId)
        if (sameModel) sameModel.push(match)
        else routes.byModel.set(route.modelId, [match])
      }
    routeIndexes.set(registry, index)
  }
  // The empty answer for an unknown provider is made anew and not stored.
  return index.get(providerId) ?? { all: [], byModel: new Map() }
}

/**
 * Any route will do for pi, or when no agent is given; other agents must be named by the route.
 */
const serves = (agent: string | undefined) => (match: RouteMatch) =>
  agent === undefined || agent === 'pi' || match.route.agents.includes(agent)

const baseGenerations = new WeakMap<ModelRegistry, (modelId: string) => { defaults: ModelMetadata }[]>()

/** Thousands of models ask the same registry for their older generations: its names are read once. */
function olderBaseModels(registry: ModelRegistry, modelId: string): { defaults: ModelMetadata }[] {
  let olderThan = baseGenerations.get(registry)
  if (!olderThan) {
    // Aliases are indexed beside the id, so an older base model is found by whichever of its names
    // fits the series.
    const named = (registry.baseModels ?? []).flatMap((model) =>
      [model.id, ...model.aliases].map((name) => ({ name, defaults: model.defaults })),
    )
    olderThan = indexGenerations(named, ({ name }) => name)
    baseGenerations.set(registry, olderThan)
  }
  return olderThan(modelId)
}

function olderRoutes(registry: ModelRegistry, providerId: string, modelId: string): RouteMatch[] {
  const routes = routesOfProvider(registry, providerId)
  // Built at the first question and kept on the provider's index, since many lookups never need
  // it.
  routes.olderThan ??= indexGenerations(routes.all, ({ route }) => route.modelId)
  return routes.olderThan(modelId)
}

function olderGenerations(
  registry: ModelRegistry,
  providerId: string,
  modelId: string,
  lastCandidate: string,
  agent: string | undefined,
): ModelMetadata {
  // Later layers win, so what this provider's older routes say covers what older base models say.
  return mergeModelMetadata(
    ...olderBaseModels(registry, lastCandidate).map(({ defaults }) => generationCapabilities(defaults)),
    ...olderRoutes(registry, providerId, modelId)
      .filter(serves(agent))
      .map(({ entry, route }) => generationCapabilities(registryEntryDefaults(registry, entry, route, agent))),
  )
}

/** A wanted default that the model lacks gives way to the next lower effort, else to its lowest. */
function supportedDefault(wanted: string, efforts: string[]): string {
  // An effort missing from the vocabulary ranks -1 and so sorts below the known ones.
  const rank = (effort: string) => (MODEL_ACCESS_EFFORTS as readonly string[]).indexOf(effort)
  const ranked = [...efforts].sort((a, b) => rank(a) - rank(b))
  // With low and high, a wanted medium gives low; with high and max nothing is low enough, so the
  // first, high, is taken. The cast holds because the caller has ruled out an empty list.
  return ranked.findLast((effort) => rank(effort) <= rank(wanted)) ?? (ranked[0] as string)
}

/** What holds of one provider's model for one agent, out of everything that is said of it. */
export function resolveModelMetadata(
  registry: ModelRegistry | null | undefined,
  providerId: string,
  modelId: string,
  sources: MetadataSources = {},
): ResolvedMetadata {
  const { agent, user } = sources
  const candidates = candidateIds(providerId, modelId)
  const routes = registry ? routesOfProvider(registry, providerId).byModel : new Map<string, RouteMatch[]>()
  // The first candidate id with a route that serves the agent wins; among routes of one id the
  // registry's order decides.
  const matched = candidates.flatMap((id) => routes.get(id)?.find(serves(agent)) ?? [])[0]
  const said = matched
    ? registryEntryDefaults(registry, matched.entry, matched.route, agent, sources.extra)
    : mergeModelMetadata(findBaseModel(registry, modelId)?.defaults, sources.extra)
  const inherited =
    sources.inherited ??
    (registry ? olderGenerations(registry, providerId, modelId, candidates.at(-1) as string, agent) : {})
  const own = pickModelMetadata(sources.own)
  // A window that the provider's data itself only inherited is taken out of that layer and put
  // back just above the older generations. Left in place, it would cover the window that the
  // registry states.
  const ownWindow = sources.own?.inheritedContextWindow ? own.contextWindow : undefined
  if (ownWindow !== undefined) delete own.contextWindow
  const forced = matched?.route.forceOverrides

  // Each layer covers those before it. The registry's default effort is repeated after the
  // provider's own data so that a discovered default can't replace it; a wanted default then goes
  // above both, but below forced values and the user's.
  const merged: ResolvedMetadata = mergeModelMetadata(
    inherited,
    ownWindow === undefined ? undefined : { contextWindow: ownWindow },
    said,
    sources.interfaceDefaults,
    matched && agentOverride(matched.entry, agent),
    own,
    said.defaultEffort === undefined ? undefined : { defaultEffort: said.defaultEffort },
    sources.defaultEffort === undefined ? undefined : { defaultEffort: sources.defaultEffort },
    forced,
    user,
  )
  // Inherited windows are left out of the layers that count as explicit, which is how the result
  // gets its mark.
  settleWindow(merged, {
    isExplicit: [said, sources.interfaceDefaults, own, forced, user].some(
      (layer) => pickModelMetadata(layer).contextWindow !== undefined,
    ),
    ownMaximum: own.contextWindow === undefined ? own.contextWindowMax : undefined,
    hasOwnMaximum: own.contextWindowMax !== undefined,
    isFixed: [forced, user].some((layer) => pickModelMetadata(layer).contextWindow !== undefined),
  })
  if (merged.efforts?.length === 0) merged.defaultEffort = null
  else if (merged.efforts && merged.defaultEffort && !merged.efforts.includes(merged.defaultEffort))
    merged.defaultEffort = supportedDefault(merged.defaultEffort, merged.efforts)
  return merged
}

/**
 * Changes the merged record in place, and the steps depend on their order: a missing window is
 * filled first, then capped, and only then is the maximum compared with it.
 */
function settleWindow(
  merged: ResolvedMetadata,
  known: { isExplicit: boolean; ownMaximum: number | undefined; hasOwnMaximum: boolean; isFixed: boolean },
) {
  const inherit = (window: number | undefined) => {
    merged.contextWindow = window
    merged.inheritedContextWindow = true
  }
  // The provider's maximum says more about this model than a window taken from an older
  // generation, so it replaces that one.
  if (!known.isExplicit && known.hasOwnMaximum) inherit(merged.contextWindowMax)
  if (merged.contextWindow === undefined && merged.contextWindowMax !== undefined) inherit(merged.contextWindowMax)
  // A registry window of 400_000 under a provider's maximum of 100_000 becomes 100_000. A window
  // that is forced or set by the user stays as it is, as does one that the provider states beside
  // its maximum.
  if (known.ownMaximum !== undefined && !known.isFixed && (merged.contextWindow ?? 0) > known.ownMaximum)
    inherit(known.ownMaximum)
  // A maximum below the window that was settled on contradicts it and is dropped.
  if (merged.contextWindowMax !== undefined && merged.contextWindowMax < (merged.contextWindow ?? 0))
    delete merged.contextWindowMax
  if (merged.contextWindow !== undefined && !known.isExplicit) merged.inheritedContextWindow = true
}
