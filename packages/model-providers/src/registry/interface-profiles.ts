/*
 * Works out through which addresses and APIs an agent can reach a model, from the provider's
 * interface profiles and the bindings on the model's route, and rewrites model records
 * accordingly. availableModelInterfaces filters and ranks the candidates;
 * providerInterfaceModelRoute picks one of them and puts its API and route on the model. Order
 * matters throughout, because the first fitting entry wins. Changed models and registries are
 * returned as new objects, and the ones passed in stay as they are.
 */
import type { CatalogModel, ModelRoute } from '../catalog-record.ts'
import { PI_MODEL_APIS } from '../vocabulary.ts'
import { providerWireProtocolForApi } from '../wire-protocols.ts'
import { BUILT_IN_REGISTRY } from './built-in-registry.ts'
import { applyModelMetadata } from './catalog-model-metadata.ts'
import { type ModelMetadata, mergeModelMetadata } from './model-metadata.ts'
import type { InterfaceBinding, InterfaceProfile, ModelRegistry } from './registry-record.ts'
import { routesOfProvider } from './resolve-metadata.ts'
import { withoutTrailingSlashes } from './value-checks.ts'

/** What the agents' runtime offers; an interface that needs anything else is not available. */
export const MODEL_INTERFACE_CAPABILITIES: readonly string[] = [
  ...PI_MODEL_APIS.map((api) => `api:${api}`),
  'kimi-tool-ids-v1',
  'chat-image-v1',
]

export interface AvailableInterface {
  profileId: string
  providerId: string
  revision: string
  api: string
  wireModelId: string
  route: ModelRoute
  defaults: ModelMetadata
  compatibility: string[]
  preferred: boolean
  nativeApis?: string[] | null
}

const isPiApi = (api: unknown) => (PI_MODEL_APIS as readonly unknown[]).includes(api)
const isSameBase = (a: string, b: string) => withoutTrailingSlashes(a) === withoutTrailingSlashes(b)
/**
 * A match on an input address is enough, but the route built later uses profile.baseUrl, so a
 * caller may be sent to a different address than the one it gave.
 */
const accepts = (profile: InterfaceProfile, baseUrl: string) =>
  [profile.baseUrl, ...profile.inputBaseUrls].some((url) => isSameBase(url, baseUrl))
/**
 * Without modelIds a profile fits every model; with an empty list it fits none.
 */
const isForModel = (profile: InterfaceProfile, modelId: string) =>
  !profile.modelIds || profile.modelIds.includes(modelId)

const profilesOf = (registry: ModelRegistry, providerId: string) =>
  (registry.interfaceProfiles ?? []).filter((profile) => profile.providerId === providerId)

/** The registry as readers of the version before know it. */
export function projectRegistryV5(registry: ModelRegistry): ModelRegistry {
  if (registry.schemaVersion < 6) return registry
  // Names are taken out here and in the nested maps only to keep them out of the rest objects.
  // Another field that version 5 readers must not see has to be added to one of these patterns, or
  // it is passed on.
  const { interfaceProfiles, recommendedAgents, ...rest } = registry
  return {
    ...rest,
    schemaVersion: 5,
    models: registry.models.map(({ nativeApis, ...model }) => ({
      ...model,
      routes: model.routes.map(({ interfaces, preferredInterfaces, ...route }) => route),
    })),
  }
}

export function withoutRecommendedAgents(registry: ModelRegistry): ModelRegistry {
  if (!registry.recommendedAgents) return registry
  const { recommendedAgents, ...rest } = registry
  return rest
}

/** The interfaces through which the agent may reach the model, best first. */
export function availableModelInterfaces(
  registry: ModelRegistry | null | undefined,
  providerId: string,
  modelId: string,
  baseUrl: string,
  agent: string,
  capabilities: readonly string[] = MODEL_INTERFACE_CAPABILITIES,
): AvailableInterface[] {
  if (!registry || registry.schemaVersion < 6) return []
  const matches = routesOfProvider(registry, providerId).byModel.get(modelId) ?? []
  // Two entries for the same id are ambiguous and give nothing, as does a retired one. No entry at
  // all is no obstacle: the provider's profiles then decide alone.
  if (matches.length > 1 || matches.some(({ entry }) => entry.status === 'retired')) return []
  const [match] = matches
  const explicit = match?.route.interfaces
  const preferred = match?.route.preferredInterfaces?.[agent]
  // Retired profiles and those for other addresses drop out here, so a binding that names one
  // finds no profile below and yields nothing.
  const profiles = profilesOf(registry, providerId).filter((profile) => !profile.retired && accepts(profile, baseUrl))
  // Explicit bindings replace the provider's profiles entirely, even when the list is empty. They
  // also skip the modelIds test, which applies only to the bindings made up here.
  const bindings: InterfaceBinding[] =
    explicit ?? profiles.filter((profile) => isForModel(profile, modelId)).map((profile) => ({ profileId: profile.id }))

  const available = bindings.flatMap((binding): AvailableInterface[] => {
    const profile = profiles.find((candidate) => candidate.id === binding.profileId)
    if (!profile || binding.retired || !isPiApi(profile.api)) return []
    // The binding's compatibility list replaces the profile's, whereas the requires lists of both
    // add up. Each compatibility entry is also a required capability, so one the caller does not
    // offer removes the interface.
    const compatibility = binding.compatibility ?? profile.compatibility ?? []
    const required = [`api:${profile.api}`, ...(profile.requires ?? []), ...(binding.requires ?? []), ...compatibility]
    if (!required.every((capability) => capabilities.includes(capability))) return []
    // Metadata layers rise from route to profile to binding, so the binding has the last word. A
    // preference list for the agent, even an empty one, overrules the profile's defaultFor.
    return [
      {
        profileId: profile.id,
        providerId,
        revision: registry.updatedAt,
        api: profile.api,
        wireModelId: binding.wireModelId ?? modelId,
        route: {
          baseUrl: profile.baseUrl,
          ...optionalWireProtocol(profile.api),
          ...(profile.requestPath === undefined ? {} : { requestPath: profile.requestPath }),
        } as ModelRoute,
        defaults: mergeModelMetadata(match?.route.defaults, profile.defaults, binding.defaults),
        compatibility,
        preferred: preferred ? preferred.includes(profile.id) : (profile.defaultFor ?? []).includes(agent),
        ...(match?.entry.nativeApis === undefined ? {} : { nativeApis: match.entry.nativeApis }),
      },
    ]
  })
  // With preferences ['b', 'a'] and the interfaces a, b, c the ranks are 1, 0 and 10000, which
  // gives b, a, c. Without a list, defaults for the agent rank 0 and the others 10000; the sort is
  // stable, so equals keep the order of the bindings.
  const rank = (item: AvailableInterface) => {
    const place = preferred?.indexOf(item.profileId) ?? -1
    return place >= 0 ? place : item.preferred ? 0 : 10_000
  }
  return available.sort((a, b) => rank(a) - rank(b))
}

function optionalWireProtocol(api: string) {
  const wireProtocol = providerWireProtocolForApi(api)
  return wireProtocol ? { wireProtocol } : {}
}

/** Where an agent reaches a provider when nobody chose an interface. */
export function providerInterfaceDefaultRoute(
  providerId: string,
  agent: string,
  baseUrl: string,
  registry: ModelRegistry = BUILT_IN_REGISTRY,
) {
  // Profiles limited to certain models are left out, as no model is known here. The first fit in
  // registry order wins.
  const profile = profilesOf(registry, providerId).find(
    (candidate) =>
      !candidate.retired &&
      !candidate.modelIds &&
      (candidate.defaultFor ?? []).includes(agent) &&
      accepts(candidate, baseUrl),
  )
  // Undefined both when no profile fits and when its API has no wire protocol; in either case the
  // caller gets no route.
  const wireProtocol = profile && providerWireProtocolForApi(profile.api)
  return wireProtocol ? { baseUrl: profile.baseUrl, wireProtocol } : undefined
}

const apiOfProtocol = (wireProtocol: string | undefined) =>
  wireProtocol === 'openai-chat' ? 'openai-completions' : wireProtocol

/** The model with the interface through which it runs, where the provider declares any. */
export function providerInterfaceModelRoute<T extends CatalogModel>(
  model: T,
  agent: string,
  providerId: string | undefined,
  baseUrl: string,
  assignInterfaceId = false,
  registry: ModelRegistry = BUILT_IN_REGISTRY,
): T {
  // A route with its own request path is left alone, as is a model without a provider.
  if (!providerId || model.route?.requestPath) return model
  const available = availableModelInterfaces(registry, providerId, model.id, baseUrl, agent)
  // 'auto' and an absent id both mean that no interface is fixed, yet they part again below:
  // 'auto' also makes the model's own API irrelevant.
  const chosenId = model.interfaceId !== undefined && model.interfaceId !== 'auto' ? model.interfaceId : undefined
  const isBound = (routesOfProvider(registry, providerId).byModel.get(model.id) ?? []).some(
    ({ route }) => route.interfaces !== undefined,
  )
  // The model is marked unavailable only if some profile of the provider, retired or not, covers
  // the address and the model was bound or had a chosen interface. Otherwise it goes back
  // unchanged.
  if (available.length === 0) {
    const isDeclared = profilesOf(registry, providerId).some((profile) => accepts(profile, baseUrl))
    return isDeclared && (isBound || chosenId !== undefined)
      ? { ...model, interfaceUnavailable: true, availableInterfaces: [] }
      : model
  }
  const ownBase = model.route?.baseUrl
  // A model whose own address is not the target of any available interface keeps its route.
  if (ownBase !== undefined && !available.some((item) => isSameBase(item.route.baseUrl, ownBase))) return model

  // When ids are being assigned, the model's own API counts only for the agent 'pi' on a model
  // without bindings. When they are not, it counts unless the id is 'auto'.
  const usesOwnApi = model.interfaceId !== 'auto' && (!assignInterfaceId || (agent === 'pi' && !isBound))
  const ownApi = usesOwnApi ? (model.api ?? model.piApi ?? apiOfProtocol(model.route?.wireProtocol)) : undefined
  const firstPreferred = available.find((item) => item.preferred)
  const select = () => {
    // A chosen id has no fallback: if it is not available, nothing is selected and the model is
    // marked below.
    if (chosenId !== undefined) return available.find((item) => item.profileId === chosenId)
    // Without an own API the first preferred interface wins. Failing that, a bound model takes the
    // best ranked one, while an unbound model gets none.
    if (ownApi === undefined) return firstPreferred ?? (isBound ? available[0] : undefined)
    // If a profile for this model lists the own API as legacy, the model moves to the first
    // preferred interface. If there is none, or the API is not legacy, an interface with exactly
    // that API is needed.
    const isLegacy = profilesOf(registry, providerId).some(
      (profile) =>
        !profile.retired &&
        isForModel(profile, model.id) &&
        accepts(profile, baseUrl) &&
        profile.legacyApis?.includes(ownApi),
    )
    return (isLegacy ? firstPreferred : undefined) ?? available.find((item) => item.api === ownApi)
  }
  const selected = select()
  if (!selected)
    return chosenId === undefined ? model : { ...model, interfaceUnavailable: true, availableInterfaces: available }
  // With assignInterfaceId a preferred selection is stored as 'auto', so a later call chooses by
  // preference again; any other is pinned by its profile id.
  return {
    ...model,
    ...(assignInterfaceId ? { interfaceId: selected.preferred ? 'auto' : selected.profileId } : {}),
    api: selected.api,
    ...(agent === 'pi' ? { piApi: selected.api } : {}),
    route: selected.route,
    selectedInterface: selected,
    availableInterfaces: available,
  }
}

export function declaredModelInterface(
  providerId: string,
  modelId: string,
  registry: ModelRegistry = BUILT_IN_REGISTRY,
) {
  // Only profiles that name the model count. Two or more would leave the choice open, so the
  // result is then undefined.
  const declared = profilesOf(registry, providerId).filter(
    (profile) => !profile.retired && profile.modelIds?.includes(modelId),
  )
  const [only] = declared
  return only && declared.length === 1 && isPiApi(only.api) ? { api: only.api, baseUrl: only.baseUrl } : undefined
}

export function hasDeclaredProviderInterface(
  model: CatalogModel,
  agent: string,
  providerId: string | undefined,
  baseUrl: string,
  registry: ModelRegistry = BUILT_IN_REGISTRY,
): boolean {
  if (!providerId) return false
  // Registries before version 6 would yield no interfaces, so the built-in one answers for them.
  const known = registry.schemaVersion < 6 ? BUILT_IN_REGISTRY : registry
  return availableModelInterfaces(known, providerId, model.id, baseUrl, agent).some(
    (item) => item.api === model.api && isSameBase(item.route.baseUrl, model.route?.baseUrl ?? baseUrl),
  )
}

export function modelWithInterface<T extends CatalogModel>(model: T, chosen?: AvailableInterface): T {
  if (!chosen) return model
  // The fields after the spread win over the metadata. Unlike providerInterfaceModelRoute this
  // sets piApi whatever the agent, and it clears an earlier unavailable mark.
  return {
    ...applyModelMetadata(model, chosen.defaults),
    interfaceUnavailable: false,
    api: chosen.api,
    piApi: chosen.api,
    route: chosen.route,
    selectedInterface: chosen,
  }
}
