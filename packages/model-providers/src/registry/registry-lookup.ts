/*
 * Answers questions about a model that is named by provider and id: which routes serve it, which
 * native API it speaks and which agent suits it. Ids are first brought into the forms that the
 * registry may use, then looked up in the provider's route index. For native APIs, what entries
 * state comes before the prefix rules, and a model named without its provider is asked for as if
 * the gateway served it. Null and undefined are different answers throughout, so callers must not
 * fold them together.
 */
import { MODEL_ACCESS_WIRE_PROTOCOLS } from '../vocabulary.ts'
import { findBaseModel, registryEntryDefaults } from './base-models.ts'
import type { ModelRegistry, RegistryEntry, RegistryRoute } from './registry-record.ts'
import { routesOfProvider, withoutLongWindow } from './resolve-metadata.ts'

/** The product's own gateway, under whose id the registry lists what it serves. */
const GATEWAY = 'zq'
/**
 * As a model id, one of these bare names stands for its whole family: opus matches each route
 * whose id starts with claude-opus-.
 */
const ANTHROPIC_FAMILIES = ['opus', 'sonnet', 'haiku']

/**
 * Lists the spellings under which a route may know the model. For openai, chatgpt/gpt-5[1m] gives
 * itself, chatgpt/gpt-5, gpt-5[1m] and gpt-5. Repeats do no harm, since the list is only searched.
 */
function routeModelCandidates(providerId: string, modelId: string): string[] {
  const ids = [modelId, withoutLongWindow(modelId)]
  if (providerId === 'openai' && modelId.startsWith('chatgpt/')) {
    const bare = modelId.slice('chatgpt/'.length)
    ids.push(bare, withoutLongWindow(bare))
  }
  // Nine characters are the hyphen and the eight digits of a date: claude-sonnet-4-20250514 is
  // also looked up as claude-sonnet-4.
  if (providerId === 'anthropic' && /-\d{8}$/.test(modelId)) ids.push(modelId.slice(0, -9))
  return ids
}

export function matchingModelRegistryRoutes(
  registry: ModelRegistry | null | undefined,
  provider: string,
  model: string,
  agent?: string,
): { entry: RegistryEntry; route: RegistryRoute }[] {
  if (!registry) return []
  const providerId = provider.trim()
  const modelId = model.trim()
  const candidates = routeModelCandidates(providerId, modelId)
  const family = providerId === 'anthropic' && ANTHROPIC_FAMILIES.includes(modelId) ? `claude-${modelId}-` : undefined
  // Filtering keeps the registry's order, so the first match is the route listed first and not the
  // one with the closest spelling. An agent must be named by the route itself; pi gets no
  // exception here, unlike in resolveModelMetadata.
  return routesOfProvider(registry, providerId).all.filter(
    ({ route }) =>
      (candidates.includes(route.modelId) || (family !== undefined && route.modelId.startsWith(family))) &&
      (agent === undefined || route.agents.includes(agent)),
  )
}

export function findModelRegistryRoute(
  registry: ModelRegistry | null | undefined,
  providerId: string,
  modelId: string,
  agent?: string,
) {
  const [match] = matchingModelRegistryRoutes(registry, providerId, modelId, agent)
  // Below schema version 4 the caller gets the registry's own entry object. From 4 on it is a
  // fresh shallow copy in which the defaults cover the entry's fields and the route's forced
  // values cover both.
  if (!match || !registry || registry.schemaVersion < 4) return match
  const { entry, route } = match
  return {
    entry: { ...entry, ...registryEntryDefaults(registry, entry, route), ...route.forceOverrides },
    route,
  }
}

/**
 * Gives the one id under which entries and rules are searched: chatgpt/gpt-5[1m] of openai becomes
 * gpt-5, and grok-4 of xai becomes xai/grok-4. Unlike routeModelCandidates it keeps a trailing
 * date.
 */
function normalizedId(providerId: string, modelId: string): string {
  const id = withoutLongWindow(modelId)
  if (providerId === 'openai' && id.startsWith('chatgpt/')) return id.slice('chatgpt/'.length)
  return providerId === 'xai' && !id.startsWith('xai/') ? `xai/${id}` : id
}

const isWireProtocol = (api: string) => (MODEL_ACCESS_WIRE_PROTOCOLS as readonly string[]).includes(api)
const isChat = (mode: string | undefined) => mode === undefined || mode === 'chat' || mode === 'responses'

/** One answer holds, several answers are none: then the registry says that there is no native API. */
const agreed = <T>(answers: T[]): T | null => (new Set(answers).size === 1 ? (answers[0] as T) : null)

/** A name, null when there is none or the registry contradicts itself, undefined when it can't tell. */
export type NativeApiAnswer = string | null | undefined

export function resolveModelNativeApi(
  registry: ModelRegistry | null | undefined,
  providerId: string,
  modelId: string,
  givenMode?: string,
): NativeApiAnswer {
  if (!registry) return undefined
  const id = normalizedId(providerId, modelId)
  const entries = [
    ...new Set((routesOfProvider(registry, providerId).byModel.get(id) ?? []).map((match) => match.entry)),
  ]
  // One retired entry or one explicit null settles it, even if another entry names an API. This
  // stands before the version check, so it holds for old schemas too.
  if (entries.some((entry) => entry.status === 'retired' || entry.nativeApi === null)) return null
  if (registry.schemaVersion < 3) return undefined
  const stated = entries.flatMap((entry) => entry.nativeApi ?? [])
  // The length is checked first because agreed also gives null for an empty list, which would end
  // the search before the rules are tried.
  if (stated.length > 0) return agreed(stated)
  let mode = givenMode
  // The caller's mode wins, then that of the first entry that has one, then the base model's.
  for (const entry of entries) mode ??= registryEntryDefaults(registry, entry).mode
  mode ??= findBaseModel(registry, id)?.defaults.mode
  let best: { length: number; api: string } | undefined
  for (const rule of registry.nativeApiRules ?? []) {
    const { modelIdPrefix: prefix, nativeApi: api } = rule
    // The rest after the prefix may hold no slash, so a rule for gpt- or an empty prefix never
    // reaches into openai/gpt-7, while openai/ does. A model of a mode other than chat can't get a
    // wire protocol from a rule.
    const fits =
      rule.providerId === providerId &&
      id.startsWith(prefix) &&
      !id.slice(prefix.length).includes('/') &&
      (isChat(mode) || !isWireProtocol(api))
    // The longest prefix wins, and the earlier rule among equals. Starting from -1 lets an empty
    // prefix count as a fallback.
    if (fits && prefix.length > (best?.length ?? -1)) best = { length: prefix.length, api }
  }
  return best?.api
}

/** The native API of a model that is named without its provider. */
export function resolveCatalogModelNativeApi(
  registry: ModelRegistry | null | undefined,
  modelId: string,
  givenMode?: string,
): NativeApiAnswer {
  if (!registry) return undefined
  const base = findBaseModel(registry, modelId)
  // Takes in the entry itself and those that share its base model, so that a sibling's statement
  // can answer for it.
  const family = registry.models.filter(
    (entry) => entry.id === modelId || (base && (entry.id === base.id || entry.modelRef === base.id)),
  )
  const own = family.find((entry) => entry.id === modelId)
  // Only the model's own retirement ends the search; retired siblings are merely passed over
  // below.
  if (own?.status === 'retired') return null
  if (registry.schemaVersion < 3) return undefined
  // The extra array keeps an explicit null as a statement, which flatMap would otherwise not tell
  // from a missing one.
  const stated = family.flatMap((entry) =>
    entry.status !== 'retired' && entry.nativeApi !== undefined ? [entry.nativeApi] : [],
  )
  if (stated.length > 0) return agreed(stated)
  const key = base?.id ?? modelId
  const mode = givenMode ?? (own && registryEntryDefaults(registry, own).mode) ?? base?.defaults.mode
  const onGateway = resolveModelNativeApi(registry, GATEWAY, key, mode)
  // A key with a slash already carries its vendor, so there is no prefix left to guess.
  if (onGateway !== undefined || key.includes('/')) return onGateway
  return behindVendorPrefix(registry, key, mode)
}

/**
 * Tries the vendors that the gateway's rules name. For the key gpt-7, a rule with the prefix
 * openai/gpt- has the part gpt- after its slash, so the gateway is asked for openai/gpt-7. Rules
 * that end in the slash are skipped, as they would fit any key.
 */
function behindVendorPrefix(registry: ModelRegistry, key: string, mode: string | undefined): NativeApiAnswer {
  const candidates = (registry.nativeApiRules ?? []).flatMap((rule) => {
    const slash = rule.modelIdPrefix.lastIndexOf('/') + 1
    const part = rule.modelIdPrefix.slice(slash)
    if (rule.providerId !== GATEWAY || slash === 0 || !part || !key.startsWith(part)) return []
    const api = resolveModelNativeApi(registry, GATEWAY, rule.modelIdPrefix.slice(0, slash) + key, mode)
    return api === undefined ? [] : [{ length: part.length, api }]
  })
  // Without candidates this is -Infinity, the filter finds nothing and the answer is undefined.
  // Vendors whose parts are equally long must agree, else the answer is null.
  const longest = Math.max(...candidates.map((candidate) => candidate.length))
  const answers = candidates.filter((candidate) => candidate.length === longest).map((candidate) => candidate.api)
  return answers.length === 0 ? undefined : agreed(answers)
}

/**
 * A rule for the exact id beats every prefix rule; after that the longest prefix wins, and the
 * earlier rule among equals because the sort is stable. Ids are compared in normalized form, so
 * rules for xai need the xai/ in front.
 */
export function resolveRecommendedAgent(
  registry: ModelRegistry | null | undefined,
  providerId: string,
  modelId: string,
): string | undefined {
  const rules = (registry?.recommendedAgents ?? []).filter((rule) => rule.providerId === providerId)
  const id = normalizedId(providerId, modelId)
  const exact = rules.find((rule) => rule.modelId === id)
  if (exact) return exact.agent
  const prefixes = rules.filter((rule) => rule.modelIdPrefix !== undefined && id.startsWith(rule.modelIdPrefix))
  return prefixes.sort((a, b) => (b.modelIdPrefix?.length ?? 0) - (a.modelIdPrefix?.length ?? 0))[0]?.agent
}
