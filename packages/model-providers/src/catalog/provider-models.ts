import document from '../documents/provider-models.json' with { type: 'json' }
import { BUILT_IN_REGISTRY } from '../registry/built-in-registry.ts'
import { declaredModelInterface } from '../registry/interface-profiles.ts'
import { previousModelGenerations } from '../registry/model-generations.ts'
import { type ModelMetadata, pickModelMetadata } from '../registry/model-metadata.ts'
import { parseHttpUrl, withoutTrailingSlashes } from '../registry/value-checks.ts'
import { sourceProviderForPreset } from '../vocabulary.ts'
import { providerEndpointBindings } from './endpoint-bindings.ts'

/** How the Pi agent's SDK calls a model. What the library doesn't name it passes on. */
export interface PiParameters {
  api: string
  headers?: Record<string, string>
  compat?: Record<string, unknown>
  thinkingLevelMap?: Record<string, string | null>
}

/** A model as one upstream address serves it. */
export interface ProviderModelRecord extends ModelMetadata {
  id: string
  name: string
  upstream: string
  maxOutput?: number
  reasoning?: boolean
  cost?: Record<string, number>
  execution: { pi: PiParameters }
  /** The older record that this one was made from. */
  inheritedFrom?: string
}

interface ProviderModelCatalog {
  generatedAt: string
  providers: Record<string, ProviderModelRecord[]>
}

const FIRST_PARTY = ['openai', 'anthropic', 'google', 'xai', 'deepseek', 'qwen']

const normalized = (upstream: string) => withoutTrailingSlashes(upstream.trim())
const apiOfProtocol = (wireProtocol: string | undefined) =>
  wireProtocol === 'openai-chat' ? 'openai-completions' : wireProtocol
const apiOf = (record: ProviderModelRecord) => record.execution.pi.api

function buildCatalog(): ProviderModelCatalog {
  const source = document as unknown as ProviderModelCatalog
  const declaring = new Set((BUILT_IN_REGISTRY.interfaceProfiles ?? []).map((profile) => profile.providerId))
  const withInterface = (providerId: string, record: ProviderModelRecord) => {
    const declared = declaredModelInterface(providerId, record.id)
    return declared && parseHttpUrl(declared.baseUrl)?.origin === parseHttpUrl(record.upstream)?.origin
      ? {
          ...record,
          upstream: declared.baseUrl,
          execution: { ...record.execution, pi: { ...record.execution.pi, api: declared.api } },
        }
      : record
  }
  return {
    ...source,
    providers: Object.fromEntries(
      Object.entries(source.providers).map(([id, records]) => [
        id,
        declaring.has(id) ? records.map((record) => withInterface(id, record)) : records,
      ]),
    ),
  }
}

export const PROVIDER_MODEL_CATALOG = buildCatalog()

const providerRecords = (id: string) =>
  Object.hasOwn(PROVIDER_MODEL_CATALOG.providers, id) ? (PROVIDER_MODEL_CATALOG.providers[id] ?? []) : []
const ALL_RECORDS = Object.values(PROVIDER_MODEL_CATALOG.providers).flat()
const FIRST_PARTY_RECORDS = FIRST_PARTY.flatMap(providerRecords)

const apisByUpstream = new Map<string, Set<string>>()
const recordsByModel = new Map<string, ProviderModelRecord[]>()
for (const record of ALL_RECORDS) {
  const upstream = normalized(record.upstream)
  const apis = apisByUpstream.get(upstream) ?? new Set()
  apisByUpstream.set(upstream, apis.add(apiOf(record)))
  const key = `${upstream}\n${record.id}`
  const same = recordsByModel.get(key) ?? []
  const text = JSON.stringify(record)
  if (!same.some((other) => JSON.stringify(other) === text)) same.push(record)
  recordsByModel.set(key, same)
}

/** What is known of a model on an address; nothing when it is served there in several ways. */
export function providerModelRecord(
  modelId: string,
  upstream: string,
  wireProtocol?: string,
  matchesAnyApi = false,
): ProviderModelRecord | undefined {
  const api = apiOfProtocol(wireProtocol)
  const isMixed = (apisByUpstream.get(normalized(upstream))?.size ?? 0) > 1
  const records = recordsByModel.get(`${normalized(upstream)}\n${modelId}`) ?? []
  const candidates =
    api === undefined || (matchesAnyApi && isMixed) ? records : records.filter((record) => apiOf(record) === api)
  return candidates.length === 1 ? candidates[0] : undefined
}

export function providerModelsForRoute(upstream: string, wireProtocol?: string): ProviderModelRecord[] {
  return ALL_RECORDS.filter(
    (record) =>
      normalized(record.upstream) === normalized(upstream) &&
      providerModelRecord(record.id, upstream, wireProtocol) === record,
  )
}

/** A record for a model that nobody has described yet, after its nearest older generation. */
export function providerModelGenerationRecord(
  modelId: string,
  upstream: string,
  wireProtocol: string | undefined,
  presetId?: string,
): ProviderModelRecord | undefined {
  const api = apiOfProtocol(wireProtocol)
  if (api === undefined) return undefined
  const pool = [
    ...FIRST_PARTY_RECORDS,
    ...(presetId === undefined ? [] : providerRecords(sourceProviderForPreset(presetId))),
    ...ALL_RECORDS.filter((record) => normalized(record.upstream) === normalized(upstream)),
  ].filter((record) => apiOf(record) === api)
  const source =
    pool.findLast((record) => record.id === modelId) ??
    previousModelGenerations(modelId, pool, (record) => record.id).at(-1)
  if (!source) return undefined
  const { cost, execution, ...known } = source
  const { headers, ...pi } = execution.pi
  return {
    ...known,
    id: modelId,
    name: modelId,
    upstream,
    inheritedFrom: source.id,
    execution: { pi: parametersFor(pi, source.upstream, upstream) },
  }
}

export function providerPresetModelRecord(
  presetId: string | undefined,
  modelId: string,
  api?: string,
  endpoint?: string,
): ProviderModelRecord | undefined {
  if (presetId === undefined) return undefined
  const candidates = providerRecords(sourceProviderForPreset(presetId)).filter(
    (record) => record.id === modelId && (api === undefined || apiOf(record) === api),
  )
  const [record] = candidates
  if (!record || candidates.length > 1) return undefined
  return endpoint === undefined
    ? record
    : { ...record, execution: { pi: parametersFor(record.execution.pi, record.upstream, endpoint) } }
}

/** Some parameters hold for the vendor's own address alone. */
function parametersFor(parameters: PiParameters, upstream: string, address: string): PiParameters {
  const pi = structuredClone(parameters)
  const { compat } = pi
  if (!compat) return pi
  const plain = normalized(address)
  const endpoint = URL.canParse(plain) ? normalized(new URL(plain).href) : plain
  const home = normalized(upstream)
  if (
    pi.api === 'anthropic-messages' &&
    compat.supportsMidConvoEffort === true &&
    !providerEndpointBindings(home, endpoint)
  )
    delete compat.supportsMidConvoEffort
  const isHome = home.includes('{')
    ? !home.includes('{endpoint}') && providerEndpointBindings(home, endpoint) !== null
    : endpoint === home || endpoint === `${home}/v1` || endpoint.startsWith(`${home}/v1/`)
  if (typeof compat.thinkingFormat === 'string' && compat.thinkingFormat !== 'openai' && !isHome)
    delete compat.thinkingFormat
  if (Object.keys(compat).length === 0) delete pi.compat
  return pi
}

/** The one provider of the Pi SDK that knows how to call the model. */
export function providerModelAdapterId(record: ProviderModelRecord, presetId?: string): string | undefined {
  const presetProvider = presetId === undefined ? undefined : sourceProviderForPreset(presetId)
  const adapters = Object.entries(PROVIDER_MODEL_CATALOG.providers).filter(([id, records]) => {
    const compatible = records.filter(
      (other) =>
        apiOf(other) === apiOf(record) &&
        (normalized(other.upstream) === normalized(record.upstream) ||
          (other.upstream.includes('{') && providerEndpointBindings(other.upstream, record.upstream) !== null) ||
          (record.inheritedFrom !== undefined && id === presetProvider)),
    )
    return (
      compatible.some((other) => other.id === record.id) ||
      (record.inheritedFrom !== undefined &&
        previousModelGenerations(record.id, compatible, (other) => other.id).length > 0)
    )
  })
  return adapters.length === 1 ? adapters[0]?.[0] : undefined
}

export function providerModelMetadata(record: ProviderModelRecord): ModelMetadata {
  return pickModelMetadata({
    ...pickModelMetadata(record),
    ...(record.maxOutput ? { maxOutputTokens: record.maxOutput } : {}),
    ...(record.execution.pi.thinkingLevelMap?.off === null ? { reasoningRequired: true } : {}),
  })
}

/** A line of the catalogue as the Pi SDK writes it. */
export interface PiCatalogLine extends Partial<PiParameters> {
  id: string
  name?: string
  provider: string
  baseUrl: string
  contextWindow?: number
  maxTokens?: number
  input?: string[]
  reasoning?: boolean
  cost?: Record<string, number>
}

export function providerCatalogForPi(): { generatedAt: string; providers: Record<string, PiCatalogLine[]> } {
  const line = (provider: string, record: ProviderModelRecord): PiCatalogLine => ({
    id: record.id,
    name: record.name,
    provider,
    baseUrl: record.upstream,
    ...(record.contextWindow === undefined ? {} : { contextWindow: record.contextWindow }),
    ...(record.maxOutput === undefined ? {} : { maxTokens: record.maxOutput }),
    ...(record.modalities ? { input: record.modalities.input } : {}),
    ...(record.reasoning === undefined ? {} : { reasoning: record.reasoning }),
    ...(record.cost ? { cost: record.cost } : {}),
    ...record.execution.pi,
  })
  return {
    generatedAt: PROVIDER_MODEL_CATALOG.generatedAt,
    providers: Object.fromEntries(
      Object.entries(PROVIDER_MODEL_CATALOG.providers).map(([id, records]) => [
        id,
        records.map((record) => line(id, record)),
      ]),
    ),
  }
}
