/*
 * Turns a catalogue of unknown shape into a typed one, or throws at the first fault it meets.
 * Top-level keys, presets and registry come first; then media lists are checked, projected with
 * the registry, and checked again as part of each provider; last, providers are compared with one
 * another. The smaller checks narrow or cast what earlier ones have proved, so their order matters
 * both for soundness and for which fault is named. An object passed in is changed on the way: its
 * presets and registry are replaced by their parsed forms.
 */
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { CatalogProvider, ModelAccessCatalog } from '../catalog-record.ts'
import {
  findReservedOAuthExtraParam,
  isProviderRequestPath,
  isValidModelRoute,
  withVerifiedStaticWindows,
} from '../provider-rules.ts'
import { isEffort, isValidMetadataField } from '../registry/model-metadata.ts'
import { parseModelRegistry } from '../registry/registry-check.ts'
import type { ModelRegistry } from '../registry/registry-record.ts'
import { isHttpUrl, isPlainHttpsUrl } from '../registry/value-checks.ts'
import { CATALOG_WIRE_PROTOCOLS, MODEL_ACCESS_AGENTS, PI_MODEL_APIS } from '../vocabulary.ts'
import { projectProviderMediaModels } from './media-projection.ts'
import { sanitizePresets } from './presets.ts'

/**
 * Each media list with the field that holds its defaults. Audio has no such field, so nothing is
 * looked up for it.
 */
const MEDIA_LISTS: [list: string, defaults?: string][] = [
  ['imageModels', 'imageDefaults'],
  ['videoModels', 'videoDefaults'],
  ['audioModels'],
  ['embeddingModels', 'embeddingDefaults'],
]
const AUDIO_MODES: unknown[] = ['audio_speech', 'audio_transcription', 'audio_generation', 'realtime']

/**
 * Puts the same prefix before each fault, which the tests match on.
 */
class CatalogFault extends Error {
  constructor(detail: string) {
    super(`[model-providers] invalid catalog: ${detail}`)
  }
}

/**
 * After a call TypeScript treats the condition as true, which is why later lines need few casts.
 * The detail is built before the call, even when the condition holds, so it must not itself fail
 * on odd input.
 */
function ensure(holds: unknown, detail: string): asserts holds {
  if (!holds) throw new CatalogFault(detail)
}

/**
 * A text of spaces passes `isText` but not `isFilledText`.
 */
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isFilledText = (value: unknown): value is string => typeof value === 'string' && value.trim() !== ''
const isIn = (list: readonly unknown[], value: unknown) => list.includes(value)
/**
 * Looks at own properties only, so a name such as 'constructor' gives undefined and not what every
 * object inherits.
 */
const memberOf = (record: PlainRecord, name: string) => (Object.hasOwn(record, name) ? record[name] : undefined)

/** A catalogue from outside, whole and checked, or an error that names its first fault. */
export function parseCatalog(input: unknown): ModelAccessCatalog {
  // A text is parsed here, and a syntax error from that passes through as it is, without the
  // catalogue prefix.
  const catalog: unknown = typeof input === 'string' ? JSON.parse(input) : input
  // An array gets past this line but not past the next ones: `[1]` fails on its key 0, and `[]` on
  // the missing version.
  ensure(typeof catalog === 'object' && catalog !== null, 'root is not an object')
  const root = catalog as PlainRecord
  const other = Object.keys(root).find((key) => !['version', 'providers', 'presets', 'modelRegistry'].includes(key))
  ensure(other === undefined, `catalog.${other} is not allowed`)
  ensure(typeof root.version === 'string', 'catalog.version missing')
  ensure(Array.isArray(root.providers) && root.providers.length > 0, 'catalog.providers missing/empty')

  const presets = sanitizePresets(root.presets)
  // Without a usable preset the key is removed, so callers see an absent list and not an empty
  // one.
  if (presets.length > 0) root.presets = presets
  else delete root.presets
  let registry: ModelRegistry | undefined
  if (root.modelRegistry !== undefined) {
    const parsed = parseModelRegistry(root.modelRegistry)
    // The registry's own error text becomes the detail, so registry faults read like the others.
    if (!parsed.ok) throw new CatalogFault(parsed.error)
    registry = parsed.value
    root.modelRegistry = registry
  }
  // No registry counts as version 0. From version 4 on, a media model may state an empty list of
  // input or output kinds.
  const isMediaAware = (registry?.schemaVersion ?? 0) >= 4

  for (const provider of root.providers) {
    ensure(isRecord(provider), 'provider.id missing')
    // The projection works on these lists, so they are checked before it. At this point the
    // provider's id is still unchecked and may show up in a message as undefined.
    checkMedia(provider, isMediaAware)
  }
  const providers = (root.providers as PlainRecord[]).map((provider) =>
    projectProviderMediaModels(provider as unknown as CatalogProvider, registry, { addDeclared: true }),
  )
  // Runs on the projected providers, not on the input, so what the projection puts in has to meet
  // the same rules.
  for (const provider of providers) checkProvider(provider as unknown as PlainRecord, isMediaAware)
  checkConsistency(providers)
  return { ...(root as unknown as ModelAccessCatalog), providers: providers.map(withVerifiedStaticWindows) }
}

function checkProvider(provider: PlainRecord, isMediaAware: boolean) {
  const { id, auth, agents, routing, models } = provider
  // The id comes first because the messages that follow quote it.
  ensure(isText(id), 'provider.id missing')
  ensure(/^[a-zA-Z0-9_-]+$/.test(id), `provider.id has illegal characters: '${id}'`)
  ensure(isText(provider.name), `provider.name missing for '${id}'`)
  const isMethod = isRecord(auth) && isIn(['oauth', 'apiKey', 'managed', 'none'], auth.method)
  ensure(isMethod, `provider.auth.method invalid for '${id}'`)
  ensure(
    auth.oauth === undefined || auth.method === 'oauth',
    `provider '${id}' auth.oauth not allowed for ${auth.method} method`,
  )
  // A provider with at least one media model may have an empty `agents` array, though the array
  // itself must be there. The media lists are arrays or absent by now, so reading the length
  // cannot fail.
  const hasMedia = MEDIA_LISTS.some(([list]) => ((provider[list] as unknown[]) ?? []).length > 0)
  ensure(Array.isArray(agents) && (agents.length > 0 || hasMedia), `provider.agents missing for '${id}'`)
  ensure(
    agents.every((agent) => isIn(MODEL_ACCESS_AGENTS, agent)),
    `provider.agents has invalid kind for '${id}'`,
  )
  ensure(typeof routing === 'object' && routing !== null, `provider.routing missing for '${id}'`)
  ensure(isRecord(models), `provider.models must be a per-agent map for '${id}'`)
  // Must run before the title check: it proves that each agent's models are an array of records
  // with ids, which the casts on the next line take for granted.
  for (const agent of agents as string[]) checkAgent(id, agent, routing as PlainRecord, models)
  checkTitleModel(id, provider.titleModel, agents as string[], models as Record<string, PlainRecord[]>)
  // The second pass over media, this time on the projected lists.
  checkMedia(provider, isMediaAware)
  // Elsewhere a media model's mode is optional; an audio model must have one, since its list mixes
  // speech, transcription, generation and realtime.
  for (const model of (provider.audioModels as PlainRecord[]) ?? [])
    ensure(isIn(AUDIO_MODES, model.mode), `provider '${id}' audio model '${model.id}' requires an audio mode`)
  checkAccess(id, provider.access)
  if (auth.oauth !== undefined) checkOAuth(id, auth.oauth)
}

/**
 * Both maps must have an own entry for a declared agent. The routing may be an empty object, as
 * all fields checked here are optional, and the model list may be empty too.
 */
function checkAgent(id: string, agent: string, routings: PlainRecord, models: PlainRecord) {
  const routing = memberOf(routings, agent)
  ensure(isRecord(routing), `provider '${id}' declares agent '${agent}' but no routing[${agent}]`)
  const at = `provider '${id}' routing[${agent}]`
  const { upstream, wireProtocol, requestPath, supportsResponsesCustomTools: customTools, modelPrefixes } = routing
  ensure(upstream === undefined || isHttpUrl(upstream), `${at}.upstream invalid`)
  ensure(wireProtocol === undefined || isIn(CATALOG_WIRE_PROTOCOLS, wireProtocol), `${at}.wireProtocol invalid`)
  ensure(agent !== 'claude-code' || wireProtocol !== 'openai-chat', `${at} cannot use openai-chat`)
  ensure(requestPath === undefined || isProviderRequestPath(requestPath), `${at}.requestPath invalid`)
  ensure(
    customTools === undefined || typeof customTools === 'boolean',
    `${at}.supportsResponsesCustomTools must be boolean`,
  )
  if (modelPrefixes !== undefined) {
    // Prefixes may be left out but not given as an empty array. Each is a single segment with its
    // slash: 'chatgpt/' passes, while 'a' and 'a/b/' do not.
    ensure(Array.isArray(modelPrefixes) && modelPrefixes.length > 0, `${at}.modelPrefixes must be a non-empty array`)
    for (const entry of modelPrefixes)
      ensure(
        typeof entry === 'string' && /^[a-zA-Z0-9_-]+\/$/.test(entry),
        `${at}.modelPrefixes entry '${entry}' must be a namespace prefix ending with '/'`,
      )
  }
  const list = memberOf(models, agent)
  ensure(Array.isArray(list), `provider '${id}' declares agent '${agent}' but no models[${agent}]`)
  // The upstream goes along because a model's own route is judged against it.
  for (const model of list) checkModel(id, model, upstream)
}

function checkModel(providerId: string, model: unknown, upstream: unknown) {
  ensure(isRecord(model) && isText(model.id), `model.id missing in provider '${providerId}'`)
  const { id, nativeApi, fastModelId, contextWindow, efforts, defaultEffort } = model
  ensure(isText(model.name), `model.name missing for '${id}'`)
  // `== null` lets both null and absent through, here and for `fastModelId`. `api` and `piApi` may
  // be absent but not null.
  ensure(
    nativeApi == null || isIn(PI_MODEL_APIS, nativeApi) || isValidMetadataField('nativeApi', nativeApi),
    `model.nativeApi invalid for '${id}'`,
  )
  ensure(model.api === undefined || isIn(PI_MODEL_APIS, model.api), `model.api invalid for '${id}'`)
  // A model cannot name itself as its fast variant.
  ensure(
    fastModelId == null || (isFilledText(fastModelId) && fastModelId !== id),
    `model.fastModelId invalid for '${id}'`,
  )
  ensure(model.piApi === undefined || isIn(PI_MODEL_APIS, model.piApi), `model.piApi invalid for '${id}'`)
  // The cast holds because `checkAgent` has already refused an upstream that is neither absent nor
  // an HTTP address.
  ensure(
    model.route === undefined || isValidModelRoute(upstream as string | undefined, model.route),
    `model.route invalid for '${id}' in provider '${providerId}'`,
  )
  // NaN is refused too, as it is not greater than 0.
  ensure(typeof contextWindow === 'number' && contextWindow > 0, `model.contextWindow invalid for '${id}'`)
  ensure(Array.isArray(efforts), `model.efforts must be array for '${id}'`)
  ensure(efforts.every(isEffort), `model.efforts has invalid value for '${id}'`)
  // The default must be stated: null means there is none, and leaving it out is a fault. With an
  // empty `efforts` list only null can pass, since the next check looks the default up in that
  // list.
  ensure(defaultEffort === null || isEffort(defaultEffort), `model.defaultEffort invalid for '${id}'`)
  ensure(
    defaultEffort === null || efforts.includes(defaultEffort),
    `model.defaultEffort not listed in efforts for '${id}'`,
  )
  ensure(model.icon === undefined || isFilledText(model.icon), `model.icon must be a non-empty string for '${id}'`)
}

function checkTitleModel(id: string, title: unknown, agents: string[], models: Record<string, PlainRecord[]>) {
  if (title === undefined) return
  ensure(isText(title), `provider '${id}' titleModel must be a non-empty string`)
  // With no models outside Pi there is nothing to hold the title model against, so any non-empty
  // text passes. The built-in OpenAI provider relies on this, with empty Codex and Claude Code
  // lists. Once another agent has models, the search covers all agents, Pi's list included.
  if (!agents.some((agent) => agent !== 'pi' && models[agent]?.length)) return
  ensure(
    agents.some((agent) => models[agent]?.some((model) => model.id === title)),
    `provider '${id}' titleModel '${title}' not found in any agent's models`,
  )
}

function checkMedia(provider: PlainRecord, isMediaAware: boolean) {
  for (const [list, defaults] of MEDIA_LISTS) {
    // The ids found in a list are what its defaults may point to, so the list is always checked
    // first.
    const ids = checkMediaList(`provider '${provider.id}' ${list}`, provider[list], isMediaAware)
    if (defaults && provider[defaults] !== undefined)
      checkMediaDefaults(`provider '${provider.id}' ${defaults}`, provider[defaults], list, ids)
  }
}

/**
 * An absent list gives an empty set, which makes any defaults for it fail with a message that the
 * list is required.
 */
function checkMediaList(at: string, models: unknown, isMediaAware: boolean): Set<unknown> {
  const ids = new Set<unknown>()
  if (models === undefined) return ids
  ensure(Array.isArray(models), `${at} must be an array`)
  for (const model of models) {
    ensure(isRecord(model), `${at} entry must be an object`)
    const { id, mode, modalities, officialDocs } = model
    ensure(isText(id), `${at} entry missing id`)
    ensure(isText(model.name), `${at} '${id}' missing name`)
    // Ids must be unique within one list; the same id may appear in another list, as each call
    // starts a new set.
    ensure(!ids.has(id), `${at} has duplicate id '${id}'`)
    ids.add(id)
    ensure(mode === undefined || isValidMetadataField('mode', mode), `model '${id}' mode invalid`)
    if (modalities !== undefined) {
      ensure(isRecord(modalities), `${at} '${id}' modalities must be an object`)
      // Both directions are required once `modalities` is given: a missing one is not an array and
      // fails in `checkModality`.
      for (const field of ['input', 'output'])
        checkModality(`${at} '${id}' modalities.${field}`, modalities[field], isMediaAware)
    }
    ensure(
      officialDocs === undefined || isValidMetadataField('officialDocs', officialDocs),
      `${at} '${id}' officialDocs must be https`,
    )
  }
  return ids
}

/**
 * At most 16 kinds of at most 64 characters, without outer spaces or repeats. An empty list passes
 * only when the registry's version is 4 or higher.
 */
function checkModality(at: string, kinds: unknown, isMediaAware: boolean) {
  const isBounded = Array.isArray(kinds) && kinds.length <= 16 && (isMediaAware || kinds.length > 0)
  ensure(isBounded, `${at} must be a non-empty bounded array`)
  const areWords = kinds.every((kind) => isText(kind) && kind.length <= 64 && kind === kind.trim())
  // A set drops repeats, so ['text', 'text'] gives size 1 against length 2 and is refused.
  ensure(areWords && new Set(kinds).size === kinds.length, `${at} contains invalid values`)
}

function checkMediaDefaults(at: string, defaults: unknown, list: string, ids: Set<unknown>) {
  ensure(isRecord(defaults), `${at} must be an object`)
  // Comes before the ids are compared, so a missing list is reported as such and not as an unknown
  // model.
  ensure(ids.size > 0, `${at} requires ${list}`)
  ensure(isText(defaults.standard), `${at}.standard missing`)
  // `standard` was required above; `draft` and `best` may be absent, but if given must name a
  // model of the list.
  for (const key of ['standard', 'draft', 'best'])
    ensure(defaults[key] === undefined || ids.has(defaults[key]), `${at}.${key} '${defaults[key]}' not in ${list}`)
}

function checkAccess(id: string, access: unknown) {
  if (access === undefined) return
  ensure(isRecord(access), `provider '${id}' access must be an object`)
  ensure(isIn(['subscription', 'api', 'managed'], access.kind), `provider '${id}' access.kind invalid`)
  // Only a subscription must name its product.
  ensure(
    access.kind !== 'subscription' || isFilledText(access.product),
    `provider '${id}' subscription access.product missing`,
  )
}

function checkOAuth(id: string, oauth: unknown) {
  const at = `provider '${id}' auth.oauth`
  ensure(isRecord(oauth), `${at} must be an object`)
  // An absent or null flow means authorization code; the two flows then have different required
  // and forbidden fields.
  const flow = oauth.flow ?? 'authorization-code'
  ensure(flow === 'authorization-code' || flow === 'device-code', `${at}.flow invalid`)
  // `scopes` only has to be a text and may be empty, unlike the other two.
  for (const field of ['tokenUrl', 'clientId', 'scopes'])
    ensure(field === 'scopes' ? typeof oauth.scopes === 'string' : isText(oauth[field]), `${at}.${field} missing`)
  const ensureHttps = (field: string) => ensure(isPlainHttpsUrl(oauth[field]), `${at}.${field} must be https`)
  // Only undefined counts as lacking, so a field of the other flow is refused even when it is
  // null.
  const lacks = (...fields: string[]) => fields.every((field) => oauth[field] === undefined)
  ensureHttps('tokenUrl')
  // Each flow needs its own https address and must not carry the other's fields, so a record
  // cannot be read as both.
  const isDeviceCode = flow === 'device-code'
  if (isDeviceCode) {
    ensureHttps('deviceAuthorizationUrl')
    ensure(
      lacks('authorizeUrl', 'extraAuthParams', 'redirectPort'),
      `${at} authorization-code fields not allowed for device-code`,
    )
  } else {
    ensureHttps('authorizeUrl')
    ensure(
      lacks('deviceAuthorizationUrl', 'extraDeviceParams'),
      `${at} device-code fields not allowed for authorization-code`,
    )
  }
  // A port is a whole number from 1 to 65,535; 0 is refused.
  const port = oauth.redirectPort
  ensure(
    port === undefined || (Number.isInteger(port) && (port as number) >= 1 && (port as number) <= 65_535),
    `${at}.redirectPort invalid`,
  )
  // Only this flow's field needs a look, since the other one was refused above.
  const extraField = isDeviceCode ? 'extraDeviceParams' : 'extraAuthParams'
  const extra = oauth[extraField]
  if (extra !== undefined) {
    ensure(
      isRecord(extra) && Object.values(extra).every((value) => typeof value === 'string'),
      `${at}.${extraField} invalid`,
    )
    // Returns the first extra parameter that would replace one of the flow's own, spelled as the
    // catalogue has it, or null when there is none.
    const reserved = findReservedOAuthExtraParam(extra as Record<string, string>, flow)
    ensure(reserved === null, `${at}.${extraField} cannot override '${reserved}'`)
  }
  if (oauth.modelsDiscoveryUrl !== undefined) ensureHttps('modelsDiscoveryUrl')
}

/** One model of one agent is the same everywhere, whoever serves it. */
function checkConsistency(providers: CatalogProvider[]) {
  // Holds the metadata first seen for each pair of agent and model. Only the fields below are
  // compared, so route, API and cost may differ between providers. The same model may also differ
  // between agents.
  const signatures = new Map<string, string>()
  for (const provider of providers)
    for (const agent of provider.agents)
      for (const model of provider.models[agent] ?? []) {
        const { name, description, contextWindow, efforts, effortDisplayNames, defaultEffort, group, sortOrder } = model
        // Compared as JSON text, so order counts: efforts ['low', 'high'] and ['high', 'low']
        // differ. The `?? null` makes an absent field equal to one that is null.
        const signature = JSON.stringify({
          name,
          description: description ?? null,
          contextWindow,
          efforts,
          effortDisplayNames: effortDisplayNames ?? null,
          defaultEffort,
          group: group ?? null,
          sortOrder: sortOrder ?? null,
        })
        // The NUL character keeps agent and model id apart within the key.
        const key = `${agent}\0${model.id}`
        // A pair met for the first time is compared with itself and passes.
        ensure(
          (signatures.get(key) ?? signature) === signature,
          `model '${model.id}' has inconsistent metadata across providers for agent '${agent}'`,
        )
        signatures.set(key, signature)
      }
}
