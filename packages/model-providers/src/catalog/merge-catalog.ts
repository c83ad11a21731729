import type {
  AgentRouting,
  CatalogProvider,
  ModelAccessCatalog,
  PresetRuntime,
  ProviderPreset,
} from '../catalog-record.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { compareModelRegistryRevisions, decideModelRegistrySnapshot } from '../registry/registry-revisions.ts'
import { BUNDLED_CATALOG } from './built-in-catalog.ts'
import { withClaudeProviderRuntime } from './presets.ts'

/** Catalogues below this version know nothing of the Pi agent. */
const FIRST_PI_VERSION = 3

const isLegacy = ({ version }: ModelAccessCatalog) => /^\d+$/.test(version) && Number(version) < FIRST_PI_VERSION

const isSameRoute = (a: AgentRouting | undefined, b: AgentRouting | undefined) =>
  a !== undefined && b !== undefined && a.upstream === b.upstream && a.authStrategy === b.authStrategy

/** Whether the fetched record describes the provider that the app knows, so that it may be completed from that. */
function isVouchedFor(fetched: CatalogProvider, known: CatalogProvider): boolean {
  const shared = fetched.agents.filter((agent) => known.agents.includes(agent))
  const isCompatible =
    !fetched.access ||
    (fetched.access.kind === known.access?.kind &&
      (fetched.access.kind !== 'subscription' || fetched.access.product === known.access.product))
  return (
    fetched.auth.method === known.auth.method &&
    isCompatible &&
    shared.length > 0 &&
    shared.every((agent) => isSameRoute(fetched.routing[agent], known.routing[agent]))
  )
}

function completedProvider(fetched: CatalogProvider, known: CatalogProvider, isOld: boolean): CatalogProvider {
  const completed: CatalogProvider = { ...fetched }
  const { codex } = fetched.routing
  const knownCodex = known.routing.codex
  if (
    codex &&
    codex.supportsResponsesCustomTools === undefined &&
    knownCodex?.supportsResponsesCustomTools !== undefined &&
    fetched.auth.method === known.auth.method &&
    isSameRoute(codex, knownCodex)
  )
    completed.routing = {
      ...fetched.routing,
      codex: { ...codex, supportsResponsesCustomTools: knownCodex.supportsResponsesCustomTools },
    }
  if (!isVouchedFor(fetched, known)) return completed
  if (!fetched.access && known.access) completed.access = known.access
  const hasPi = (provider: CatalogProvider) =>
    provider.agents.includes('pi') || provider.routing.pi !== undefined || provider.models.pi !== undefined
  if (isOld && fetched.id === 'xai' && !hasPi(fetched) && known.routing.pi && known.models.pi) {
    completed.agents = [...fetched.agents, 'pi']
    completed.routing = { ...completed.routing, pi: known.routing.pi }
    completed.models = { ...fetched.models, pi: known.models.pi }
  }
  const takeMedia = (
    list: 'imageModels' | 'videoModels' | 'embeddingModels',
    defaults: 'imageDefaults' | 'videoDefaults' | 'embeddingDefaults',
  ) => {
    if (fetched[list] || !known[list]) return
    completed[list] = known[list]
    if (!fetched[defaults] && known[defaults]) completed[defaults] = known[defaults]
  }
  if (fetched.id === 'xai') {
    takeMedia('imageModels', 'imageDefaults')
    takeMedia('videoModels', 'videoDefaults')
  }
  if (fetched.id === 'zq') takeMedia('embeddingModels', 'embeddingDefaults')
  return completed
}

function completedPreset(fetched: ProviderPreset, known: ProviderPreset, isOld: boolean): ProviderPreset {
  const withWindows = (agent: string, runtime: PresetRuntime): PresetRuntime => {
    const windows = new Map(
      known.runtimes[agent as keyof typeof known.runtimes]?.models.map((model) => [model.id, model.contextWindow]),
    )
    return {
      ...runtime,
      models: runtime.models.map((model) => {
        const contextWindow = model.contextWindow ?? windows.get(model.id)
        return contextWindow === undefined ? model : { ...model, contextWindow }
      }),
    }
  }
  const { nameZhTW = known.nameZhTW } = fetched
  return {
    ...fetched,
    ...(nameZhTW === undefined ? {} : { nameZhTW }),
    runtimes: {
      ...Object.fromEntries(
        Object.entries(fetched.runtimes).map(([agent, runtime]) => [
          agent,
          withWindows(agent, runtime as PresetRuntime),
        ]),
      ),
      ...(isOld && !fetched.runtimes.pi && known.runtimes.pi ? { pi: known.runtimes.pi } : {}),
    },
  }
}

/** The known ones in their order, each as it was fetched where it was; behind them what is new. */
function laidOver<T extends { id: string }>(
  known: readonly T[],
  fetched: readonly T[],
  complete: (fetched: T, known: T) => T,
) {
  const byId = new Map(fetched.map((item) => [item.id, item]))
  const knownIds = new Set(known.map((item) => item.id))
  return [
    ...known.map((item) => {
      const newer = byId.get(item.id)
      return newer ? complete(newer, item) : item
    }),
    ...fetched.filter((item) => !knownIds.has(item.id)),
  ]
}

/**
 * The fetched catalogue over the built-in one: it may add and replace, never take away. The result is for use, not for
 * keeping: it need not pass the check that a fetched one has passed.
 */
export function mergeWithBundled(catalog: ModelAccessCatalog): ModelAccessCatalog {
  const isOld = isLegacy(catalog)
  const presets = laidOver(BUNDLED_CATALOG.presets ?? [], catalog.presets ?? [], (fetched, known) =>
    withClaudeProviderRuntime(completedPreset(fetched, known, isOld)),
  )
  const { modelRegistry } = selectNewerModelRegistry(catalog, BUNDLED_CATALOG)
  return {
    version: catalog.version,
    providers: laidOver(BUNDLED_CATALOG.providers, catalog.providers, (fetched, known) =>
      completedProvider(fetched, known, isOld),
    ),
    ...(presets.length > 0 ? { presets } : {}),
    ...(modelRegistry ? { modelRegistry } : {}),
  }
}

export function selectNewerModelRegistry(
  fetched: ModelAccessCatalog,
  bundled: ModelAccessCatalog,
): { modelRegistry?: ModelRegistry; fromFallback: boolean } {
  const incoming = fetched.modelRegistry
  const own = bundled.modelRegistry
  if (!incoming) return own ? { modelRegistry: own, fromFallback: true } : { fromFallback: false }
  const isNewer = !own || ['newer', 'same'].includes(compareModelRegistryRevisions(incoming, own))
  return isNewer ? { modelRegistry: incoming, fromFallback: false } : { modelRegistry: own, fromFallback: true }
}

/** Which of two catalogues to go on with; an older registry never replaces a newer one. */
export function preserveNewerCachedCatalog(incoming: ModelAccessCatalog, current: ModelAccessCatalog) {
  const decision = decideModelRegistrySnapshot(incoming.modelRegistry, current.modelRegistry)
  return {
    catalog: decision === 'accept-incoming' ? incoming : current,
    tieConflict: decision === 'preserve-current-conflict',
  }
}
