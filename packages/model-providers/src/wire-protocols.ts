import type { CatalogModel, CatalogProvider, ModelRoute, PerAgent } from './catalog-record.ts'
import { parseHttpUrl, withoutTrailingSlashes } from './registry/value-checks.ts'
import { type CatalogWireProtocol, PI_MODEL_APIS } from './vocabulary.ts'

/** Within one family no request has to be rewritten. */
export type CompatibilityFamily = 'anthropic' | 'openai-responses' | 'openai-chat' | 'google'

const FAMILIES = new Map<string, CompatibilityFamily>([
  ['openai-responses', 'openai-responses'],
  ['azure-openai-responses', 'openai-responses'],
  ['openai-chat', 'openai-chat'],
  ['openai-completions', 'openai-chat'],
  ['anthropic', 'anthropic'],
  ['anthropic-messages', 'anthropic'],
  ['google', 'google'],
  ['google-generative-ai', 'google'],
  ['google-vertex', 'google'],
])

export const compatibilityProtocol = (api: string | null | undefined): CompatibilityFamily | null =>
  (api && FAMILIES.get(api)) || null

export function providerWireProtocolForApi(api: string | null | undefined): CatalogWireProtocol | undefined {
  const family = compatibilityProtocol(api)
  if (family === 'anthropic') return 'anthropic-messages'
  return family === 'google' ? 'google-generative-ai' : (family ?? undefined)
}

/** The protocol that an agent's route speaks when it names none. */
export function defaultWireProtocol(agent: string): CatalogWireProtocol {
  if (agent === 'claude-code') return 'anthropic-messages'
  return agent === 'pi' ? 'openai-chat' : 'openai-responses'
}

const GOOGLE_API_ORIGIN = 'https://generativelanguage.googleapis.com'

/** Google serves its own API and an imitation of OpenAI's side by side; the address must fit the one that is spoken. */
export function providerBaseUrlForApi(baseUrl: string, api: string): string {
  if (!URL.canParse(baseUrl)) return baseUrl
  const url = new URL(baseUrl)
  const version = /^\/v1(?:beta)?(?=(?:\/openai)?$)/.exec(withoutTrailingSlashes(url.pathname))?.[0]
  if (url.origin !== GOOGLE_API_ORIGIN || !version) return baseUrl
  if (api === 'google-generative-ai') url.pathname = version
  else if (api === 'openai-completions') url.pathname = `${version}/openai`
  else return baseUrl
  return withoutTrailingSlashes(url.href)
}

export function alignModelApiRoute<T extends { api?: string; piApi?: string; route?: ModelRoute }>(
  model: T,
  providerBaseUrl: string,
  providerProtocol?: string,
): T {
  const api = model.api ?? model.piApi
  const wireProtocol = providerWireProtocolForApi(api)
  if (!api || !wireProtocol || model.route?.requestPath) return model
  const base = model.route?.baseUrl ?? providerBaseUrl
  const baseUrl = providerBaseUrlForApi(base, api)
  const isAligned = baseUrl === base && (model.route?.wireProtocol ?? providerProtocol) === wireProtocol
  return isAligned ? model : { ...model, route: { ...model.route, baseUrl, wireProtocol } }
}

const ENDPOINT_PATHS = [
  ['/chat/completions', 'openai-chat'],
  ['/responses', 'openai-responses'],
  ['/messages', 'anthropic-messages'],
] as const

const DETECTION_ORDER: readonly CatalogWireProtocol[] = [
  'openai-chat',
  'openai-responses',
  'anthropic-messages',
  'google-generative-ai',
]

const DEFAULT_BASE_PATHS: Record<CatalogWireProtocol, string> = {
  'openai-chat': '/v1',
  'openai-responses': '/v1',
  'anthropic-messages': '',
  'google-generative-ai': '/v1beta',
}

/** What a bare address may speak, most likely first. */
export function providerProtocolCandidates(
  baseUrl: string,
  preferred?: CatalogWireProtocol,
): { baseUrl: string; wireProtocol: CatalogWireProtocol }[] {
  const url = new URL(baseUrl)
  if (!parseHttpUrl(baseUrl) || url.search || url.hash)
    throw new TypeError('automatic protocol detection requires a plain HTTP API base URL')

  let path = withoutTrailingSlashes(url.pathname)
  let first = preferred
  const endpoint = ENDPOINT_PATHS.find(([ending]) => path.endsWith(ending))
  if (endpoint) {
    path = path.slice(0, -endpoint[0].length)
    first = endpoint[1]
    if (first === 'anthropic-messages' && !path.endsWith('/v1'))
      throw new TypeError('this exact messages path cannot be represented by the native Pi SDK')
  }
  if (path.endsWith('/v1beta')) first = 'google-generative-ai'

  const order = DETECTION_ORDER.filter((protocol) => protocol !== first)
  return [...(first ? [first] : []), ...order].map((wireProtocol) => {
    const own = path || (endpoint ? '' : DEFAULT_BASE_PATHS[wireProtocol])
    return {
      baseUrl: url.origin + (wireProtocol === 'anthropic-messages' ? own.replace(/\/v1$/, '') : own),
      wireProtocol,
    }
  })
}

export function resolveCodexCompatibilityWireProtocol(
  provider: Pick<CatalogProvider, 'routing'>,
  agent: string,
  { codexCompatibilityWireProtocol }: { codexCompatibilityWireProtocol?: string } = {},
): string | null {
  if (agent !== 'codex') return null
  if (codexCompatibilityWireProtocol) return codexCompatibilityWireProtocol
  const protocol = provider.routing.codex?.wireProtocol
  return protocol === 'openai-chat' || protocol === 'anthropic-messages' ? protocol : null
}

export function selectCompatibilityRoute<T extends { protocol: string }>(
  agent: string,
  routes: readonly T[],
): T | undefined {
  const own = agent === 'codex' ? 'openai-responses' : agent === 'claude-code' ? 'anthropic' : null
  return routes.find((route) => route.protocol === own) ?? routes[0]
}

export type ProtocolMode = 'compatibility' | 'matching' | 'unknown'
type Path = 'unknown' | 'local' | 'direct'

export interface AgentProtocol {
  /** What the agent itself speaks. */
  harness: string
  /** What reaches the provider. */
  outbound: string | null
  localConversion: boolean
  path: Path
  mode: ProtocolMode
}

export interface ProtocolComparison {
  reference: string | null
  readonly nativeApis: string[] | null
  readonly upstreamApis: string[]
  pathFor(agent: string, api: string | null | undefined): Path
  forAgent(agent: string): AgentProtocol | null
}

type ComparedModel = Pick<CatalogModel, 'api' | 'piApi' | 'nativeApi' | 'nativeApis' | 'route' | 'availableInterfaces'>
export type ModelsByAgent = Readonly<PerAgent<ComparedModel>>

const harnessOf = (agent: string, api: string) =>
  agent === 'pi' ? api : agent === 'codex' ? 'openai-responses' : 'anthropic-messages'
const familyOf = (api: string) => compatibilityProtocol(api) ?? api
const asApi = (protocol: string | undefined) => (protocol === 'openai-chat' ? 'openai-completions' : protocol)
const isPiModelApi = (api: unknown): api is string | null =>
  api === null || (PI_MODEL_APIS as readonly unknown[]).includes(api)
const isPresent = <T>(value: T | undefined): value is T => value !== undefined
const listed = (models: ModelsByAgent) => Object.values(models).filter(isPresent)
const agentsOf = (models: ModelsByAgent) => Object.keys(models).filter((agent) => models[agent])

function referenceApi(provider: Pick<CatalogProvider, 'id'>, models: ModelsByAgent): string | null {
  const stated = new Set<string | null>()
  for (const model of listed(models)) if (isPiModelApi(model.nativeApi)) stated.add(model.nativeApi)
  if (stated.size > 0) return stated.size === 1 ? ([...stated][0] ?? null) : null
  if (provider.id === 'anthropic' && models['claude-code']) return 'anthropic-messages'
  return provider.id === 'openai' && models.codex ? 'openai-responses' : null
}

/** One model as each agent would run it: in its own protocol, or rewritten on the way. */
export function modelProtocolComparison(
  provider: Pick<CatalogProvider, 'id' | 'source' | 'routing'>,
  models: ModelsByAgent,
): ProtocolComparison {
  const reference = referenceApi(provider, models)
  const isBuiltInDirect = provider.source === 'builtin' && provider.id !== 'zq'

  const pathFor = (agent: string, api: string | null | undefined): Path => {
    if (!api) return 'unknown'
    return familyOf(api) === familyOf(harnessOf(agent, api)) ? 'direct' : 'local'
  }
  const outboundOf = (agent: string, model: ComparedModel): string | null => {
    const stated = model.api || (agent === 'pi' && model.piApi) || (isBuiltInDirect && reference)
    if (stated) return stated
    const routing = provider.routing[agent]
    const harness = agent !== 'pi' && routing?.authStrategy ? harnessOf(agent, '') : undefined
    return asApi(model.route?.wireProtocol ?? routing?.wireProtocol ?? harness) ?? null
  }
  const forAgent = (agent: string): AgentProtocol | null => {
    const model = models[agent]
    if (!model) return null
    const outbound = outboundOf(agent, model)
    const path = pathFor(agent, outbound)
    return {
      harness: harnessOf(agent, outbound ?? ''),
      outbound,
      localConversion: path === 'local',
      path,
      mode: path === 'local' ? 'compatibility' : outbound ? 'matching' : 'unknown',
    }
  }

  return {
    reference,
    pathFor,
    forAgent,
    get nativeApis() {
      const lists = listed(models)
        .map((model) => model.nativeApis)
        .filter(isPresent)
      if (lists.length === 0) return reference ? [reference] : null
      return new Set(lists.map((list) => JSON.stringify(list))).size === 1 ? (lists[0] ?? null) : null
    },
    get upstreamApis() {
      const offered = listed(models).flatMap((model) => model.availableInterfaces?.map(({ api }) => api) ?? [])
      const outbound = agentsOf(models).map((agent) => forAgent(agent)?.outbound)
      const byFamily = new Map<string, string>()
      for (const api of new Set([...offered, ...outbound])) if (api) byFamily.set(familyOf(api), api)
      const place = (family: string) => {
        const at = ['anthropic', 'openai-responses', 'openai-chat', 'google'].indexOf(family)
        return at < 0 ? 4 : at
      }
      return [...byFamily].sort(([a], [b]) => place(a) - place(b)).map(([, api]) => api)
    },
  }
}

export function nativeModelAgents(
  provider: Pick<CatalogProvider, 'id' | 'source' | 'routing'>,
  models: ModelsByAgent,
): string[] {
  const { forAgent } = modelProtocolComparison(provider, models)
  return agentsOf(models).filter((agent) => forAgent(agent)?.mode === 'matching')
}
