/*
 * Checks the directory of providers and the list of credentials, and gives back either a typed
 * value or the sentence of the first fault met. Both parsers run inside `answer`, which turns a
 * `Refusal` thrown by `ensure` at any depth into a failed result. Models take two passes:
 * `readOwnFacts` checks and remembers what is particular to these providers, then `readModels`
 * sends altered copies through `parseListModelsResponse` and puts the remembered facts back by
 * position. Sets of IDs already seen, made anew for each parse or each provider's models, catch
 * duplicates.
 */
import { hasOnly, isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { Checked } from '../registry/registry-check.ts'
import { parseHttpUrl } from '../registry/value-checks.ts'
import { MODEL_ACCESS_AGENTS } from '../vocabulary.ts'
import { type ModelAccessEntry, parseListModelsResponse } from './model-access-list.ts'

// Providers that an organisation runs with keys of its own: which there are, and how its computers reach them.

export const BYOK_PROVIDERS_PATH = '/api/model-access/byok/providers?schemaVersion=1&codexMedia=1'
export const BYOK_CREDENTIALS_PATH = '/api/model-access/byok/credentials?schemaVersion=1&codexMedia=1'
export const BYOK_IMAGE_MODE = 'image_generation'

export interface ByokImageBinding {
  enabled: true
  modelId: string
  name?: string
  supportsEdit: boolean
  wireModel: string
  litellmModel: string
}

export interface ByokProvider {
  id: string
  name: string
  /**
   * A positive safe integer; credentials carry a field of the same name under the same rule.
   */
  connectionRevision: number
  models: ModelAccessEntry[]
  imageBinding?: ByokImageBinding
}

export interface ByokProvidersResponse {
  schemaVersion: 1
  organizationId: string
  revision: string
  providers: ByokProvider[]
}

/**
 * The status decides which further fields are allowed, and `isCredentialState` refuses a field
 * that belongs to another status.
 */
export type ByokCredential = { providerId: string; connectionRevision: number } & (
  | { status: 'ready'; endpoint: string; apiKey: string }
  | { status: 'pending' }
  | { status: 'error'; code: 'UNAVAILABLE' | 'REVOKED' }
)

export interface ByokCredentialsResponse {
  schemaVersion: 1
  organizationId: string
  credentials: ByokCredential[]
}

/** Ends the check; its message is the answer. */
class Refusal extends Error {}

/**
 * Narrows the type for the lines after the call, so later code may use the value without checking
 * again. Call it only beneath `answer`, or the `Refusal` reaches the caller as an exception.
 */
function ensure(holds: unknown, message: string): asserts holds {
  if (!holds) throw new Refusal(message)
}

/**
 * The first `Refusal` ends the whole read, so no half-checked value gets out and the order of the
 * checks decides which sentence the caller sees.
 */
function answer<T>(read: () => T): Checked<T> {
  try {
    return { ok: true, value: read() }
  } catch (error) {
    // Other errors are faults of the program and not of the input, so they are thrown on and not
    // reported as a bad response.
    if (error instanceof Refusal) return { ok: false, error: error.message }
    throw error
  }
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
const CONTROL = /[\u0000-\u001f\u007f]/

/**
 * Text with space at either end is refused, not trimmed: ' a' fails. The value can therefore be
 * passed on exactly as it was sent.
 */
const isStrictText = (value: unknown, longest: number): value is string =>
  typeof value === 'string' &&
  value.length > 0 &&
  value.length <= longest &&
  value === value.trim() &&
  !CONTROL.test(value)
/**
 * Refuses 0, negative numbers, fractions, numeric strings and integers above 2^53 - 1.
 */
const isRevision = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) > 0
/**
 * A field that isn't listed fails the check, while a listed one may be absent, so callers must
 * still test the fields they need.
 */
const isClosed = (value: unknown, ...fields: string[]): value is PlainRecord =>
  isRecord(value) && hasOnly(value, fields)
/**
 * Both responses share this envelope. Callers name just the fields that they add to it.
 */
const isEnvelope = (value: unknown, ...fields: string[]): value is PlainRecord & { organizationId: string } =>
  isClosed(value, 'schemaVersion', 'organizationId', ...fields) &&
  value.schemaVersion === 1 &&
  isStrictText(value.organizationId, 191)

/**
 * At most 191 characters: 5 for `byok-`, one letter or digit, then up to 185 more. A slash can't
 * occur, which keeps the provider's prefix in a model ID unambiguous.
 */
export const isByokProviderId = (value: unknown): value is string =>
  typeof value === 'string' && /^byok-[a-z0-9][a-z0-9-]{0,185}$/.test(value)
export const isByokImageMode = (mode: unknown) => mode === BYOK_IMAGE_MODE
/**
 * A model without a mode counts as a chat model.
 */
export const isByokSupportedMode = (mode: unknown) =>
  mode === undefined || mode === 'chat' || mode === 'video_generation' || isByokImageMode(mode)

const CHAT_APIS = ['anthropic-messages', 'openai-responses', 'openai-completions']
/**
 * The protocols that each agent may be given. An agent without a row here gets an empty list in
 * `readOwnFacts` and is refused.
 */
const AGENT_PROTOCOLS: Record<string, string[]> = {
  'claude-code': ['anthropic-messages'],
  codex: ['openai-responses', 'openai-completions'],
  pi: CHAT_APIS,
}
const NEEDS_PROTOCOLS = 'BYOK chat models require explicit engine protocols'

/** What the general check of models doesn't know and would refuse. */
interface OwnFacts {
  id: string
  nativeApi?: string
  protocols: Map<string, string>
}

/**
 * Checks a model's shape, ID and mode before the rules for media or chat. `seen` belongs to the
 * caller and is added to here, so it must be shared by the models of one provider and by no
 * others.
 */
function readOwnFacts(providerId: string, model: unknown, seen: Set<unknown>): OwnFacts {
  ensure(isRecord(model) && Array.isArray(model.agents), NEEDS_PROTOCOLS)
  const { id, mode, agents, perAgent, nativeApi } = model as PlainRecord & { agents: unknown[] }
  // 448 leaves room for the longest provider ID, a slash and a model ID of 256: 191 + 1 + 256.
  const longest = typeof id === 'string' && id.startsWith(`${providerId}/`) ? 448 : 256
  ensure(isStrictText(id, longest) && !id.includes('*') && !seen.has(id), 'Invalid or duplicate BYOK model ID')
  seen.add(id)
  ensure(isByokSupportedMode(mode), 'BYOK only supports chat, image_generation and video_generation models')
  // Media models are no chat engine's business: their agents must be an empty list, and `perAgent`
  // must be absent or empty.
  if (mode !== undefined && mode !== 'chat') {
    ensure(agents.length === 0, 'BYOK media models must not declare chat engines')
    const isEmpty = perAgent === undefined || (isRecord(perAgent) && Object.keys(perAgent).length === 0)
    ensure(isEmpty, 'BYOK media models must not declare engine protocols')
    const expected = isByokImageMode(mode) ? 'openai-images' : 'xai-videos'
    // An image model may leave its protocol out, and then the result has none either. A video
    // model must name it: without one, `undefined` is compared with 'xai-videos' and refused.
    const isNamed = !isByokImageMode(mode) || nativeApi !== undefined
    ensure(!isNamed || nativeApi === expected, 'Invalid BYOK media native protocol')
    return { id, protocols: new Map(), ...(isNamed ? { nativeApi: expected } : {}) }
  }
  ensure(agents.length > 0 && isRecord(perAgent), NEEDS_PROTOCOLS)
  ensure(nativeApi === undefined || CHAT_APIS.includes(nativeApi as string), 'Invalid BYOK native protocol')
  const protocols = new Map<string, string>()
  for (const agent of agents) {
    // `Object.hasOwn` keeps an agent called 'constructor' from finding an inherited property and
    // passing it off as an entry.
    const own = typeof agent === 'string' && Object.hasOwn(perAgent, agent) ? perAgent[agent] : undefined
    ensure(typeof agent === 'string' && isRecord(own), 'Invalid BYOK engine')
    const allowed = Object.hasOwn(AGENT_PROTOCOLS, agent) ? (AGENT_PROTOCOLS[agent] as string[]) : []
    ensure(allowed.includes(own.wireProtocol as string), 'Unsupported BYOK engine protocol')
    // A repeated agent simply sets the same entry again. Entries of `perAgent` for agents that
    // aren't listed are not remembered, so they don't return in the result.
    protocols.set(agent, own.wireProtocol as string)
  }
  return { id, protocols, ...(nativeApi === undefined ? {} : { nativeApi: nativeApi as string }) }
}

function readModels(providerId: string, models: unknown[]): ModelAccessEntry[] {
  const seen = new Set<unknown>()
  // Runs over all the models first, so a precise sentence from `readOwnFacts` comes before the
  // general one below.
  const facts = models.map((model) => readOwnFacts(providerId, model, seen))
  // `nativeApi` is taken out here and comes back from `facts` at the end.
  const general = (models as PlainRecord[]).map(({ nativeApi, ...model }, at) => {
    const perAgent: PlainRecord = isRecord(model.perAgent) ? { ...model.perAgent } : {}
    // `pi` and `codex` are shown to the general check with one fixed protocol, whatever they were
    // sent with. The entry for `claude-code` goes through as it is, since `readOwnFacts` has
    // already held it to its single protocol.
    for (const agent of ['pi', 'codex'])
      if (isRecord(perAgent[agent])) perAgent[agent] = { ...perAgent[agent], wireProtocol: 'openai-responses' }
    // The position makes a short and unique ID, such as `byok-model-0` for the first model, so a
    // long prefixed ID isn't measured by the general check.
    return { ...model, id: `byok-model-${at}`, perAgent }
  })
  const checked = parseListModelsResponse({ schemaVersion: 4, models: general })
  ensure(checked.ok, 'Invalid BYOK model metadata')
  // `facts[at]` belongs to the model at the same position, so this step relies on the checked list
  // having the same length and order as the one sent in.
  return checked.value.models.map((model, at) => {
    const { id, nativeApi, protocols } = facts[at] as OwnFacts
    // An agent returns only if the general check kept its entry and a protocol was remembered for
    // it. For media models the map is empty, so `perAgent` ends up as an empty object.
    const perAgent = MODEL_ACCESS_AGENTS.flatMap((agent) => {
      const own = model.perAgent?.[agent]
      const wireProtocol = protocols.get(agent)
      return own && wireProtocol ? [[agent, { ...own, wireProtocol }] as const] : []
    })
    return {
      ...model,
      id,
      ...(nativeApi === undefined ? {} : { nativeApi }),
      perAgent: Object.fromEntries(perAgent),
    }
  })
}

/**
 * `name` alone may be missing. A binding with `enabled: false` is refused and not read as switched
 * off.
 */
function readImageBinding(value: unknown): ByokImageBinding {
  const isSound =
    isClosed(value, 'enabled', 'modelId', 'name', 'supportsEdit', 'wireModel', 'litellmModel') &&
    value.enabled === true &&
    isStrictText(value.modelId, 256) &&
    (value.name === undefined || isStrictText(value.name, 128)) &&
    typeof value.supportsEdit === 'boolean' &&
    isStrictText(value.wireModel, 256) &&
    isStrictText(value.litellmModel, 448)
  ensure(isSound, 'Invalid BYOK image binding')
  return { ...(value as unknown as ByokImageBinding) }
}

export function parseByokProvidersResponse(value: unknown): Checked<ByokProvidersResponse> {
  return answer(() => {
    // No providers at all is a sound directory; more than 100 are refused, not cut short.
    const isDirectory =
      isEnvelope(value, 'revision', 'providers') &&
      isStrictText(value.revision, 256) &&
      Array.isArray(value.providers) &&
      value.providers.length <= 100
    ensure(isDirectory, 'Invalid BYOK provider directory')
    const { organizationId, revision, providers } = value as unknown as ByokProvidersResponse
    // Lives for one parse and makes a second provider with the same ID fail the whole directory.
    const ids = new Set<string>()
    return {
      schemaVersion: 1 as const,
      organizationId,
      revision,
      providers: (providers as unknown[]).map((provider): ByokProvider => {
        // Each provider needs between 1 and 2,000 models, and one unsound provider refuses all the
        // others with it.
        const isSound =
          isClosed(provider, 'id', 'name', 'connectionRevision', 'models', 'imageBinding') &&
          isByokProviderId(provider.id) &&
          !ids.has(provider.id) &&
          isStrictText(provider.name, 128) &&
          isRevision(provider.connectionRevision) &&
          Array.isArray(provider.models) &&
          provider.models.length >= 1 &&
          provider.models.length <= 2_000
        ensure(isSound, 'Invalid or duplicate BYOK provider')
        const { id, name, connectionRevision, models, imageBinding } = provider as unknown as ByokProvider
        ids.add(id)
        return {
          id,
          name,
          connectionRevision,
          models: readModels(id, models),
          ...(imageBinding === undefined ? {} : { imageBinding: readImageBinding(imageBinding) }),
        }
      }),
    }
  })
}

/**
 * Takes https at any host, and http only at the local machine. Text that doesn't parse leaves
 * `url` null and fails.
 */
function isEndpoint(value: unknown): boolean {
  const url = isStrictText(value, 2_048) ? parseHttpUrl(value) : null
  // A parsed URL keeps the brackets around an IPv6 host, hence `[::1]`.
  const isLocal = ['localhost', '127.0.0.1', '[::1]'].includes(url?.hostname ?? '')
  // The raw text is searched because a bare '?' or '#' at the end leaves the parsed query or
  // fragment empty.
  return url !== null && (url.protocol === 'https:' || isLocal) && !/[?#]/.test(value as string)
}

function isCredentialState(credential: PlainRecord): boolean {
  // The three common fields are always allowed; the arguments name what this status adds to them.
  const only = (...fields: string[]) => hasOnly(credential, ['providerId', 'connectionRevision', 'status', ...fields])
  switch (credential.status) {
    case 'ready':
      return only('endpoint', 'apiKey') && isEndpoint(credential.endpoint) && isStrictText(credential.apiKey, 8_192)
    case 'pending':
      return only()
    case 'error':
      return only('code') && (credential.code === 'UNAVAILABLE' || credential.code === 'REVOKED')
    default:
      return false
  }
}

/**
 * Follows the same pattern as the directory: envelope first, then each credential in turn, with
 * one bad entry refusing the whole list.
 */
export function parseByokCredentialsResponse(value: unknown): Checked<ByokCredentialsResponse> {
  return answer(() => {
    const isSound =
      isEnvelope(value, 'credentials') && Array.isArray(value.credentials) && value.credentials.length <= 100
    ensure(isSound, 'Invalid BYOK credentials response')
    const ids = new Set<unknown>()
    for (const credential of value.credentials as unknown[]) {
      const isNamed =
        isRecord(credential) &&
        isByokProviderId(credential.providerId) &&
        !ids.has(credential.providerId) &&
        isRevision(credential.connectionRevision)
      // The name comes before the state, so a repeated provider is reported as a duplicate even if
      // its state is bad too.
      ensure(isNamed, 'Invalid or duplicate BYOK credential')
      ids.add(credential.providerId)
      ensure(isCredentialState(credential), 'Invalid BYOK credential state')
    }
    // Built only once the loop has passed every entry. Each credential is copied, so changing the
    // result doesn't touch the response.
    return {
      schemaVersion: 1 as const,
      organizationId: value.organizationId,
      credentials: (value.credentials as ByokCredential[]).map((credential) => ({ ...credential })),
    }
  })
}
