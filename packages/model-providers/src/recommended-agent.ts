import { findCatalogModel, normalizeModelIdForClassification, resolveWireModelId } from './catalog-models.ts'
import type { CatalogModel, PerAgent } from './catalog-record.ts'
import { groupOf, isBudgetModel } from './model-categories.ts'
import { actualSourceIdForModel, effectiveSourceIdForModel, type RegistryProvider } from './provider-registry.ts'
import { type AgentKind, MODEL_ACCESS_AGENTS } from './vocabulary.ts'
import { modelProtocolComparison } from './wire-protocols.ts'

/** The order of candidates wherever agents are listed. */
export const UNIFIED_AGENT_PRIORITY: readonly AgentKind[] = MODEL_ACCESS_AGENTS

type Provider = RegistryProvider | null | undefined

/** The agent that a model was made for. */
export function nativeAgentForProviderModel(provider: Provider, modelId: string): AgentKind | null {
  if (!provider) return null
  if (provider.id === 'openai') return 'codex'
  if (provider.id === 'anthropic') return 'claude-code'
  const record =
    findCatalogModel(provider, modelId, 'codex') ??
    findCatalogModel(provider, modelId, 'claude-code') ??
    findCatalogModel(provider, modelId, 'pi')
  const classified = classifiedAs(modelId, record)
  if (isBudgetModel(classified)) return 'codex'
  const group = groupOf(classified)
  if (group === 'anthropic') return 'claude-code'
  return group === 'gpt' || group === 'gpt-budget' ? 'codex' : null
}

const classifiedAs = (modelId: string, record: CatalogModel | undefined) => ({
  id: normalizeModelIdForClassification(modelId),
  ...(record?.group === undefined ? {} : { group: record.group }),
})

const PREFERRED_AGENTS = new Map<string, AgentKind>([
  ['anthropic-messages', 'claude-code'],
  ['openai-responses', 'codex'],
])

/** Whoever speaks the model's own protocol comes first; whoever needs every request rewritten comes last. */
export function pickRecommendedAgent(
  provider: Provider,
  modelId: string,
  candidates: readonly AgentKind[],
): AgentKind | null {
  if (candidates.length < 2) return candidates[0] ?? null
  const isCandidate = (agent: string): agent is AgentKind => (candidates as readonly string[]).includes(agent)
  const records: PerAgent<CatalogModel> = {}
  for (const agent of candidates) {
    const record = findCatalogModel(provider, modelId, agent, { exact: true })
    if (record) records[agent] = record
  }
  const comparison = provider ? modelProtocolComparison(provider, records) : null
  const modeOf = (agent: string) => comparison?.forAgent(agent)?.mode

  const named = Object.values(records).find((record) => record?.recommendedAgent)?.recommendedAgent
  if (named && isCandidate(named) && modeOf(named) !== 'compatibility') return named
  const forPi = isCandidate('pi') ? records.pi : undefined
  if (forPi && groupOf(classifiedAs(modelId, forPi)) === 'grok') return 'pi'
  const reference = comparison?.reference ?? null
  if (reference) {
    const preferred = PREFERRED_AGENTS.get(reference) ?? 'pi'
    if (modeOf(preferred) === 'matching') return preferred
    if (modeOf('pi') === 'matching') return 'pi'
  }
  if (forPi?.piApi === 'google-generative-ai') return 'pi'
  const native = nativeAgentForProviderModel(provider, modelId)
  if (native && isCandidate(native)) return native
  if (reference || native || !isCandidate('pi'))
    return UNIFIED_AGENT_PRIORITY.find((agent) => agent !== 'pi' && isCandidate(agent)) ?? candidates[0] ?? null
  return 'pi'
}

/** "draft" asks who could run a new task, "session" who keeps running one that exists. */
type RouteScope = 'draft' | 'session'

const sourceIdInScope = (scope: RouteScope | undefined) =>
  scope === 'session' ? actualSourceIdForModel : effectiveSourceIdForModel

export interface CandidateOptions {
  scope?: RouteScope
  agents?: readonly AgentKind[]
}

export function candidateAgentsForModel(
  providers: readonly RegistryProvider[],
  providerId: string | null,
  modelId: string,
  { scope, agents }: CandidateOptions = {},
): AgentKind[] {
  const sourceOf = sourceIdInScope(scope)
  const named = providers.find(({ id }) => id === providerId)
  const canRun = (agent: AgentKind) => {
    if (providerId !== null) {
      const wireId = resolveWireModelId(named, modelId, agent)
      return wireId !== null && sourceOf(providers, providerId, wireId, agent) === providerId
    }
    return providers.some((provider) => {
      const wireId = resolveWireModelId(provider, modelId, agent)
      return wireId !== null && sourceOf(providers, null, wireId, agent) !== null
    })
  }
  return UNIFIED_AGENT_PRIORITY.filter((agent) => (!agents || agents.includes(agent)) && canRun(agent))
}

export function recommendedAgentForModel(
  providers: readonly RegistryProvider[],
  providerId: string | null,
  modelId: string,
  options: CandidateOptions = {},
): AgentKind | null {
  const candidates = candidateAgentsForModel(providers, providerId, modelId, options)
  const first = candidates[0]
  if (!first) return null
  const sourceOf = sourceIdInScope(options.scope)
  const isSource = (provider: RegistryProvider) => {
    const wireId = resolveWireModelId(provider, modelId, first)
    return wireId !== null && sourceOf(providers, null, wireId, first) === provider.id
  }
  const provider = providers.find(providerId === null ? isSource : ({ id }) => id === providerId)
  return pickRecommendedAgent(provider, modelId, candidates)
}
