/*
 * Works out what an agent gets when it runs a given model of a provider: id, price, protocol,
 * efforts and context window. `capabilityOf` looks up the agent's own catalogue record, then
 * compares the records of all agents that list the model, since the protocol mode depends on that
 * comparison. `resolveAgentCapability` does the same from a provider's id.
 */
import { findCatalogModel } from './catalog-models.ts'
import type { CatalogModel, DiscoveredSource, DisplayPricing, PerAgent } from './catalog-record.ts'
import { effortRank } from './efforts.ts'
import type { RegistryProvider } from './provider-registry.ts'
import { UNIFIED_AGENT_PRIORITY } from './recommended-agent.ts'
import type { AgentKind, Currency } from './vocabulary.ts'
import { modelProtocolComparison, type ProtocolComparison, type ProtocolMode } from './wire-protocols.ts'

/** What one agent gets when it runs a model. */
export interface AgentModelCapability {
  agent: AgentKind
  /** The model's id in this agent's requests. */
  wireModelId: string
  discoveredSource?: DiscoveredSource
  displayPricing?: DisplayPricing
  currency?: Currency
  costDiscount?: number
  protocolMode: ProtocolMode
  nativeApi: string | null
  outboundApi: string | null
  /** Weakest first. */
  efforts: string[]
  defaultEffort: string | null
  defaultEffortSource: 'catalog' | 'fallback-medium' | 'none'
  supportsFastMode: boolean
  supportsUltrafastMode: boolean
  contextWindow: number
  contextWindowVerified: boolean
}

/**
 * A catalogue default counts only if the model also lists it. With efforts `low` and `medium` and
 * a default of `high`, the result is `medium`, marked `fallback-medium`; without `medium` it is
 * null.
 */
function defaultEffortOf({ defaultEffort, efforts }: CatalogModel) {
  if (defaultEffort && efforts.includes(defaultEffort))
    return { defaultEffort, defaultEffortSource: 'catalog' as const }
  return efforts.includes('medium')
    ? { defaultEffort: 'medium', defaultEffortSource: 'fallback-medium' as const }
    : { defaultEffort: null, defaultEffortSource: 'none' as const }
}

/**
 * An amount without its currency is left out entirely. A discount of 0 is kept, as only undefined
 * drops it.
 */
const shownPrice = ({ displayPricing, currency, costDiscount }: CatalogModel) =>
  displayPricing && currency
    ? { displayPricing, currency, ...(costDiscount === undefined ? {} : { costDiscount }) }
    : {}

function compareAgents(provider: RegistryProvider, modelId: string): ProtocolComparison {
  const records: PerAgent<CatalogModel> = {}
  for (const agent of UNIFIED_AGENT_PRIORITY) {
    // Exact, so that a model marked `[1m]` isn't compared with another agent's record for the
    // unmarked one.
    const record = findCatalogModel(provider, modelId, agent, { exact: true })
    if (record) records[agent] = record
  }
  return modelProtocolComparison(provider, records)
}

export function capabilityOf(
  provider: RegistryProvider,
  modelId: string,
  agent: AgentKind,
  /** By model id, for whoever asks for several agents: most of them share the name, and with it the comparison. */
  comparisons = new Map<string, ProtocolComparison>(),
): AgentModelCapability | null {
  // Not exact, so an id ending in `[1m]` may find the unmarked record. From here on `model.id`
  // counts, not the id asked for.
  const model = findCatalogModel(provider, modelId, agent)
  if (!model) return null
  // The key holds no provider, so a map may be shared between agents but not between providers.
  const comparison = comparisons.get(model.id) ?? compareAgents(provider, model.id)
  comparisons.set(model.id, comparison)
  const protocol = comparison.forAgent(agent)
  return {
    agent,
    wireModelId: model.id,
    ...(model.discoveredSource ? { discoveredSource: model.discoveredSource } : {}),
    ...shownPrice(model),
    protocolMode: protocol?.mode ?? 'unknown',
    nativeApi: comparison.reference,
    outboundApi: protocol?.outbound ?? null,
    efforts: [...model.efforts].sort((a, b) => effortRank(a) - effortRank(b)),
    ...defaultEffortOf(model),
    supportsFastMode: model.supportsFastMode === true,
    supportsUltrafastMode: agent === 'codex' && model.supportsUltrafastMode === true,
    contextWindow: model.contextWindow,
    contextWindowVerified: model.contextWindowVerified === true,
  }
}

/**
 * Null stands both for an unknown provider and for a model that the agent doesn't have there.
 */
export function resolveAgentCapability(
  providers: readonly RegistryProvider[],
  providerId: string,
  modelId: string,
  agent: AgentKind,
): AgentModelCapability | null {
  const provider = providers.find(({ id }) => id === providerId)
  return provider ? capabilityOf(provider, modelId, agent) : null
}
