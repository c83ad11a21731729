import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ModelPricing } from '@/device-link/provider/device-model-meta'
import { asRecord, own, readNumber } from '@/lib/read-record'

/** The gateway's prices come with the computer's price list. */
export const GATEWAY_PROVIDER_ID = 'zq'
const CHEAP = 3
const MODERATE = 15

export interface PricedProvider {
  id: string
  access?: unknown
  models: Partial<Record<AgentKind, readonly { id: string; cost?: unknown; currency?: unknown }[]>>
}

/** What a model costs by its provider's list, in dollars; a price in other money can't be compared. */
export function catalogueCost(provider: PricedProvider, modelId: string, agentKind: AgentKind) {
  const model = provider.models[agentKind]?.find(({ id }) => id === modelId)
  return model && (model.currency ?? 'USD') === 'USD' ? asRecord(model.cost) : null
}

/** One to three signs by what a million tokens of answer cost; null where that is not known or already paid. */
export function mobileCostMarks(
  provider: PricedProvider | null | undefined,
  modelId: string,
  agentKind: AgentKind,
  pricing: ModelPricing | null | undefined,
): '$' | '$$' | '$$$' | null {
  if (!provider || asRecord(provider.access)?.kind === 'subscription') return null
  const price = readNumber(
    provider.id === GATEWAY_PROVIDER_ID
      ? asRecord(own(pricing ?? {}, modelId))?.outputUsdPerMtok
      : catalogueCost(provider, modelId, agentKind)?.output,
    Number.MIN_VALUE,
  )
  if (price === null) return null
  return price <= CHEAP ? '$' : price <= MODERATE ? '$$' : '$$$'
}
