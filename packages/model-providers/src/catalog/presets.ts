import { isRecord, type PlainRecord } from 'tamber-shared/is-record'
import type { CatalogProvider, PresetModel, PresetRuntime, ProviderPreset } from '../catalog-record.ts'
import { isProviderRequestPath, isValidModelRoute } from '../provider-rules.ts'
import { providerInterfaceDefaultRoute } from '../registry/interface-profiles.ts'
import { isHttpUrl, parseHttpUrl, withoutTrailingSlashes } from '../registry/value-checks.ts'
import { CATALOG_WIRE_PROTOCOLS, MODEL_ACCESS_AGENTS, PI_MODEL_APIS, PI_REASONING_EFFORTS } from '../vocabulary.ts'
import { isMimoTokenPlanUrl, mimoPresetName } from './mimo-presets.ts'

const isAgent = (value: unknown) => (MODEL_ACCESS_AGENTS as readonly unknown[]).includes(value)
const isPiApi = (value: unknown) => (PI_MODEL_APIS as readonly unknown[]).includes(value)
const isProtocol = (value: unknown) => (CATALOG_WIRE_PROTOCOLS as readonly unknown[]).includes(value)
const isText = (value: unknown): value is string => typeof value === 'string' && value !== ''
const isBlank = (value: unknown) => typeof value !== 'string' || value.trim() === ''
const optional = (value: unknown, check: (value: unknown) => boolean) => value === undefined || check(value)

/** The preset with its shared list of models spread into its runtimes. */
export function expandPresetModels(preset: unknown): unknown {
  if (!isRecord(preset) || !Array.isArray(preset.models)) return preset
  const runtimes = isRecord(preset.runtimes) ? preset.runtimes : {}
  const isRuntimeAgent = (agent: unknown) => typeof agent === 'string' && Object.hasOwn(runtimes, agent)
  const isSound = (model: unknown) => {
    if (!isRecord(model)) return true
    const { engines, engineOverrides } = model
    const areEngines = Array.isArray(engines) && engines.length > 0 && engines.every(isRuntimeAgent)
    const areOverrides =
      isRecord(engineOverrides) &&
      Object.keys(engineOverrides).every(isRuntimeAgent) &&
      Object.values(engineOverrides).every(isRecord)
    return (engines === undefined || areEngines) && (engineOverrides === undefined || areOverrides)
  }
  const { models, ...rest } = preset
  if (!(models as unknown[]).every(isSound)) return preset
  const modelsFor = (agent: string) =>
    (models as unknown[]).flatMap((model) => {
      if (!isRecord(model)) return [model]
      const { engines, engineOverrides, ...fields } = model
      if (Array.isArray(engines) && !engines.includes(agent)) return []
      const own = isRecord(engineOverrides) && Object.hasOwn(engineOverrides, agent) ? engineOverrides[agent] : {}
      return [{ ...fields, ...(own as PlainRecord) }]
    })
  return {
    ...rest,
    runtimes: Object.fromEntries(
      Object.entries(runtimes).map(([agent, runtime]) => [
        agent,
        isRecord(runtime) ? { ...runtime, models: modelsFor(agent) } : runtime,
      ]),
    ),
  }
}

function hasValidReasoning(model: PlainRecord, agent: string): boolean {
  const { reasoning, reasoningEfforts: efforts, reasoningDefaultEffort: wanted } = model
  if ([reasoning, efforts, wanted].every((value) => value === undefined)) return true
  if (agent !== 'pi' || typeof reasoning !== 'boolean') return false
  if (!reasoning) return efforts === undefined && wanted === undefined
  return (
    Array.isArray(efforts) &&
    efforts.length > 0 &&
    efforts.every((effort) => (PI_REASONING_EFFORTS as readonly unknown[]).includes(effort)) &&
    new Set(efforts).size === efforts.length &&
    optional(wanted, (effort) => efforts.includes(effort))
  )
}

const isPresetModel = (agent: string) => (model: unknown) =>
  isRecord(model) &&
  isText(model.id) &&
  isText(model.name) &&
  optional(model.api, isPiApi) &&
  optional(model.piApi, isPiApi) &&
  optional(model.contextWindow, (window) => Number.isFinite(window) && (window as number) > 0) &&
  optional(model.supportsImageInput, (flag) => typeof flag === 'boolean') &&
  hasValidReasoning(model, agent)

function isRuntime(agent: string, runtime: unknown): boolean {
  if (!isAgent(agent) || !isRecord(runtime) || !isText(runtime.baseUrl) || !Array.isArray(runtime.models)) return false
  const { models, supportsImageGeneration: makesImages, piCatalogProviderId } = runtime
  const speaksResponses =
    (runtime.wireProtocol ?? 'openai-responses') === 'openai-responses' ||
    models.some((model) => isRecord(model?.route) && model.route.wireProtocol === 'openai-responses')
  return (
    models.every(isPresetModel(agent)) &&
    optional(runtime.wireProtocol, isProtocol) &&
    optional(makesImages, (flag) => flag === false || (flag === true && agent === 'codex' && speaksResponses)) &&
    optional(
      runtime.headers,
      (headers) => isRecord(headers) && Object.values(headers).every((value) => typeof value === 'string'),
    ) &&
    optional(runtime.baseUrlEditable, (flag) => typeof flag === 'boolean') &&
    optional(piCatalogProviderId, (id) => agent === 'pi' && typeof id === 'string' && /^[a-z0-9-]+$/.test(id))
  )
}

export function isValidPreset(preset: unknown): preset is ProviderPreset {
  return (
    isRecord(preset) &&
    isText(preset.id) &&
    isText(preset.name) &&
    optional(preset.docsUrl, (url) => typeof url === 'string') &&
    optional(preset.authMethod, (method) => method === 'apiKey' || method === 'none') &&
    isRecord(preset.runtimes) &&
    Object.keys(preset.runtimes).length > 0 &&
    Object.entries(preset.runtimes).every(([agent, runtime]) => isRuntime(agent, runtime))
  )
}

function comparableBase(baseUrl: string): string | null {
  const url = parseHttpUrl(baseUrl)
  return url && `${url.origin}${withoutTrailingSlashes(url.pathname) || '/'}${url.search}`
}

const originOf = (url: unknown) => parseHttpUrl(url)?.origin

function repairedRuntime(agent: string, runtime: PresetRuntime, claude: PresetRuntime | undefined): PresetRuntime {
  const repaired: PresetRuntime = { ...runtime }
  const base = comparableBase(runtime.baseUrl)
  const sharesClaudeBase = claude && base !== null && comparableBase(claude.baseUrl) === base
  if (
    agent === 'pi' &&
    !runtime.wireProtocol &&
    sharesClaudeBase &&
    (claude.wireProtocol ?? 'anthropic-messages') === 'anthropic-messages'
  )
    repaired.wireProtocol = 'anthropic-messages'
  if (runtime.models.some((model) => model.route !== undefined && !isValidModelRoute(runtime.baseUrl, model.route)))
    repaired.models = runtime.models.map((model) => {
      const { route, ...rest } = model
      return route === undefined || isValidModelRoute(runtime.baseUrl, route) ? model : (rest as PresetModel)
    })
  if (runtime.modelsUrl !== undefined && !isHttpUrl(runtime.modelsUrl)) delete repaired.modelsUrl
  if (runtime.requestPath !== undefined && !isProviderRequestPath(runtime.requestPath)) delete repaired.requestPath
  if (runtime.modelDiscovery !== undefined) {
    const origin = originOf(runtime.baseUrl)
    const targets = (Array.isArray(runtime.modelDiscovery) ? runtime.modelDiscovery : []).filter(
      (target: unknown) =>
        isRecord(target) &&
        origin !== undefined &&
        originOf(target.baseUrl) === origin &&
        isProtocol(target.wireProtocol) &&
        optional(target.modelsUrl, (url) => originOf(url) === origin) &&
        optional(target.requestPath, isProviderRequestPath),
    )
    if (targets.length === 0) delete repaired.modelDiscovery
    else if (targets.length !== runtime.modelDiscovery.length) repaired.modelDiscovery = targets
  }
  const isSame = Object.keys(runtime).every(
    (key) => runtime[key as keyof PresetRuntime] === repaired[key as keyof PresetRuntime],
  )
  return isSame && Object.keys(runtime).length === Object.keys(repaired).length ? runtime : repaired
}

export function normalizePresetRuntimeOptions(preset: ProviderPreset): ProviderPreset {
  const entries = Object.entries(preset.runtimes) as [string, PresetRuntime][]
  const repaired = entries.map(([agent, runtime]) => [
    agent,
    repairedRuntime(agent, runtime, preset.runtimes['claude-code']),
  ])
  return repaired.every(([, runtime], at) => runtime === entries[at]?.[1])
    ? preset
    : { ...preset, runtimes: Object.fromEntries(repaired) }
}

/** The presets of a catalogue that hold; the others are left out. */
export function sanitizePresets(list: unknown): ProviderPreset[] {
  const kept = new Map<string, ProviderPreset>()
  for (const entry of Array.isArray(list) ? list : []) {
    const expanded = expandPresetModels(entry)
    if (!isValidPreset(expanded) || Object.hasOwn(expanded, 'models') || kept.has(expanded.id)) continue
    const preset = { ...expanded }
    if (preset.regionHint !== 'cn' && preset.regionHint !== 'global') delete preset.regionHint
    if (isBlank(preset.nameEn)) delete preset.nameEn
    if (isBlank(preset.nameZhTW)) delete preset.nameZhTW
    kept.set(preset.id, normalizePresetRuntimeOptions(preset))
  }
  return [...kept.values()]
}

export function sortPresetsForRegion(presets: readonly ProviderPreset[], region?: string): ProviderPreset[] {
  const baseId = ({ id }: ProviderPreset) => {
    const base = id.replace(/-(cn|global)$/, '')
    return base === 'zai-coding-plan' ? 'zhipu-coding-plan' : base
  }
  const first = region === 'global' ? 'global' : 'cn'
  const rank = ({ regionHint }: ProviderPreset) => (regionHint === undefined ? 1 : regionHint === first ? 0 : 2)
  const order = new Intl.Collator('en')
  return [...presets].sort((a, b) => order.compare(baseId(a), baseId(b)) || rank(a) - rank(b))
}

export function presetDisplayName(preset: ProviderPreset, locale: string): string {
  const language = locale.toLowerCase().replaceAll('_', '-')
  const mimoName = mimoPresetName(preset.id, language)
  if (mimoName) return mimoName
  if (language === 'zh-tw' || language.startsWith('zh-hant')) return preset.nameZhTW ?? preset.name
  return language.startsWith('zh') ? preset.name : (preset.nameEn ?? preset.name)
}

const isTokenPlan = (
  addresses: (string | undefined)[],
  models: readonly { route?: { baseUrl: string } | undefined }[],
) =>
  addresses.length > 0 &&
  addresses.every(isMimoTokenPlanUrl) &&
  models.every((model) => !model.route || isMimoTokenPlanUrl(model.route.baseUrl))

const present = <T>(record: Partial<Record<string, T>> | undefined) =>
  Object.values(record ?? {}).filter((value) => value != null) as T[]

export const isMimoTokenPlanProvider = (provider: CatalogProvider) =>
  isTokenPlan(
    present(provider.routing).map((routing) => routing.upstream),
    present(provider.models).flat(),
  )

export const isMimoTokenPlanPreset = (preset: ProviderPreset) =>
  isTokenPlan(
    present(preset.runtimes).map((runtime) => runtime.baseUrl),
    present(preset.runtimes).flatMap((runtime) => runtime.models),
  )

/** A preset without a runtime for Claude Code gets one made from another agent's. */
export function withClaudeProviderRuntime(preset: ProviderPreset): ProviderPreset {
  const source = preset.runtimes.codex ?? preset.runtimes.pi
  if (preset.runtimes['claude-code'] || !source) return preset
  // What only the other agents' runtimes may say stays with them.
  const { supportsImageGeneration, piCatalogProviderId, ...shared } = source
  return {
    ...preset,
    runtimes: {
      ...preset.runtimes,
      'claude-code': {
        ...shared,
        wireProtocol: source.wireProtocol ?? 'openai-responses',
        ...providerInterfaceDefaultRoute(preset.id, 'claude-code', source.baseUrl),
        models: source.models.map(
          ({ piApi, reasoning, reasoningEfforts, reasoningDefaultEffort, ...model }) =>
            ({ ...model, ...(model.api === undefined && piApi ? { api: piApi } : {}) }) as PresetModel,
        ),
      },
    },
  }
}
