import type { CatalogModel, ModelRoute, PresetModel } from '../catalog-record.ts'
import { defaultEffortForCapabilities } from '../efforts.ts'
import { previousModelGenerations } from '../registry/model-generations.ts'
import { withoutTrailingSlashes } from '../registry/value-checks.ts'
import { PI_REASONING_EFFORTS } from '../vocabulary.ts'
import { type PiCatalogLine, PROVIDER_MODEL_CATALOG, providerCatalogForPi } from './provider-models.ts'

const DEFAULT_WINDOW = 200_000

const PI_CATALOG = providerCatalogForPi()
const linesOf = (providerId: string) =>
  Object.hasOwn(PI_CATALOG.providers, providerId) ? (PI_CATALOG.providers[providerId] ?? []) : []

export const effectivePiWireProtocol = <T>(wireProtocol: T): T => wireProtocol

/** Over which protocol the Pi agent is sent to the model; null when it can't reach it. */
export function resolvePiModelWireProtocol(model: CatalogModel | undefined, fallback?: string): string | null {
  switch (model?.api ?? model?.piApi) {
    case 'anthropic-messages':
      return 'anthropic-messages'
    case 'openai-responses':
      return 'openai-responses'
    case 'openai-completions':
      return 'openai-chat'
    case 'google-generative-ai':
    case 'bedrock-converse-stream':
    case 'azure-openai-responses':
    case 'google-vertex':
    case 'mistral-conversations':
      return null
    default: {
      const wireProtocol = model?.route?.wireProtocol ?? fallback
      return wireProtocol && wireProtocol !== 'google-generative-ai' ? wireProtocol : null
    }
  }
}

export function resolvePiModelRoute(
  model: CatalogModel | undefined,
  provider: { baseUrl: string; wireProtocol: string },
) {
  const wireProtocol = resolvePiModelWireProtocol(model, provider.wireProtocol)
  if (wireProtocol === null) return null
  const own: ModelRoute | undefined = model?.route?.wireProtocol === wireProtocol ? model.route : undefined
  return {
    baseUrl: own?.baseUrl ?? provider.baseUrl,
    wireProtocol,
    ...(own?.requestPath === undefined ? {} : { requestPath: own.requestPath }),
  }
}

/** Whether every model that the Pi runtime had is still there, unchanged in what people see of it. */
export function preservesPiCatalogModels(previous?: readonly PresetModel[], next?: readonly PresetModel[]): boolean {
  const signature = (model: PresetModel | undefined) =>
    model &&
    JSON.stringify([
      model.name,
      model.contextWindow,
      model.supportsImageInput,
      model.reasoning,
      model.reasoningEfforts,
      model.reasoningDefaultEffort,
    ])
  return (previous ?? []).every(
    (model) => signature(next?.find((candidate) => candidate.id === model.id)) === signature(model),
  )
}

export function piSupportedEfforts(line: PiCatalogLine): string[] {
  if (line.reasoning !== true) return []
  const levels = line.thinkingLevelMap ?? {}
  return PI_REASONING_EFFORTS.filter((effort) =>
    Object.hasOwn(levels, effort) ? typeof levels[effort] === 'string' : effort !== 'xhigh' && effort !== 'max',
  )
}

const isWindow = (window: unknown): window is number => Number.isSafeInteger(window) && (window as number) > 0
const isLimit = (tokens: unknown): tokens is number => Number.isFinite(tokens) && (tokens as number) > 0

function defaultEffortOf(line: PiCatalogLine, efforts: string[]): string | null {
  const stated = PROVIDER_MODEL_CATALOG.providers[line.provider]?.find((record) => record.id === line.id)?.defaultEffort
  return stated === null || (stated !== undefined && efforts.includes(stated))
    ? stated
    : defaultEffortForCapabilities(efforts)
}

/** Under its own API name where the catalogue knows that name. */
function piApiOf({ api }: PiCatalogLine): string | undefined {
  if (api === 'openai-codex-responses') return 'openai-responses'
  const known = ['anthropic-messages', 'openai-responses', 'openai-completions', 'google-generative-ai']
  return api !== undefined && known.includes(api) ? api : undefined
}

/** The models that the Pi SDK files under a provider. */
export function piNativeCatalogModels(
  providerId: string,
  { idPrefix = '', group }: { idPrefix?: string; group?: string } = {},
): CatalogModel[] {
  const lines = linesOf(providerId)
  if (lines.length === 0) throw new Error(`[model-providers] Pi catalog missing provider '${providerId}'`)
  return lines.map((line, at) => {
    if (line.provider !== providerId)
      throw new Error(`[model-providers] invalid Pi catalog row '${providerId}/${line.id}'`)
    const efforts = piSupportedEfforts(line)
    const hasWindow = isWindow(line.contextWindow)
    const relatives = lines.filter(
      (other) => other.baseUrl === line.baseUrl && other.api === line.api && isWindow(other.contextWindow),
    )
    const inherited = previousModelGenerations(line.id, relatives, (other) => other.id).at(-1)?.contextWindow
    const seesImages = line.input?.includes('image') ?? false
    const piApi = piApiOf(line)
    return {
      id: idPrefix + line.id,
      name: line.name ?? line.id,
      ...(group === undefined ? {} : { group }),
      sortOrder: at,
      contextWindow: hasWindow ? (line.contextWindow as number) : (inherited ?? DEFAULT_WINDOW),
      contextWindowVerified: hasWindow,
      ...(isLimit(line.maxTokens) ? { maxOutput: line.maxTokens } : {}),
      efforts,
      discoveredMetadata: {
        ...(line.name ? { name: line.name } : {}),
        ...(hasWindow ? { contextWindow: line.contextWindow as number } : {}),
        ...(line.maxTokens ? { maxOutputTokens: line.maxTokens } : {}),
        ...(line.input ? { supportsImageInput: seesImages } : {}),
      },
      defaultEffort: defaultEffortOf(line, efforts),
      status: 'active',
      ...(seesImages ? { supportsImageInput: true } : {}),
      ...(line.cost ? { cost: line.cost } : {}),
      ...(piApi === undefined ? {} : { piApi }),
    } as CatalogModel
  })
}

const PROTOCOL_APIS: Record<string, string> = {
  'google-generative-ai': 'google-generative-ai',
  'anthropic-messages': 'anthropic-messages',
  'openai-responses': 'openai-responses',
  'openai-chat': 'openai-completions',
}

export function piNativeCatalogRouteMatches(providerId: string, baseUrl: string, wireProtocol?: string): boolean {
  const lines = linesOf(providerId)
  const plain = (url: string | undefined) => withoutTrailingSlashes((url ?? '').trim())
  const [first] = lines
  return (
    first !== undefined &&
    lines.every((line) => plain(line.baseUrl) === plain(baseUrl) && line.api === first.api) &&
    (wireProtocol === undefined || (first.api !== undefined && PROTOCOL_APIS[wireProtocol] === first.api))
  )
}

export function piNativeCatalogModelDefaults(providerId: string, modelId: string) {
  const line = linesOf(providerId).find((candidate) => candidate.id === modelId)
  if (!line) return undefined
  const efforts = piSupportedEfforts(line)
  return {
    contextWindow: line.contextWindow,
    ...(isLimit(line.maxTokens) ? { maxOutputTokens: line.maxTokens } : {}),
    efforts,
    defaultEffort: defaultEffortOf(line, efforts),
    ...(line.input ? { supportsImageInput: line.input.includes('image') } : {}),
  }
}
