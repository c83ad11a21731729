/*
 * Turns the models a user configured for one agent into catalog records. userModelsFor first
 * collects what the registries, the pi catalog and the address say of each model, then lets models
 * at the same address and API pass capabilities to one another, and hands each model to
 * toCatalogModel. That function builds a plain record from the user's own words and lays the
 * resolved metadata over it. The effort and fast-mode lookups serve registries below schema
 * version 4.
 */
import { piNativeCatalogModelDefaults } from '../catalog/pi-runtime.ts'
import {
  providerModelGenerationRecord,
  providerModelMetadata,
  providerModelRecord,
} from '../catalog/provider-models.ts'
import type { CatalogModel, DiscoveredSource, ModelRoute, PresetRuntime } from '../catalog-record.ts'
import { clampEffortToSupported, defaultEffortForCapabilities, modelDefaultEffort } from '../efforts.ts'
import { findBaseModel } from '../registry/base-models.ts'
import { BUILT_IN_REGISTRY } from '../registry/built-in-registry.ts'
import { applyModelMetadata, type RuntimeModel, runtimeUserModelMetadata } from '../registry/catalog-model-metadata.ts'
import { expandedRegistryEntries } from '../registry/expand-entries.ts'
import { generationCapabilities, inheritCapabilities } from '../registry/model-generations.ts'
import { type ModelMetadata, mergeModelMetadata, pickModelMetadata } from '../registry/model-metadata.ts'
import { resolveCatalogModelNativeApi } from '../registry/registry-lookup.ts'
import type { ModelRegistry, RegistryEntry } from '../registry/registry-record.ts'
import { resolveModelMetadata } from '../registry/resolve-metadata.ts'
import { withoutTrailingSlashes } from '../registry/value-checks.ts'

/**
 * Stands in when the user states no window. toCatalogModel then leaves out the verified and
 * explicit flags, so the figure can be told apart from a stated one.
 */
export const DEFAULT_CUSTOM_CONTEXT_WINDOW = 500_000

export interface UserModelConfig extends RuntimeModel {
  thinkingToggle?: boolean
  api?: string
  piApi?: string
  route?: ModelRoute
  selectedInterface?: { defaults?: ModelMetadata }
}

/**
 * What toCatalogModel needs to know beyond the model itself. lookUpProviderId replaces providerId
 * in the metadata lookup alone; the group label keeps using providerId.
 */
interface ModelSurroundings {
  providerId: string
  agent: string
  registry?: ModelRegistry | undefined
  base?: ModelMetadata | undefined
  lookUpProviderId?: string | undefined
  generation?: ModelMetadata | undefined
  discovered?: ModelMetadata | undefined
}

/**
 * A null default goes with an empty list: the model is known to offer no efforts, which is
 * different from nothing being known.
 */
interface EffortMetadata {
  efforts: string[]
  defaultEffort: string | null
}

/**
 * An empty object counts as nothing known. It is no type guard, so callers that need a defined
 * value still test for it.
 */
const has = (metadata: ModelMetadata | undefined) => metadata !== undefined && Object.keys(metadata).length > 0

/** What all entries of a model say alike of its efforts; nothing when one says something else. */
export function consensusRegistryEffortMetadata(
  entries: readonly RegistryEntry[],
  agent: string,
): EffortMetadata | undefined {
  // Entries are reduced to one per id first; where an id repeats, the last one counts.
  const said = [...new Map(entries.map((entry) => [entry.id, entry])).values()].map(
    (entry): EffortMetadata | undefined => {
      // What is listed for this agent replaces the general list, even when it is empty.
      const efforts = entry.perAgent?.[agent]?.efforts ?? entry.efforts
      if (!efforts) return undefined
      if (efforts.length === 0) return { efforts, defaultEffort: null }
      // The wish goes through the clamp, so a default taken from general data fits a narrower list
      // for this agent.
      const wanted = entry.perAgent?.[agent]?.defaultEffort ?? modelDefaultEffort(entry)
      const defaultEffort =
        wanted === undefined ? defaultEffortForCapabilities(efforts) : clampEffortToSupported(wanted, efforts)
      return { efforts, defaultEffort }
    },
  )
  const [first] = said
  // The comparison is by JSON text, so the order of efforts matters: low, high and high, low
  // disagree. One entry without efforts spoils the consensus, and no entries at all give
  // undefined.
  return said.every((item) => item && JSON.stringify(item) === JSON.stringify(first)) ? first : undefined
}

export function registryEffortMetadata(
  registry: ModelRegistry | undefined,
  modelId: string,
  agent: string,
): EffortMetadata | undefined {
  // For pi nothing is looked up here; toCatalogModel likewise treats pi's efforts as known without
  // it.
  if (agent === 'pi' || !registry) return undefined
  const entries = expandedRegistryEntries(registry)
  const named = (names: string[]) =>
    entries.filter((entry) => {
      // Routes of other agents are left out before names are compared, so an entry matches by its
      // own id or by the model id of a route that this agent can use.
      const serving = entry.routes.filter((route) => route.agents.includes(agent))
      return serving.length > 0 && (names.includes(entry.id) || serving.some((route) => names.includes(route.modelId)))
    })
  const exact = named([modelId])
  // An exact match settles it: when those entries disagree the answer is undefined, and the bare
  // name is not tried.
  if (exact.length > 0) return consensusRegistryEffortMetadata(exact, agent)
  // One leading prefix is removed, not several: zq/openai/m is looked up as openai/m, and an id
  // without a listed prefix gives no second name.
  const bare = ['openai/', 'zq/', 'chatgpt/'].flatMap((prefix) =>
    modelId.startsWith(prefix) ? modelId.slice(prefix.length) : [],
  )
  const found = bare.length > 0 ? named(bare) : []
  return found.length > 0 ? consensusRegistryEffortMetadata(found, agent) : undefined
}

function isFastInRegistry(registry: ModelRegistry, modelId: string): boolean {
  // Matches by the model id of a codex route, not by the entry's id. The length check below
  // matters because every is true for an empty list, which would call an unlisted model fast.
  const entries = expandedRegistryEntries(registry).filter((entry) =>
    entry.routes.some((route) => route.agents.includes('codex') && route.modelId === modelId),
  )
  return (
    entries.length > 0 &&
    entries.every((entry) => (entry.perAgent?.codex?.supportsFastMode ?? entry.supportsFastMode) === true)
  )
}

export function toCatalogModel(model: UserModelConfig, around: ModelSurroundings): CatalogModel {
  const { agent, registry } = around
  const discoveredMetadata = around.discovered
    ? mergeModelMetadata(model.discoveredMetadata, around.discovered)
    : model.discoveredMetadata
  // A missing registry or one without a version counts as 0 and therefore as old.
  const isOldRegistry = (registry?.schemaVersion ?? 0) < 4
  // The old lookup steps in only where the user left reasoning unset; a stated true or false keeps
  // the registry's efforts out.
  const fromRegistry =
    model.reasoning === undefined && isOldRegistry ? registryEffortMetadata(registry, model.id, agent) : undefined
  // Reasoning without a list of efforts gives an empty list, the same as reasoning switched off.
  const efforts = fromRegistry?.efforts ?? (model.reasoning ? (model.reasoningEfforts ?? []) : [])
  // A wish outside the listed efforts is dropped further down, not clamped: with low and high
  // listed, a wish for medium falls back to defaultEffortForCapabilities.
  const wanted = model.reasoning ? model.reasoningDefaultEffort : undefined
  const isFast = agent === 'codex' && isOldRegistry && registry !== undefined && isFastInRegistry(registry, model.id)
  const hasWindow = model.contextWindow !== undefined
  // The configuration is cloned, so later changes to the user's model do not reach the record.
  // Optional fields are spread in conditionally, which leaves them absent instead of present with
  // undefined.
  const record: CatalogModel = {
    userModelConfig: structuredClone(model) as unknown as Record<string, unknown>,
    id: model.id,
    ...(discoveredMetadata === undefined ? {} : { discoveredMetadata }),
    ...(model.discoveredSource ? { discoveredSource: model.discoveredSource as DiscoveredSource } : {}),
    ...(model.opaqueModelId ? { opaqueModelId: true } : {}),
    ...(model.discoveredCost ? { cost: model.discoveredCost as NonNullable<CatalogModel['cost']> } : {}),
    ...(model.nameExplicit === undefined ? {} : { nameExplicit: model.nameExplicit }),
    name: model.name,
    ...(agent === 'pi' && model.piApi ? { piApi: model.piApi } : {}),
    ...(model.route ? { route: { ...model.route } } : {}),
    contextWindow: model.contextWindow ?? DEFAULT_CUSTOM_CONTEXT_WINDOW,
    ...(hasWindow ? { contextWindowVerified: true, contextWindowExplicit: true } : {}),
    efforts,
    defaultEffort: fromRegistry
      ? fromRegistry.defaultEffort
      : wanted && efforts.includes(wanted)
        ? wanted
        : defaultEffortForCapabilities(efforts),
    group: `custom:${around.providerId}`,
    defaultEnabled: model.defaultEnabled ?? true,
    ...(model.supportsImageInput === true ? { supportsImageInput: true } : {}),
    ...(model.thinkingToggle === true ? { thinkingToggle: true } : {}),
    ...(isFast ? { supportsFastMode: true } : {}),
  }
  const user = runtimeUserModelMetadata(model)
  // With an old registry and no other source, the user's metadata stands alone and
  // resolveModelMetadata is not asked. One known thing, such as discovered metadata or a base, is
  // enough to open the full lookup.
  const isKnown =
    !isOldRegistry ||
    discoveredMetadata !== undefined ||
    around.base !== undefined ||
    model.selectedInterface !== undefined ||
    has(around.generation)
  const metadata = isKnown
    ? resolveModelMetadata(registry, around.lookUpProviderId ?? around.providerId, model.id, {
        ...(discoveredMetadata ? { own: discoveredMetadata } : {}),
        user,
        agent,
        ...(around.base ? { extra: around.base } : {}),
        ...(has(around.generation) && around.generation ? { inherited: around.generation } : {}),
        ...(model.selectedInterface?.defaults ? { interfaceDefaults: model.selectedInterface.defaults } : {}),
      })
    : user
  // Separates an empty effort list that somebody stated from one that merely results from silence.
  // A registry answer with no efforts still counts as known, since the object itself is truthy. A
  // codex model with reasoning unset and no source for efforts gets effortsUnknown.
  const isEffortKnown = agent === 'pi' || model.reasoning !== undefined || fromRegistry || metadata.efforts
  return { ...applyModelMetadata(record, metadata), ...(isEffortKnown ? {} : { effortsUnknown: true }) }
}

/**
 * Puts the chat protocol under the name used for APIs; other protocols pass through unchanged, as
 * does undefined.
 */
const apiOfProtocol = (wireProtocol: string | undefined) =>
  wireProtocol === 'openai-chat' ? 'openai-completions' : wireProtocol

/** The models of one agent's runtime, each with what the registries and the address are known to say of it. */
export function userModelsFor({
  providerId,
  agent,
  runtime,
  upstream,
  preset,
  registry,
}: {
  providerId: string
  agent: string
  runtime: { models: UserModelConfig[]; wireProtocol?: string; piCatalogProviderId?: string; catalogPresetId?: string }
  upstream: string
  preset: PresetRuntime | undefined
  registry: ModelRegistry | undefined
}): CatalogModel[] {
  // The preset's API is used as a fallback only when its models agree. A model that names none
  // adds undefined to the set, so one with an API beside one without already makes two values and
  // no fallback.
  const presetApis = new Set(preset?.models.map((model) => model.api ?? model.piApi))
  const presetApi = presetApis.size === 1 ? [...presetApis][0] : undefined
  // A model's own route goes before the provider's address. Without trailing slashes, two
  // spellings of one address fall into the same place.
  const endpointOf = (model: UserModelConfig) => withoutTrailingSlashes(model.route?.baseUrl ?? upstream)
  const apiOf = (model: UserModelConfig) =>
    model.api ?? model.piApi ?? presetApi ?? apiOfProtocol(model.route?.wireProtocol ?? runtime.wireProtocol)
  // Gathers what is known under exactly this model id; relatives of the model come in later, as
  // generation.
  const baseMetadata = (model: UserModelConfig): ModelMetadata => {
    const record = providerModelRecord(model.id, endpointOf(model), runtime.wireProtocol, true)
    const piDefaults =
      runtime.piCatalogProviderId === undefined
        ? undefined
        : piNativeCatalogModelDefaults(runtime.piCatalogProviderId, model.id)
    return mergeModelMetadata(
      findBaseModel(BUILT_IN_REGISTRY, model.id)?.defaults,
      findBaseModel(registry, model.id)?.defaults,
      piDefaults,
      record && providerModelMetadata(record),
    )
  }
  // The place joins address and API, so models at one address that speak different APIs do not
  // inherit from each other.
  const described = runtime.models.map((model) => ({
    model,
    base: baseMetadata(model),
    place: `${endpointOf(model)}\n${apiOf(model) ?? ''}`,
  }))
  // Each place gets its own result, looked up later by the described item itself. The items must
  // therefore stay the same objects from here to the loop below.
  const inherited = [...new Set(described.map(({ place }) => place))].map((place) =>
    inheritCapabilities(
      described.filter((item) => item.place === place),
      ({ model }) => model.id,
      ({ base, model }) => mergeModelMetadata(base, model.discoveredMetadata, runtimeUserModelMetadata(model)),
    ),
  )
  return described.map((item) => {
    const { model, base } = item
    // A record of a related generation is sought only when nothing is known of the model itself,
    // so a guess from relatives does not compete with direct knowledge.
    const derived = has(base)
      ? undefined
      : providerModelGenerationRecord(model.id, endpointOf(model), runtime.wireProtocol, runtime.catalogPresetId)
    // An item belongs to one place, so the lookups in the other places add nothing.
    const generation = mergeModelMetadata(
      derived && generationCapabilities(providerModelMetadata(derived)),
      ...inherited.map((ofPlace) => ofPlace.get(item)),
    )
    const nativeApi = resolveCatalogModelNativeApi(registry ?? BUILT_IN_REGISTRY, model.id)
    // A native API found in the registry replaces the one in base. It can also make known
    // non-empty where base was empty, which is why the derived record above is decided on base.
    const known = pickModelMetadata({ ...base, ...(nativeApi === undefined ? {} : { nativeApi }) })
    return toCatalogModel(model, {
      providerId,
      agent,
      registry: registry ?? BUILT_IN_REGISTRY,
      ...(has(known) ? { base: known } : {}),
      ...(has(generation) ? { generation } : {}),
    })
  })
}
