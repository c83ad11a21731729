/*
 * Tells from parsed answers which kind of server gave them, adds that server's own statements to
 * its models, and ties an address to a provider preset. Detection makes no requests; it judges
 * what the caller collected. On the address side detectionUrl is the common gate, and
 * providerDeploymentRoot narrows it to a server's base. bindDetectedProvider sends deployment
 * presets through boundDeployment and the others through boundOfficial, and gives undefined when
 * either finds no usable address.
 */
import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import {
  bindProviderEndpoint,
  bindProviderPresetRuntime,
  providerEndpointBindings,
} from '../catalog/endpoint-bindings.ts'
import type { PresetRuntime, ProviderPreset } from '../catalog-record.ts'
import { isLoopbackProviderUrl } from '../provider-rules.ts'
import { providerInterfaceDefaultRoute } from '../registry/interface-profiles.ts'
import { type ModelMetadata, mergeModelMetadata } from '../registry/model-metadata.ts'
import { parseHttpUrl, withoutTrailingSlashes } from '../registry/value-checks.ts'
import { type DiscoveredModel, readModelList } from './discovered-models.ts'

export const DETECTION_RULE_VERSION = '2026-10-21'
/**
 * The order is a ranking: detection results keep it, and a caller that takes the first result gets
 * the earliest kind listed here.
 */
export const DEPLOYMENT_PROVIDERS = ['sub2api', 'litellm', 'lmstudio', 'llamacpp', 'vllm'] as const
export type DeploymentKind = (typeof DEPLOYMENT_PROVIDERS)[number]

/** What a server answered to each question, as parsed JSON; nothing where it didn't. */
export interface DeploymentProbeAnswers {
  subPublic?: unknown
  subBilling?: unknown
  liteReady?: unknown
  liteModels?: unknown
  lmModels?: unknown
  lmGreeting?: unknown
  models?: unknown
  llamaProps?: unknown
  vllmVersion?: unknown
}

/**
 * Lets the signs read fields of an absent or malformed answer: the fields come out undefined and
 * the test fails without throwing.
 */
const recordOf = (value: unknown): PlainRecord => (isRecord(value) ? value : {})
const isFilled = (value: unknown) => typeof value === 'string' && value.trim() !== ''
/**
 * An empty array passes, since every holds for no items. Signs that need at least one model check
 * the length themselves.
 */
const isListOf = (value: unknown, check: (item: PlainRecord) => boolean): value is PlainRecord[] =>
  Array.isArray(value) && value.every((item) => isRecord(item) && check(item))
const isWhole = (value: unknown, least: number) => Number.isInteger(value) && (value as number) >= least

/**
 * Each sign wants several independent marks together, because a single field such as a version
 * could come from many servers.
 */
const SIGNS: Record<DeploymentKind, (answers: DeploymentProbeAnswers) => boolean> = {
  sub2api({ subPublic, subBilling }) {
    const data = recordOf(recordOf(subPublic).data)
    const flags = ['hide_ccs_import_button', 'backend_mode_enabled', 'subscription_enabled']
    const billing = recordOf(subBilling)
    return (
      recordOf(subPublic).code === 0 &&
      isFilled(data.version) &&
      flags.every((flag) => typeof data[flag] === 'boolean') &&
      billing.object === 'sub2api.key_billing' &&
      billing.schema_version === 1
    )
  },
  litellm({ liteReady, liteModels }) {
    const ready = recordOf(liteReady)
    const models = recordOf(liteModels).data
    return (
      isFilled(ready.litellm_version) &&
      ready.status === 'healthy' &&
      Array.isArray(ready.success_callbacks) &&
      isListOf(
        models,
        (model) => isFilled(model.model_name) && isRecord(model.litellm_params) && isRecord(model.model_info),
      ) &&
      models.length > 0
    )
  },
  // Model entries with these fields are proof enough. With an empty list there is nothing to
  // inspect, so the greeting has to confirm the server.
  lmstudio({ lmModels, lmGreeting }) {
    const { models } = recordOf(lmModels)
    return (
      isListOf(
        models,
        (model) =>
          isFilled(model.key) &&
          (model.type === 'llm' || model.type === 'embedding') &&
          typeof model.publisher === 'string' &&
          Array.isArray(model.loaded_instances),
      ) &&
      (models.length > 0 || recordOf(lmGreeting).lmstudio === true)
    )
  },
  // Needs both the properties and a model list, though the list may be empty and the number of
  // slots may be 0.
  llamacpp({ llamaProps, models }) {
    const props = recordOf(llamaProps)
    return (
      isRecord(props.default_generation_settings) &&
      isWhole(props.total_slots, 0) &&
      isFilled(props.build_info) &&
      isListOf(recordOf(models).data, (model) => isFilled(model.id))
    )
  },
  // The list is the one that other OpenAI-like servers give too, so ownership, root and a length
  // of at least 1 must hold for each model in it.
  vllm({ vllmVersion, models }) {
    const { data } = recordOf(models)
    return (
      isFilled(recordOf(vllmVersion).version) &&
      isListOf(
        data,
        (model) =>
          isFilled(model.id) && isFilled(model.root) && model.owned_by === 'vllm' && isWhole(model.max_model_len, 1),
      ) &&
      data.length > 0
    )
  },
}

export const detectDeploymentProviders = (answers: DeploymentProbeAnswers): DeploymentKind[] =>
  DEPLOYMENT_PROVIDERS.filter((kind) => SIGNS[kind](answers))

/** Only what all of them say alike. */
function agreedMetadata(all: ModelMetadata[]): ModelMetadata {
  // The first record sets the candidates, for a field that it lacks can't be common to all. Values
  // are compared as JSON, so lists match by content. From {contextWindow: 1, supportsImageInput:
  // true} and {contextWindow: 2, supportsImageInput: true} only the flag remains; no records give
  // an empty result.
  const [first = {}] = all
  return Object.fromEntries(
    Object.entries(first).filter(([field, value]) =>
      all.every((other) => JSON.stringify(other[field as keyof ModelMetadata]) === JSON.stringify(value)),
    ),
  )
}

/** The models with what their own server says of them, below what is known already. */
export function enrichDetectedModels<T extends DiscoveredModel>(
  models: readonly T[],
  kind: DeploymentKind,
  answers: DeploymentProbeAnswers,
): T[] {
  const isStudio = kind === 'lmstudio'
  // LM Studio and LiteLLM have a model list of their own with richer fields. For the other kinds
  // this is undefined and the models come back unchanged in a new array.
  const own = isStudio
    ? recordOf(answers.lmModels).models
    : kind === 'litellm'
      ? recordOf(answers.liteModels).data
      : undefined
  if (!Array.isArray(own)) return [...models]
  const entries = own.filter(isRecord)
  return models.map((model) => {
    // LM Studio may list a loaded model under its instance id and not its key, so both are tried.
    // LiteLLM entries are matched by model_name.
    const matches = entries.filter((entry) =>
      isStudio
        ? entry.key === model.id ||
          (Array.isArray(entry.loaded_instances) &&
            entry.loaded_instances.some((item) => recordOf(item).id === model.id))
        : entry.model_name === model.id,
    )
    // Two LM Studio matches leave it unclear which model is meant, so nothing is added. Several
    // LiteLLM entries may share one name, and those go on to be reduced to what they agree on.
    if (matches.length === 0 || (isStudio && matches.length > 1)) return model
    const said = matches.map((entry) => {
      const mode = isStudio ? { mode: entry.type === 'embedding' ? 'embedding' : 'chat' } : {}
      // Each entry is wrapped as a list of one to reuse readModelList's field names. The id is put
      // in because that reader drops entries without one.
      return readModelList({ data: [{ ...entry, ...mode, id: model.id }] })[0]?.discoveredMetadata ?? {}
    })
    return { ...model, discoveredMetadata: mergeModelMetadata(agreedMetadata(said), model.discoveredMetadata) }
  })
}

/**
 * Gives the parsed address without trailing slashes, or undefined for one with placeholders or a
 * fragment. A query is let through, so callers that can't use one test url.search themselves.
 */
export function detectionUrl(address: string): URL | undefined {
  const url = /[{}]/.test(address) ? null : parseHttpUrl(address)
  // A bare # at the end leaves url.hash empty, so the text is searched as well.
  if (!url || url.hash || address.includes('#')) return undefined
  url.pathname = withoutTrailingSlashes(url.pathname) || '/'
  return url
}

const printed = (url: URL) => withoutTrailingSlashes(url.href)

export function providerDeploymentRoot(address: string): string | undefined {
  const url = detectionUrl(address)
  if (!url || url.search || /\/(responses|completions|messages|models)$/.test(url.pathname)) return undefined
  url.pathname = url.pathname.replace(/\/v1$/, '') || '/'
  return printed(url)
}

const runtimesOf = (preset: ProviderPreset) =>
  Object.entries(preset.runtimes).filter((entry): entry is [string, PresetRuntime] => entry[1] != null)

/**
 * The order of the tests matters. A known deployment id wins over its addresses; {endpoint} or a
 * loopback base makes the preset manual before the wider test for any brace would call it a
 * resource template. One such base is enough, while official needs every base to parse.
 */
export function classifyProviderAddress(
  preset: ProviderPreset,
): 'deployment' | 'official' | 'resource-template' | 'manual' {
  const bases = runtimesOf(preset).map(([, runtime]) => runtime.baseUrl)
  if ((DEPLOYMENT_PROVIDERS as readonly string[]).includes(preset.id)) return 'deployment'
  if (bases.length === 0 || bases.some((base) => base.includes('{endpoint}') || isLoopbackProviderUrl(base)))
    return 'manual'
  if (bases.some((base) => base.includes('{'))) return 'resource-template'
  return bases.every((base) => detectionUrl(base)) ? 'official' : 'manual'
}

/** Addresses that lead to the same place as the preset's own. */
const ALIASES = [
  { preset: 'mistral', own: 'https://api.mistral.ai', accepted: 'https://api.mistral.ai/v1' },
  { preset: 'together', own: 'https://api.together.ai/v1', accepted: 'https://api.together.xyz/v1' },
]

function runtimeMatches(preset: ProviderPreset, agent: string, runtime: PresetRuntime, url: URL): boolean {
  const address = printed(url)
  // Templates are matched by their placeholders, and an address with an explicit port never fits
  // one.
  if (runtime.baseUrl.includes('{')) return !url.port && providerEndpointBindings(runtime.baseUrl, address) !== null
  const own = detectionUrl(runtime.baseUrl)
  if (!own || own.search) return false
  const base = printed(own)
  const route = (baseUrl: string) => providerInterfaceDefaultRoute(preset.id, agent, baseUrl)?.baseUrl
  // Any of four ways is enough: the same address, a listed alias, the same default route, or the
  // address of one model's own route. Two addresses without a route would compare equal as
  // undefined, hence the test before the comparison.
  return (
    base === address ||
    ALIASES.some((alias) => alias.preset === preset.id && alias.own === base && alias.accepted === address) ||
    (route(base) !== undefined && route(base) === route(address)) ||
    runtime.models.some((model) => model.route && withoutTrailingSlashes(model.route.baseUrl) === address)
  )
}

/** The presets of vendors whose address this is. */
export function matchOfficialProviders(address: string, presets: readonly ProviderPreset[]): ProviderPreset[] {
  const url = detectionUrl(address)
  // Loopback addresses belong to no vendor, so they match nothing whatever the presets say.
  if (!url || url.search || isLoopbackProviderUrl(address)) return []
  return presets.filter(
    (preset) =>
      ['official', 'resource-template'].includes(classifyProviderAddress(preset)) &&
      runtimesOf(preset).some(([agent, runtime]) => runtimeMatches(preset, agent, runtime, url)),
  )
}

const STAND_IN = 'https://endpoint.invalid'

/** The deployment's runtime with every address moved to where it was found. */
function boundDeployment(
  preset: ProviderPreset,
  agent: string,
  runtime: PresetRuntime,
  address: string,
): PresetRuntime | undefined {
  const root = providerDeploymentRoot(address)
  const standIn = (template: string) => detectionUrl(template.replace('https://{endpoint}', STAND_IN))
  // Rebasing joins the found root to a path, which is clear only when the template has no path or
  // just /v1.
  const isPlain = (url: URL | undefined): url is URL =>
    url !== undefined && (url.pathname === '/' || url.pathname === '/v1')
  const template = standIn(runtime.baseUrl)
  const route = providerInterfaceDefaultRoute(preset.id, agent, runtime.baseUrl)
  // Where the preset has a default route for this agent, that route's path and protocol replace
  // the runtime's own.
  const kept = route ? standIn(route.baseUrl) : template
  if (root === undefined || !isPlain(template) || !isPlain(kept)) return undefined
  const pathOf = (url: URL) => (url.pathname === '/' ? '' : url.pathname)
  const rebased = (url: string) => {
    const moved = standIn(url)
    return moved?.origin === template.origin ? root + pathOf(moved) + moved.search : undefined
  }
  const { modelsUrl, modelDiscovery, ...rest } = runtime
  const list = modelsUrl === undefined ? undefined : rebased(modelsUrl)
  // A model without a route of its own passes as it is. One whose route can't be moved becomes
  // undefined, which the check below looks for.
  const models = runtime.models.map((model) => {
    const baseUrl = model.route && rebased(model.route.baseUrl)
    return model.route ? (baseUrl === undefined ? undefined : { ...model, route: { ...model.route, baseUrl } }) : model
  })
  // A target needs a base that can be moved, but its models address is optional: one that can't be
  // moved is left out and the target stays.
  const targets = modelDiscovery?.map(({ modelsUrl: targetList, ...target }) => {
    const baseUrl = rebased(target.baseUrl)
    const moved = targetList === undefined ? undefined : rebased(targetList)
    return baseUrl === undefined
      ? undefined
      : { ...target, baseUrl, ...(moved === undefined ? {} : { modelsUrl: moved }) }
  })
  // One address left behind would mix the found server with another place, so the whole binding is
  // given up.
  if ((modelsUrl !== undefined && list === undefined) || models.includes(undefined) || targets?.includes(undefined))
    return undefined
  return {
    ...rest,
    baseUrl: root + pathOf(kept),
    ...(route ? { wireProtocol: route.wireProtocol } : {}),
    ...(list === undefined ? {} : { modelsUrl: list }),
    models: models as PresetRuntime['models'],
    ...(targets ? { modelDiscovery: targets as NonNullable<PresetRuntime['modelDiscovery']> } : {}),
  }
}

function boundOfficial(
  preset: ProviderPreset,
  agent: string,
  runtime: PresetRuntime,
  address: string,
): PresetRuntime | undefined {
  // The address may fit the template of a different agent. The placeholder values found there are
  // used to fill this agent's template too.
  const bindings = runtimesOf(preset)
    .map(([, other]) => (other.baseUrl.includes('{') ? providerEndpointBindings(other.baseUrl, address) : null))
    .find((found) => found !== null)
  const template = runtime.baseUrl
  const filled = template.includes('{') && bindings ? bindProviderEndpoint(template, bindings) : template
  // An address that fits this template is used as typed; otherwise the filled template is used.
  const target = providerEndpointBindings(template, address) ? address : filled
  // Later spreads win: a default route known for the address replaces both the target and what the
  // runtime says.
  const bound = {
    ...bindProviderPresetRuntime(runtime, target),
    baseUrl: target,
    ...providerInterfaceDefaultRoute(preset.id, agent, address),
  }
  // A placeholder that found no value still has its braces, and detectionUrl refuses it here.
  return detectionUrl(bound.baseUrl) ? bound : undefined
}

/** The preset for one agent, at the address that somebody gave. */
export function bindDetectedProvider(
  preset: ProviderPreset,
  agent: string,
  address: string,
): ProviderPreset | undefined {
  const runtime = preset.runtimes[agent]
  const url = detectionUrl(address)
  const kind = classifyProviderAddress(preset)
  // The port rule repeats that of runtimeMatches, so a resource template can't be bound to an
  // address that it wouldn't match.
  if (!runtime || !url || url.search || (kind === 'resource-template' && url.port)) return undefined
  const bind = kind === 'deployment' ? boundDeployment : boundOfficial
  const bound = bind(preset, agent, runtime, printed(url))
  // The result holds the one agent asked for; the preset's other runtimes are dropped, as they
  // haven't been moved.
  return bound && { ...preset, runtimes: { [agent]: { ...bound, baseUrlEditable: true } } }
}
