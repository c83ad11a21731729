/*
 * Checks a model registry of unknown shape and gives back the same value, or the first fault as a
 * sentence. The schema version is settled first, because it decides which fields and values are
 * allowed further down. Then come the top-level parts, the native API rules, the base models and
 * last the entries, which rely on the base models being sound. From schema 4 on an entry is
 * checked twice: loosely as written, then strictly in each expanded form. The checks return null
 * for no fault, so they can be chained with ?? and stop at the first message.
 */
import { hasOnly, isRecord, type PlainRecord } from 'tamber-shared/is-record'
import {
  MODEL_ACCESS_AGENTS,
  MODEL_ACCESS_V2_AGENTS,
  MODEL_ACCESS_WIRE_PROTOCOLS,
  MODEL_NATIVE_APIS,
  MODEL_REGISTRY_STATUSES,
} from '../vocabulary.ts'
import { expandEntry } from './expand-entries.ts'
import {
  effortListError,
  isEffortList,
  optionalCountError,
  optionalFlagError,
  optionalNumberError,
  optionalTextError,
  otherFieldError,
} from './field-messages.ts'
import { modelInterfacesError } from './interface-check.ts'
import { parseLocalModelCatalog } from './local-models.ts'
import { isEffort, isValidMetadataField, validModelMetadata } from './model-metadata.ts'
import { referencePriceGroupsError, referencePricesError } from './price-check.ts'
import { type BaseModel, MEDIA_MODES, type ModelRegistry, type RegistryEntry } from './registry-record.ts'
import { isCalendarDay, isSlug, isTextOf, isTimestamp } from './value-checks.ts'

export type Checked<T> = { ok: true; value: T } | { ok: false; error: string }

/** Fields by the schema version that brought them. */
const fieldsSince =
  (...steps: [version: number, ...fields: string[]][]) =>
  (version: number) =>
    steps.flatMap(([since, ...fields]) => (version >= since ? fields : []))

/**
 * Schema 3, for example, allows the first three fields and nativeApiRules. The step at 0 also
 * serves an unknown version, so its field names can still be checked.
 */
const registryFields = fieldsSince(
  [0, 'schemaVersion', 'updatedAt', 'models'],
  [3, 'nativeApiRules'],
  [4, 'baseModels', 'localModels'],
  [6, 'interfaceProfiles', 'recommendedAgents'],
)
const entryFields = fieldsSince(
  [1, 'id', 'name', 'status', 'group', 'description', 'contextWindow', 'maxOutputTokens', 'efforts', 'defaultEffort'],
  [1, 'sortOrder', 'supportsFastMode', 'defaultEnabled', 'routes', 'perAgent'],
  [2, 'newSessionDefault'],
  [3, 'nativeApi'],
  [4, 'modelRef', 'supportsImageInput', 'mode', 'modalities', 'officialDocs'],
  // A base model or a route may state these; the entry made of both carries them.
  [4, 'contextWindowMax', 'supportsToolCalls', 'reasoningRequired'],
  [6, 'nativeApis'],
)
/**
 * Price groups come to routes in schema 5, the same version that lets base models hold them, so
 * both have to move together.
 */
const routeFields = fieldsSince(
  [1, 'providerId', 'modelId', 'agents', 'referencePrices'],
  [4, 'defaults', 'forceOverrides', 'overrideReason', 'overrideVerifiedAt'],
  [5, 'referencePriceGroup'],
  [6, 'interfaces', 'preferredInterfaces'],
)
/**
 * overrideError checks the values of just these fields; a name added here needs a check there as
 * well.
 */
const OVERRIDE_FIELDS = ['contextWindow', 'efforts', 'defaultEffort', 'supportsFastMode', 'defaultEnabled']

/**
 * The agents a route may name are not the same as the kinds a default may name: 'pi' is refused on
 * a route, but passes isAgentKind and fails later because no route serves it.
 */
const isRouteAgent = (value: unknown) => (MODEL_ACCESS_V2_AGENTS as readonly unknown[]).includes(value)
const isAgentKind = (value: unknown) => (MODEL_ACCESS_AGENTS as readonly unknown[]).includes(value)
/**
 * From schema 4 on the list of native APIs applies, before that the list of wire protocols.
 */
const isApi = (version: number, value: unknown) =>
  ((version >= 4 ? MODEL_NATIVE_APIS : MODEL_ACCESS_WIRE_PROTOCOLS) as readonly unknown[]).includes(value)
const hasDistinctItems = (list: unknown[]) => new Set(list).size === list.length

/**
 * The set holds the agents that the entry's routes serve. For a media model it is empty, so any
 * default list given is refused.
 */
export function newSessionDefaultError(list: unknown, path: string, agents: ReadonlySet<unknown>): string | null {
  if (list === undefined) return null
  if (!Array.isArray(list) || list.length === 0) return `${path} must be a non-empty array when present`
  const seen = new Set<unknown>()
  for (const agent of list) {
    if (!isAgentKind(agent)) return `${path} must contain only supported agents`
    if (seen.has(agent)) return `${path} must not contain duplicates`
    if (!agents.has(agent)) return `${path} agents must be supported by the model entry`
    seen.add(agent)
  }
  return null
}

export interface OverrideTerms {
  /**
   * Stand in for the efforts when the override lists none of its own.
   */
  baseEfforts?: string[]
  /**
   * When absent, the names of the fields are not checked.
   */
  allowedFields?: readonly string[]
  allowsNullDefault?: boolean
  /**
   * The entry's own default, which still applies when the override changes the efforts but not the
   * default.
   */
  inheritedDefault?: string
  /** Whether a default effort has to stand among the efforts. */
  matchesDefault?: boolean
}

/**
 * Checks one override against what it inherits. With base efforts ['low'], a default of 'high'
 * alone is refused; efforts of ['high'] alone are refused if the inherited default is 'low'.
 */
export function overrideError(override: unknown, path: string, terms: OverrideTerms): string | null {
  if (!isRecord(override)) return `${path} must be an object`
  const { efforts, defaultEffort } = override
  const wrongField =
    (terms.allowedFields && otherFieldError(override, terms.allowedFields, path)) ??
    optionalCountError(override.contextWindow, `${path}.contextWindow`) ??
    effortListError(efforts, `${path}.efforts`)
  if (wrongField) return wrongField
  const isDefault =
    defaultEffort === undefined || isEffort(defaultEffort) || (defaultEffort === null && terms.allowsNullDefault)
  if (!isDefault) return `${path}.defaultEffort must be a supported effort value when present`
  // The override's own list replaces the base list, it doesn't add to it. If neither exists, there
  // is nothing to compare a default with.
  const effective = isEffortList(efforts) ? efforts : terms.baseEfforts
  if (effective && terms.matchesDefault !== false) {
    if (isEffort(defaultEffort) && !effective.includes(defaultEffort as string))
      return `${path}.defaultEffort must be included in ${path}.efforts or the base efforts`
    // Only an absent default inherits. A null one, where allowed, is a statement of its own and
    // skips both comparisons.
    if (defaultEffort === undefined && terms.inheritedDefault && !effective.includes(terms.inheritedDefault))
      return `${path}.efforts must include the inherited base defaultEffort`
  }
  return (
    optionalFlagError(override.supportsFastMode, `${path}.supportsFastMode`) ??
    optionalFlagError(override.defaultEnabled, `${path}.defaultEnabled`)
  )
}

function registryRouteError(route: unknown, path: string, version: number, isMedia: boolean): string | null {
  if (!isRecord(route)) return `${path} must be an object`
  const other = otherFieldError(route, routeFields(version), path)
  if (other) return other
  for (const field of ['defaults', 'forceOverrides'])
    if (route[field] !== undefined && !validModelMetadata(route[field])) return `${path}.${field} is invalid`
  const { overrideReason, agents } = route
  // Blank text is no reason, though the limit of 1,000 counts the text untrimmed.
  const isReason = typeof overrideReason === 'string' && overrideReason.trim() !== '' && overrideReason.length <= 1_000
  if (overrideReason !== undefined && !isReason) return `${path}.overrideReason is invalid`
  // A reason that is present but bad has already returned, so this is reached only when it is
  // absent.
  if (route.forceOverrides !== undefined && !isReason) return `${path}.overrideReason is required for forceOverrides`
  if (route.overrideVerifiedAt !== undefined && !isCalendarDay(route.overrideVerifiedAt))
    return `${path}.overrideVerifiedAt is invalid`
  if (!isSlug(route.providerId)) return `${path}.providerId must use letters, numbers, underscores, or hyphens`
  if (!isTextOf(route.modelId, 256)) return `${path}.modelId must be a non-empty string of at most 256 characters`
  // An empty list passes here for a media model only. The next check then refuses a media model
  // that does name agents, with a message of its own.
  const areAgents =
    Array.isArray(agents) && (isMedia || agents.length > 0) && agents.every(isRouteAgent) && hasDistinctItems(agents)
  if (!areAgents) return `${path}.agents must be a unique non-empty array of supported agents`
  if (isMedia && agents.length > 0) return `${path}.agents must be empty for a media model`
  // Only the form is checked here; entriesError looks up whether the base model has such a group.
  if (route.referencePriceGroup !== undefined && !isSlug(route.referencePriceGroup))
    return `${path}.referencePriceGroup must be a non-empty slug`
  return route.referencePrices === undefined
    ? null
    : referencePricesError(route.referencePrices, `${path}.referencePrices`)
}

/** A fault in what the entry says of the model itself. */
function entryFieldsError(entry: PlainRecord, path: string, version: number, matchesDefault: boolean): string | null {
  // Null is a valid statement here and differs from leaving the field out.
  if (entry.nativeApi !== undefined && entry.nativeApi !== null && !isApi(version, entry.nativeApi))
    return `${path}.nativeApi must be a supported API or null`
  for (const field of ['id', 'name'])
    if (!isTextOf(entry[field], 256)) return `${path}.${field} must be a non-empty string of at most 256 characters`
  for (const field of ['mode', 'modalities', 'officialDocs'] as const)
    if (entry[field] !== undefined && !isValidMetadataField(field, entry[field])) return `${path}.${field} is invalid`
  if (entry.status !== undefined && !(MODEL_REGISTRY_STATUSES as readonly unknown[]).includes(entry.status))
    return `${path}.status must be a supported registry status`
  const wrongField =
    optionalTextError(entry.group, `${path}.group`, 128) ??
    optionalTextError(entry.description, `${path}.description`, 2_000) ??
    optionalCountError(entry.contextWindow, `${path}.contextWindow`) ??
    optionalCountError(entry.maxOutputTokens, `${path}.maxOutputTokens`) ??
    effortListError(entry.efforts, `${path}.efforts`)
  if (wrongField) return wrongField
  const { defaultEffort, efforts } = entry
  // A null default is accepted from schema 4 on; in schema 3 it gets this message.
  if (defaultEffort !== undefined && !isEffort(defaultEffort) && !(version >= 4 && defaultEffort === null))
    return `${path}.defaultEffort must be a supported effort value when present`
  // Skipped in the first pass from schema 4 on, since a route may still add the effort. An entry
  // without efforts has nothing to compare with.
  if (matchesDefault && isEffort(defaultEffort) && isEffortList(efforts) && !efforts.includes(defaultEffort as string))
    return `${path}.defaultEffort must be included in ${path}.efforts`
  return (
    optionalNumberError(entry.sortOrder, `${path}.sortOrder`) ??
    optionalFlagError(entry.supportsImageInput, `${path}.supportsImageInput`) ??
    optionalFlagError(entry.supportsFastMode, `${path}.supportsFastMode`) ??
    optionalFlagError(entry.defaultEnabled, `${path}.defaultEnabled`)
  )
}

/**
 * Gives undefined for anything but a record, so that the search for a mode moves on to the next
 * source.
 */
const modeOf = (value: unknown) => (isRecord(value) ? value.mode : undefined)

/**
 * Checks the entry's own fields, then its routes, and only then perAgent and the session default,
 * because both need the agents collected from the routes.
 */
export function registryEntryError(
  entry: unknown,
  path: string,
  version: number,
  matchesDefault = true,
): string | null {
  if (!isRecord(entry)) return `${path} must be an object`
  const wrongField =
    otherFieldError(entry, entryFields(version), path) ?? entryFieldsError(entry, path, version, matchesDefault)
  if (wrongField) return wrongField
  const { routes, perAgent, efforts, defaultEffort } = entry
  if (!Array.isArray(routes) || routes.length === 0) return `${path}.routes must be a non-empty array`
  const served = new Set<string>()
  const agents = new Set<unknown>()
  for (const [at, route] of routes.entries()) {
    // The route's forced mode wins over its defaults, and those over the entry's mode. This runs
    // before the route itself is checked, so it has to bear a route that is null or no object.
    const mode = modeOf(route?.forceOverrides) ?? modeOf(route?.defaults) ?? entry.mode
    const error = registryRouteError(
      route,
      `${path}.routes[${at}]`,
      version,
      version >= 4 && MEDIA_MODES.includes(mode),
    )
    if (error) return error
    // The zero character keeps the two parts apart: 'a' with 'bc' and 'ab' with 'c' would
    // otherwise give the same key. Both are known to be valid texts by now.
    const key = `${route.providerId}\0${route.modelId}`
    if (served.has(key)) return `${path}.routes[${at}] must be unique`
    served.add(key)
    for (const agent of route.agents) agents.add(agent)
  }
  if (perAgent !== undefined) {
    if (!isRecord(perAgent)) return `${path}.perAgent must be an object when present`
    for (const [agent, override] of Object.entries(perAgent)) {
      const overridePath = `${path}.perAgent.${agent}`
      if (!isRouteAgent(agent)) return `${overridePath} is not a supported agent`
      // An override for an agent that no route serves could not take effect, so it is refused.
      if (!agents.has(agent)) return `${overridePath} must be supported by at least one route`
      // Efforts and default are passed on only when the entry has valid ones; without them the
      // matching comparison in overrideError is left out.
      const error = overrideError(override, overridePath, {
        ...(isEffortList(efforts) ? { baseEfforts: efforts } : {}),
        allowedFields: OVERRIDE_FIELDS,
        allowsNullDefault: version >= 4,
        ...(isEffort(defaultEffort) ? { inheritedDefault: defaultEffort as string } : {}),
        matchesDefault,
      })
      if (error) return error
    }
  }
  // Schema 1 has no session default, and the check of field names has already refused one.
  if (version < 2) return null
  const defaultPath = `${path}.newSessionDefault`
  // A retired entry may not carry the field at all, whatever it contains.
  if (entry.status === 'retired' && entry.newSessionDefault !== undefined)
    return `${defaultPath} is not allowed when ${path}.status is retired`
  return newSessionDefaultError(entry.newSessionDefault, defaultPath, agents)
}

function nativeApiRulesError(rules: unknown, version: number): string | null {
  if (rules === undefined) return null
  if (!Array.isArray(rules)) return 'modelRegistry.nativeApiRules must be an array'
  const seen = new Set<string>()
  for (const rule of rules) {
    const isSound =
      isRecord(rule) &&
      hasOnly(rule, ['providerId', 'modelIdPrefix', 'nativeApi']) &&
      isTextOf(rule.providerId, 128) &&
      isTextOf(rule.modelIdPrefix, 256) &&
      isApi(version, rule.nativeApi)
    if (!isSound) return 'modelRegistry.nativeApiRules contains an invalid rule'
    // Only an equal pair is a duplicate. Prefixes 'a' and 'ab' of one provider may stand side by
    // side.
    const key = `${rule.providerId}\0${rule.modelIdPrefix}`
    if (seen.has(key)) return 'modelRegistry.nativeApiRules must have unique provider/prefix pairs'
    seen.add(key)
  }
  return null
}

function baseModelsError(models: unknown, version: number): string | null {
  if (models === undefined) return null
  if (!Array.isArray(models) || models.length > 2_000) return 'modelRegistry.baseModels is invalid'
  // Before schema 5 price groups count as an unknown field and fall under the general message for
  // invalid data.
  const fields = ['id', 'aliases', 'defaults', ...(version >= 5 ? ['referencePriceGroups'] : [])]
  const names = new Set<unknown>()
  for (const model of models) {
    const isSound =
      isRecord(model) &&
      hasOnly(model, fields) &&
      isTextOf(model.id, 256) &&
      Array.isArray(model.aliases) &&
      model.aliases.length <= 32 &&
      model.aliases.every((alias) => isTextOf(alias, 256)) &&
      validModelMetadata(model.defaults)
    if (!isSound) return 'modelRegistry.baseModels contains invalid data'
    const { id, aliases, defaults, referencePriceGroups } = model as unknown as BaseModel
    const groupsError = referencePriceGroups === undefined ? null : referencePriceGroupsError(referencePriceGroups)
    if (groupsError) return groupsError
    // Compared only when both are given; a base model may state one without the other.
    if (defaults.efforts && defaults.defaultEffort && !defaults.efforts.includes(defaults.defaultEffort))
      return 'modelRegistry.baseModels defaultEffort must be supported'
    // Ids and aliases of all base models share one set, so a name points to one model at most. A
    // model 'base' with the alias 'base' is refused too.
    for (const name of [id, ...aliases]) {
      if (names.has(name)) return 'modelRegistry.baseModels identity is ambiguous'
      names.add(name)
    }
  }
  return null
}

/** A registry from outside, whole as it came, or its first fault. */
export function parseModelRegistry(value: unknown): Checked<ModelRegistry> {
  // The checks hand back messages only, so a caller gets its own object, not a cleaned copy.
  const error = registryError(value)
  return error === null ? { ok: true, value: value as ModelRegistry } : { ok: false, error }
}

function registryError(value: unknown): string | null {
  if (!isRecord(value)) return 'modelRegistry must be an object'
  // The comparison is strict, so the text '4' is not a known version.
  const isKnownVersion = [1, 2, 3, 4, 5, 6].includes(value.schemaVersion as number)
  // With version 0 only the three basic fields are allowed, so an unknown version with an extra
  // field is reported for that field first.
  const version = isKnownVersion ? (value.schemaVersion as number) : 0
  const other = otherFieldError(value, registryFields(version), 'modelRegistry')
  if (other) return other
  if (!isKnownVersion) return 'modelRegistry.schemaVersion must be 1, 2, 3, 4, 5 or 6'
  const interfacesError = modelInterfacesError(value)
  if (interfacesError) return interfacesError
  if (!isTimestamp(value.updatedAt)) return 'modelRegistry.updatedAt must be an ISO timestamp'
  // The parsed catalog serves only as a yes or no; the registry keeps its local models as they
  // came.
  if (value.localModels !== undefined && !parseLocalModelCatalog(value.localModels))
    return 'modelRegistry.localModels is invalid'
  if (!Array.isArray(value.models)) return 'modelRegistry.models must be an array'
  // The order matters: entriesError reads ids, defaults and price groups of the base models
  // without checking them again.
  return (
    nativeApiRulesError(value.nativeApiRules, version) ??
    baseModelsError(value.baseModels, version) ??
    entriesError(value as unknown as ModelRegistry)
  )
}

function entriesError(registry: ModelRegistry): string | null {
  const { schemaVersion: version, localModels } = registry
  const entries = registry.models as unknown[]
  // Keyed by id alone, so a reference by alias stays unresolved. Before schema 4 base models
  // aren't allowed and the map is empty, so any modelRef ends in the message below.
  const baseModels = new Map((registry.baseModels ?? []).map((model) => [model.id as unknown, model]))
  if (entries.some((entry) => isRecord(entry) && entry.modelRef !== undefined && !baseModels.has(entry.modelRef)))
    return 'modelRegistry.modelRef is unresolved'
  const locals = isRecord(localModels) ? (localModels.models as { modelRef?: string }[]) : []
  if (locals.some(({ modelRef }) => modelRef !== undefined && !baseModels.has(modelRef)))
    return 'modelRegistry.localModels.modelRef is unresolved'

  // Gathered before the loop, so that expanding an early entry already knows the ids of later
  // ones. Entries without a text id are left out and get their message in the loop.
  const ids = new Set<string>(
    entries.flatMap((entry) => (isRecord(entry) && typeof entry.id === 'string' ? entry.id : [])),
  )
  const seen = new Set<unknown>()
  for (const [at, entry] of entries.entries()) {
    const path = `modelRegistry.models[${at}]`
    const id = isRecord(entry) && typeof entry.id === 'string' ? entry.id : undefined
    // A repeated id is reported before any other fault of the second entry.
    if (id !== undefined && seen.has(id)) return `${path}.id must be unique`
    seen.add(id)
    const baseMode = isRecord(entry) ? baseModels.get(entry.modelRef)?.defaults.mode : undefined
    // The base model's mode is lent to a shallow copy for the check, and the entry itself stays
    // unchanged. With a base mode of 'image_generation', an entry without a mode whose route names
    // 'codex' is thus refused for having agents.
    const withMode = isRecord(entry) && entry.mode === undefined && baseMode ? { ...entry, mode: baseMode } : entry
    // Before schema 4 this is the only pass, so the default effort must match at once; later
    // versions leave that to the expanded entries.
    const error = registryEntryError(withMode, path, version, version < 4)
    if (error) return error
    const sound = entry as RegistryEntry
    // Without a base model or price groups the set is empty, and any group a route names is
    // unresolved.
    const groups = new Set(baseModels.get(sound.modelRef)?.referencePriceGroups?.map((group) => group.id))
    if (sound.routes.some(({ referencePriceGroup: group }) => group !== undefined && !groups.has(group)))
      return 'modelRegistry.route.referencePriceGroup is unresolved'
    if (version < 4) continue
    // Now the default must stand among the efforts. Efforts ['low'] with default 'high' pass above
    // but fail here if no route adds 'high'. The message keeps the path of the entry as written,
    // since expanded ones have no place in the input.
    for (const expanded of expandEntry(registry, sound, ids)) {
      const expandedError = registryEntryError(expanded, path, version, true)
      if (expandedError) return expandedError
    }
  }
  return null
}
