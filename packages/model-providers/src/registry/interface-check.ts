/*
 * Checks the interface part of a version 6 registry and gives the first fault as a short text, or
 * null. Profiles come first and fill a map from profile id to provider; the routes of the models
 * are then checked against that map, so a binding can name only a profile of its route's own
 * provider. Each route also collects the ids it binds, and its preferences may name no others.
 * Models and routes that are not records are passed over without a message.
 */
import { hasOnly, isRecord, type PlainRecord } from 'tamber-shared/is-record'
import { MODEL_ACCESS_AGENTS, MODEL_NATIVE_APIS } from '../vocabulary.ts'
import { validModelMetadata } from './model-metadata.ts'
import { isTextOf, parseHttpUrl } from './value-checks.ts'

const LONGEST_LIST = 4_096
const LONGEST_TEXT = 2_048

const isText = (value: unknown): value is string => isTextOf(value, LONGEST_TEXT)

function isStringList(value: unknown, allowed?: readonly unknown[] | Set<unknown>): value is string[] {
  const isAllowed = (item: unknown) => !allowed || (allowed instanceof Set ? allowed.has(item) : allowed.includes(item))
  // An empty list passes, so callers that need at least one item test the length themselves. The
  // length limit comes before the walk over the items, which an oversized list therefore never
  // reaches.
  return (
    Array.isArray(value) &&
    value.length <= LONGEST_LIST &&
    value.every((item) => isText(item) && isAllowed(item)) &&
    new Set(value).size === value.length
  )
}

const isOptionalList = (value: unknown) => value === undefined || isStringList(value)
const isAgentList = (value: unknown) => isStringList(value, MODEL_ACCESS_AGENTS)

function plainEndpoint(value: unknown): URL | null {
  // An address with a query or a fragment counts as no address, so its origin reads as undefined
  // in profileError.
  const url = isText(value) ? parseHttpUrl(value) : null
  return url && !url.search && !url.hash ? url : null
}

export function isInterfaceRequestPath(value: unknown): boolean {
  // Takes one absolute path such as '/v1/chat'. '//host' fails because a URL parser would read a
  // host there; '%2f' and '%5c' fail as hidden separators, and a '%' without two hex digits fails
  // too. Encoded dots are decoded before the segment test, so '/a/%2e%2e/b' is refused just like
  // '/a/../b'.
  return (
    isText(value) &&
    /^\/(?!\/)[A-Za-z0-9\-._~%!$&()*+,;=:@/]*$/.test(value) &&
    !/%(?![0-9a-f]{2})/i.test(value) &&
    !/%(2f|5c)/i.test(value) &&
    !value.split('/').some((segment) => /^\.{1,2}$/.test(segment.replace(/%2e/gi, '.')))
  )
}

/**
 * Shared by profiles and bindings. Model metadata may hold contextWindowMax elsewhere, but not in
 * the defaults of an interface, hence the extra test after the general one.
 */
const hasValidTerms = (item: PlainRecord) =>
  (item.defaults === undefined ||
    (validModelMetadata(item.defaults) && !Object.hasOwn(item.defaults, 'contextWindowMax'))) &&
  isOptionalList(item.requires) &&
  isOptionalList(item.compatibility) &&
  (item.retired === undefined || typeof item.retired === 'boolean')

function profileError(profile: unknown): string | null {
  if (
    !isRecord(profile) ||
    !isTextOf(profile.id, 256) ||
    !isText(profile.providerId) ||
    !isText(profile.api) ||
    !isStringList(profile.inputBaseUrls) ||
    profile.inputBaseUrls.length === 0 ||
    !hasValidTerms(profile)
  )
    return 'invalid interface profile'
  const origin = plainEndpoint(profile.baseUrl)?.origin
  // Scheme, host and port have to agree between baseUrl and each input address, while paths may
  // differ. An input address that does not parse has no origin, so it ends in this same message.
  if (!origin || profile.inputBaseUrls.some((url) => plainEndpoint(url)?.origin !== origin))
    return 'interface profile crosses credential origin'
  if (profile.requestPath !== undefined && !isInterfaceRequestPath(profile.requestPath))
    return 'invalid interface requestPath'
  if (!isOptionalList(profile.legacyApis)) return 'invalid legacyApis'
  if (!isOptionalList(profile.modelIds)) return 'invalid interface modelIds'
  if (profile.defaultFor !== undefined && !isAgentList(profile.defaultFor)) return 'invalid interface defaultFor'
  return null
}

/** What a rule is for, or null when it is none. */
function recommendationKey(rule: unknown): string | null {
  if (!isRecord(rule) || !hasOnly(rule, ['providerId', 'modelId', 'modelIdPrefix', 'agent'])) return null
  const { providerId, agent, modelId, modelIdPrefix } = rule
  const isExact = modelIdPrefix === undefined
  // Comparing the two tests demands exactly one of modelId and modelIdPrefix: with both set it
  // reads false !== false, with neither true !== true, and either way the rule is refused.
  const isSound =
    isTextOf(providerId, 128) &&
    (MODEL_ACCESS_AGENTS as readonly unknown[]).includes(agent) &&
    (modelId === undefined) !== isExact &&
    isTextOf(isExact ? modelId : modelIdPrefix, 256)
  // The marks '=' and '^' keep an exact rule and a prefix rule with the same text apart. The agent
  // is not part of the key, so two rules that send one model to different agents count as
  // duplicates.
  return isSound ? `${providerId}\0${isExact ? `=${modelId}` : `^${modelIdPrefix}`}` : null
}

function routeError(route: PlainRecord, profileOwners: Map<unknown, unknown>): string | null {
  // Stays empty when the route has no interfaces; then any id under preferredInterfaces is a
  // fault, though an empty list still passes.
  const bound = new Set<unknown>()
  if (route.interfaces !== undefined) {
    if (!Array.isArray(route.interfaces)) return 'invalid interfaces'
    for (const binding of route.interfaces) {
      if (
        !isRecord(binding) ||
        !isText(binding.profileId) ||
        !hasValidTerms(binding) ||
        (binding.wireModelId !== undefined && !isText(binding.wireModelId))
      )
        return 'invalid interface binding'
      const { profileId } = binding
      // The has test is needed besides the comparison: for an unknown id get gives undefined,
      // which would equal the providerId of a route that has none.
      if (!profileOwners.has(profileId) || profileOwners.get(profileId) !== route.providerId || bound.has(profileId))
        return 'invalid interface reference or product'
      bound.add(profileId)
    }
  }
  if (route.preferredInterfaces === undefined) return null
  if (!isRecord(route.preferredInterfaces)) return 'invalid preferredInterfaces'
  const isBound = Object.entries(route.preferredInterfaces).every(
    ([agent, ids]) => (MODEL_ACCESS_AGENTS as readonly string[]).includes(agent) && isStringList(ids, bound),
  )
  return isBound ? null : 'preferredInterfaces must reference bindings'
}

function modelError(model: PlainRecord, profileOwners: Map<unknown, unknown>): string | null {
  const { nativeApis, routes } = model
  // Null and undefined both pass, but an empty list does not.
  const isKnown = nativeApis == null || (isStringList(nativeApis, MODEL_NATIVE_APIS) && nativeApis.length > 0)
  if (!isKnown) return 'invalid nativeApis'
  for (const route of Array.isArray(routes) ? routes : []) {
    const error = isRecord(route) ? routeError(route, profileOwners) : null
    if (error) return error
  }
  return null
}

/** The first fault among interface profiles, recommended agents and the bindings of the models' routes. */
export function modelInterfacesError(registry: PlainRecord): string | null {
  // Any other schema version gives null without a look at its fields.
  if (registry.schemaVersion !== 6) return null
  const { interfaceProfiles = [], recommendedAgents = [], models } = registry
  if (!Array.isArray(interfaceProfiles) || interfaceProfiles.length > LONGEST_LIST)
    return 'interfaceProfiles must be an array'
  const profileOwners = new Map<unknown, unknown>()
  // This loop has to finish before the models are checked, since bindings look up their profile's
  // owner in the map it fills.
  for (const profile of interfaceProfiles) {
    const error = profileError(profile)
    if (error) return error
    if (profileOwners.has(profile.id)) return 'duplicate interface profile'
    profileOwners.set(profile.id, profile.providerId)
  }
  if (!Array.isArray(recommendedAgents) || recommendedAgents.length > LONGEST_LIST)
    return 'recommendedAgents must be an array'
  const rules = new Set<string>()
  for (const rule of recommendedAgents) {
    const key = recommendationKey(rule)
    if (key === null) return 'invalid recommendedAgents rule'
    if (rules.has(key)) return 'duplicate recommendedAgents rule'
    rules.add(key)
  }
  for (const model of Array.isArray(models) ? models : []) {
    const error = isRecord(model) ? modelError(model, profileOwners) : null
    if (error) return error
  }
  return null
}
