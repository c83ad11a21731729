/*
 * Builds a catalog provider from a user's description. buildUserProvider settles the sign-in, then
 * for each configured agent finds the preset's terms, writes the routing and has userModelsFor
 * make the models. Afterwards it decides which models show by default and gathers media models
 * into lists of their own. A native subscription leaves this path and is copied from a built-in
 * provider instead. projectXaiApiImageModels works later, on the finished list of providers.
 */
import { BUILTIN_PROVIDERS } from '../catalog/built-in-catalog.ts'
import {
  bindProviderEndpoint,
  bindProviderPresetRuntime,
  providerEndpointBindings,
} from '../catalog/endpoint-bindings.ts'
import { isMimoTokenPlanProvider } from '../catalog/presets.ts'
import type {
  AgentRouting,
  CatalogModel,
  CatalogProvider,
  MediaModel,
  ModelAccessCatalog,
  OAuthDescriptor,
  PresetRuntime,
} from '../catalog-record.ts'
import { providerMediaField } from '../provider-lists.ts'
import { isLoopbackProviderUrl } from '../provider-rules.ts'
import { pickModelMetadata } from '../registry/model-metadata.ts'
import { withoutTrailingSlashes } from '../registry/value-checks.ts'
import { isProviderVideoApi, MODEL_ACCESS_AGENTS, type NativeSubscriptionAuth } from '../vocabulary.ts'
import { defaultWireProtocol, nativeModelAgents } from '../wire-protocols.ts'
import type { UserModelConfig } from './user-models.ts'
import { userModelsFor } from './user-models.ts'

export const LEGACY_XAI_CUSTOM_PROVIDER_RUNTIME_ID = 'custom:xai'
export const XAI_API_CUSTOM_PROVIDER_ID = 'xai-api'
const OFFICIAL_XAI_HOST = 'api.x.ai'

/** A provider as its user describes it. */
export interface UserProviderConfig {
  id: string
  name: string
  auth?: { method?: string; oauth?: OAuthDescriptor; native?: NativeSubscriptionAuth }
  runtimes: Partial<Record<string, UserProviderRuntime>>
}

/**
 * One agent's connection. headersState has effect only when headers is empty, and imageApi and
 * videoApi reach the routing only with values that are recognised there.
 */
export interface UserProviderRuntime {
  baseUrl: string
  catalogPresetId?: string
  requestPath?: string
  headers?: Record<string, string>
  headersState?: 'unknown'
  modelsUrl?: string
  wireProtocol?: string
  piCatalogProviderId?: string
  supportsImageGeneration?: boolean
  imageApi?: string
  videoApi?: string
  models: UserModelConfig[]
}

/** Kept apart from the provider of that name that everybody has. */
export const runtimeCustomProviderId = (id: string) => (id === 'xai' ? LEGACY_XAI_CUSTOM_PROVIDER_RUNTIME_ID : id)
/**
 * Undoes runtimeCustomProviderId, so an id can go to the runtime and back to storage unchanged.
 */
export const storedCustomProviderId = (id: string) => (id === LEGACY_XAI_CUSTOM_PROVIDER_RUNTIME_ID ? 'xai' : id)

/**
 * Asks for HTTPS, the exact host and the path /v1 with or without a final slash. Text that is no
 * URL gives false instead of throwing.
 */
export function isOfficialXaiApiUpstream(address: string | undefined): boolean {
  if (!address || !URL.canParse(address)) return false
  const { protocol, hostname, pathname } = new URL(address)
  return protocol === 'https:' && hostname === OFFICIAL_XAI_HOST && (pathname === '/v1' || pathname === '/v1/')
}

export const xaiApiOfficialRuntimeAgents = (provider: CatalogProvider | undefined) =>
  MODEL_ACCESS_AGENTS.filter((agent) => isOfficialXaiApiUpstream(provider?.routing[agent]?.upstream))

/**
 * The order of the checks decides: a native subscription goes before an OAuth descriptor. OAuth
 * with neither of the two, like a missing or unknown method, ends up as an API key.
 */
function signIn({ auth }: UserProviderConfig): { strategy: string; auth: CatalogProvider['auth'] } {
  if (auth?.method === 'oauth' && auth.native)
    return {
      strategy: auth.native === 'codex' ? 'oauth-passthrough' : 'provider-oauth-header',
      auth: { method: 'oauth', native: auth.native },
    }
  if (auth?.method === 'oauth' && auth.oauth)
    return { strategy: 'oauth-token', auth: { method: 'oauth', oauth: auth.oauth } }
  if (auth?.method === 'none') return { strategy: 'none', auth: { method: 'none' } }
  return { strategy: 'api-key-header', auth: { method: 'apiKey' } }
}

/** The preset's runtime for the address that the user typed, where that still is the preset's. */
function presetTerms(runtime: UserProviderRuntime, agent: string, catalog: Partial<ModelAccessCatalog>) {
  // A preset that does not cover this agent is treated like no preset at all.
  const preset = catalog.presets?.find((candidate) => candidate.id === runtime.catalogPresetId)?.runtimes[agent]
  const bindings = preset ? providerEndpointBindings(preset.baseUrl, runtime.baseUrl) : null
  // The preset is returned even when the typed address does not fit it. isBound then keeps
  // routingFor from using its list address, and presetStillApplies judges the rest.
  if (!preset || !bindings) return { preset, upstream: runtime.baseUrl, isBound: false }
  return {
    preset: bindProviderPresetRuntime(preset, runtime.baseUrl),
    upstream: bindProviderEndpoint(preset.baseUrl, bindings),
    isBound: true,
  }
}

function routingFor(
  runtime: UserProviderRuntime,
  agent: string,
  strategy: string,
  terms: ReturnType<typeof presetTerms>,
): AgentRouting {
  const { upstream } = terms
  // The request for the list carries the key: the preset's own address serves only who is at the preset's address.
  const modelsUrl = (terms.isBound ? terms.preset?.modelsUrl : undefined) ?? runtime.modelsUrl
  const usual = defaultWireProtocol(agent)
  const speaks = runtime.wireProtocol ?? usual
  // Without credentials a route stays enabled only if its address is loopback and the model list,
  // when there is one, is loopback too. Any other strategy skips this test.
  const isReachable =
    strategy !== 'none' ||
    (isLoopbackProviderUrl(upstream) && (modelsUrl === undefined || isLoopbackProviderUrl(modelsUrl)))
  const hasHeaders = Object.keys(runtime.headers ?? {}).length > 0
  // Fields that say nothing are left out. A protocol equal to the agent's usual one is omitted,
  // except for pi, where a stated protocol is written in every case. Configured headers win over a
  // state of unknown.
  return {
    upstream,
    authStrategy: strategy,
    ...(agent === 'codex' && strategy !== 'oauth-passthrough' && speaks === 'openai-responses'
      ? { supportsResponsesCustomTools: false }
      : {}),
    ...(agent === 'codex' && runtime.supportsImageGeneration === true ? { supportsImageGeneration: true } : {}),
    ...(isReachable ? {} : { disabled: true }),
    ...(runtime.requestPath ? { requestPath: runtime.requestPath } : {}),
    ...(runtime.wireProtocol && (agent === 'pi' || runtime.wireProtocol !== usual)
      ? { wireProtocol: runtime.wireProtocol }
      : {}),
    ...(hasHeaders
      ? { headerOverride: { ...runtime.headers }, headerOverrideState: 'configured' }
      : runtime.headersState === 'unknown'
        ? { headerOverrideState: 'unknown' }
        : {}),
    ...(modelsUrl ? { modelsUrl } : {}),
    ...(runtime.piCatalogProviderId ? { piCatalogProviderId: runtime.piCatalogProviderId } : {}),
    ...(runtime.imageApi === 'openai-images' ? { imageApi: runtime.imageApi } : {}),
    ...(isProviderVideoApi(runtime.videoApi) ? { videoApi: runtime.videoApi } : {}),
  }
}

/**
 * Decides whether the preset's models may still supply an API for the user's. Missing values are
 * filled in before comparing: no protocol equals the agent's default, and no request path equals
 * an empty one.
 */
function presetStillApplies(
  runtime: UserProviderRuntime,
  agent: string,
  upstream: string,
  preset: PresetRuntime | undefined,
) {
  const protocolOf = (item: { wireProtocol?: string }) => item.wireProtocol ?? defaultWireProtocol(agent)
  return (
    preset !== undefined &&
    withoutTrailingSlashes(upstream) === withoutTrailingSlashes(preset.baseUrl) &&
    protocolOf(runtime) === protocolOf(preset) &&
    (runtime.requestPath ?? '') === (preset.requestPath ?? '')
  )
}

/** The user's provider as pickers and agents know every other. */
export function buildUserProvider(
  config: UserProviderConfig,
  catalog: Partial<ModelAccessCatalog> = {},
): CatalogProvider {
  const { strategy, auth } = signIn(config)
  // The runtime id marks the provider and its models. The stored id in config is still used for
  // enableNativeModels and for the subscription branch, which translates it itself.
  const id = runtimeCustomProviderId(config.id)
  const agents: string[] = []
  const routing: Record<string, AgentRouting> = {}
  const models: Record<string, CatalogModel[]> = {}
  // Agents come out in the order of MODEL_ACCESS_AGENTS, not in the order of the configuration.
  // Runtimes under a name outside that list are ignored.
  for (const agent of MODEL_ACCESS_AGENTS) {
    const runtime = config.runtimes[agent]
    if (!runtime) continue
    const terms = presetTerms(runtime, agent, catalog)
    agents.push(agent)
    routing[agent] = routingFor(runtime, agent, strategy, terms)
    models[agent] = userModelsFor({
      providerId: id,
      agent,
      runtime,
      upstream: terms.upstream,
      preset: presetStillApplies(runtime, agent, terms.upstream, terms.preset) ? terms.preset : undefined,
      registry: catalog.modelRegistry,
    })
  }
  // The routing built above is dropped here, since a subscription takes the vendor's. Of the
  // models only codex's are passed on, and only a codex subscription uses them.
  if (auth.native) return withOwnSubscription(config, auth.native, models.codex ?? [])

  // Has to wait until the loop has filled routing for all agents, because that whole table is
  // passed on. It must also come before mediaLists, which copies defaultEnabled from these models.
  enableNativeModels(config.id, routing, models, config.runtimes)
  const built: CatalogProvider = {
    ...mediaLists(routing, models),
    id,
    name: config.name,
    source: 'user',
    agents,
    auth,
    routing,
    models,
  }
  // Access is left unset for OAuth. The check needs the finished provider, so it runs on built and
  // not on the configuration.
  if (auth.method !== 'oauth')
    built.access =
      auth.method !== 'none' && isMimoTokenPlanProvider(built)
        ? { kind: 'subscription', product: 'MiMo Token Plan' }
        : { kind: 'api' }
  return built
}

/**
 * The cast hides a possible undefined: an id that is not among the built-in providers would fail
 * at the callers, which take the result apart at once.
 */
const builtIn = (id: string) => BUILTIN_PROVIDERS.find((provider) => provider.id === id) as CatalogProvider

/** A sign-in with a subscription of the user's own serves what the vendor's own provider serves. */
function withOwnSubscription(
  { id, name }: UserProviderConfig,
  native: NativeSubscriptionAuth,
  codexModels: CatalogModel[],
): CatalogProvider {
  // Spread after the vendor's fields in both branches, so the user's id, name, source and sign-in
  // replace the vendor's.
  const own = {
    id: runtimeCustomProviderId(id),
    name,
    source: 'user' as const,
    auth: { method: 'oauth' as const, native },
  }
  if (native === 'codex') {
    // The image lists are taken out by destructuring. The rest stays as the vendor has it, except
    // that codex shows the user's own models, or none without a codex runtime.
    const { imageModels, imageDefaults, ...openai } = builtIn('openai')
    return { ...openai, ...own, models: { ...openai.models, codex: codexModels } }
  }
  const { imageModels, imageDefaults, videoModels, videoDefaults, ...vendor } = builtIn(
    native === 'claude' ? 'anthropic' : 'xai',
  )
  // Copies each route, so the built-in provider keeps its own strategy. For Claude Code the API
  // key header is also deleted, and the set prevents a second mention when the vendor's route
  // already lists it.
  const routing = Object.fromEntries(
    Object.entries(vendor.routing).map(([agent, route]) => [
      agent,
      {
        ...route,
        authStrategy: 'provider-oauth-header',
        ...(native === 'claude' && agent === 'claude-code'
          ? { headerDelete: [...new Set([...(route?.headerDelete ?? []), 'x-api-key'])] }
          : {}),
      },
    ]),
  )
  // Claude ends with an empty list of agents although its routes remain in routing.
  return { ...vendor, ...own, routing, ...(native === 'claude' ? { agents: [] } : {}) }
}

/**
 * Chat models and models without a mode have no media field and give false.
 */
const isMedia = (model: CatalogModel) =>
  providerMediaField(model.mode) !== undefined && providerMediaField(model.mode) !== null

/** Where the user says nothing, a model shows for the agents that reach it without conversion. */
function enableNativeModels(
  id: string,
  routing: Record<string, AgentRouting>,
  models: Record<string, CatalogModel[]>,
  runtimes: UserProviderConfig['runtimes'],
) {
  for (const [agent, list] of Object.entries(models)) {
    // Has to be read from the user's configuration: toCatalogModel has already turned an unset
    // defaultEnabled into true, so the catalog model no longer shows whether anybody decided.
    const decided = new Set(
      runtimes[agent]?.models.flatMap((model) => (model.defaultEnabled === undefined ? [] : model.id)),
    )
    models[agent] = list.map((model) => {
      if (isMedia(model) || decided.has(model.id)) return model
      // A makeshift provider with just an id, a source and the routing; the cast covers the fields
      // that are absent.
      const provider = { id, routing, source: 'user' } as CatalogProvider
      const isNative = nativeModelAgents(provider, { [agent]: model }).includes(agent)
      return { ...model, defaultEnabled: isNative }
    })
  }
}

type MediaField = 'imageModels' | 'videoModels' | 'audioModels' | 'embeddingModels'

/**
 * Collects media models from all agents into one list per kind, with one record per model id.
 */
function mediaLists(routing: Record<string, AgentRouting>, models: Record<string, CatalogModel[]>) {
  const lists: Partial<Record<MediaField, MediaModel[]>> = {}
  // Only images and videos can have serving agents. For audio and embeddings the result is empty,
  // which the loop below takes as no restriction.
  const servingAgents = (field: MediaField) =>
    Object.keys(routing).filter((agent) =>
      field === 'imageModels'
        ? routing[agent]?.imageApi === 'openai-images'
        : field === 'videoModels' && routing[agent]?.videoApi !== undefined,
    )
  for (const [agent, list] of Object.entries(models))
    for (const model of list) {
      const field = providerMediaField(model.mode) as MediaField | undefined | null
      if (!field) continue
      const serving = servingAgents(field)
      // Once some agent has a fitting media API, models listed under other agents are skipped.
      // Without such an agent they are all taken.
      if (serving.length > 0 && !serving.includes(agent)) continue
      const media = lists[field] ?? []
      lists[field] = media
      // The first agent to list an id provides the record; later ones do not change its name or
      // metadata.
      const known = media.find((candidate) => candidate.id === model.id)
      if (known) {
        // Several serving agents can make this model, so it is no longer tied to the first.
        // Without serving agents the first one stays as its source.
        if (serving.length > 0) delete known.sourceAgent
        continue
      }
      media.push({
        ...pickModelMetadata(model),
        id: model.id,
        name: model.name,
        ...(model.mode === undefined ? {} : { mode: model.mode }),
        ...(model.defaultEnabled === undefined ? {} : { defaultEnabled: model.defaultEnabled }),
        ...(model.discoveredMetadata === undefined ? {} : { discoveredMetadata: model.discoveredMetadata }),
        sourceAgent: agent,
      } as MediaModel)
    }
  return lists
}

/** The user's own xAI account makes the same pictures as the subscription does. */
export function projectXaiApiImageModels(providers: readonly CatalogProvider[]): readonly CatalogProvider[] {
  const images = providers.find((provider) => provider.id === 'xai')?.imageModels
  // Takes in only the user's API key provider with that exact id, at least one official route and
  // no image models yet, so an existing list is not overwritten.
  const takesThem = (provider: CatalogProvider) =>
    provider.id === XAI_API_CUSTOM_PROVIDER_ID &&
    provider.source === 'user' &&
    provider.auth.method === 'apiKey' &&
    !provider.imageModels?.length &&
    Object.values(provider.routing).some((route) => isOfficialXaiApiUpstream(route?.upstream))
  // With nothing to add, the same array is returned, so callers can compare by identity.
  if (!images?.length || !providers.some(takesThem)) return providers
  // Each receiver gets its own clone, so the two providers do not share model objects.
  return providers.map((provider) =>
    takesThem(provider) ? { ...provider, imageModels: structuredClone(images) } : provider,
  )
}
