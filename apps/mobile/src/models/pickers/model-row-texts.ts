import type { AgentKind } from 'tamber-shared/agent-kind'
import type { ProviderRecord } from 'tamber-shared/records'
import type { DeviceApiKeyStatus, ModelPricing } from '@/device-link/provider/device-model-meta'
import { i18n } from '@/i18n/i18n'
import { asRecord, readNumber, readText } from '@/lib/read-record'
import type { MobileModelOption } from '../catalog/agent-capabilities'

/** Its models are paid for by what they use; those of others come with an account there. */
const GATEWAY = 'zq'
const LEAST_DISCOUNT = 0.0005

/** How much a model can keep in mind: 200K, 1.5M. */
export function formatContextWindow(tokens: number): string {
  if (tokens >= 1e6) return `${Number((tokens / 1e6).toFixed(1))}M`
  return tokens >= 1e3 ? `${Math.round(tokens / 1e3)}K` : String(tokens)
}

/** What sets a model apart in a list; empty when nothing does. */
export function buildRowMetaLine(model: MobileModelOption, provider: ProviderRecord | null): string {
  const { contextWindow, supportsFastMode } = model
  return [
    asRecord(provider?.access)?.kind === 'subscription' && i18n.t('models.picker.subscriptionBadge'),
    contextWindow && i18n.t('models.picker.contextSuffix', { size: formatContextWindow(contextWindow) }),
    supportsFastMode && i18n.t('models.picker.fastTag'),
  ]
    .filter(Boolean)
    .join(' · ')
}

/** Who delivers the models, and on which account where there may be several. */
export function providerDisplayTitle({ name, openAiAccount, subscriptionAccount }: ProviderRecord): string {
  const identities = [openAiAccount, subscriptionAccount].map((account) =>
    readText(asRecord(account)?.identity)?.trim(),
  )
  const identity = identities.find(Boolean)
  return identity && !name.includes(identity) ? `${name} · ${identity}` : name
}

interface PricedModel {
  pricing: ModelPricing | null
  provider: ProviderRecord | null
  modelId: string
  agentKind: AgentKind
}
interface Price {
  input: number
  output: number
}

/** What a model costs, and how much of its usual price is off; null where that is not known or of no matter. */
export function presentPickerPrice(priced: PricedModel): { amountsLine: string; discountLabel: string | null } | null {
  const { pricing, provider, modelId, agentKind } = priced
  const entry = provider && provider.id !== GATEWAY ? null : asRecord(pricing?.[modelId])
  const standard = readPrice({ input: entry?.inputUsdPerMtok, output: entry?.outputUsdPerMtok })
  if (!standard) return null
  const cost = readPrice(provider?.models[agentKind]?.find(({ id }) => id === modelId)?.cost)
  const stated = readNumber(entry?.costDiscount) ?? 0
  const discount = cost ? commonDiscount(standard, cost) : stated > 0 && stated <= 1 ? stated : 0
  const left = 1 - discount
  const shown = cost && discount ? cost : { input: standard.input * left, output: standard.output * left }
  const percent = Number((discount * 100).toFixed(2))
  return {
    amountsLine: i18n.t('models.picker.priceLine', { input: dollars(shown.input), output: dollars(shown.output) }),
    discountLabel: discount ? i18n.t('models.picker.discountedVsStandard', { percent }) : null,
  }
}

function readPrice(value: unknown): Price | null {
  const [input, output] = [readNumber(asRecord(value)?.input, 0), readNumber(asRecord(value)?.output, 0)]
  return input === null || output === null ? null : { input, output }
}

/** The share by which both prices are lower; 0 when they differ in that, as it is no discount on the model then. */
function commonDiscount(standard: Price, cost: Price): number {
  const pairs = [
    [standard.input, cost.input],
    [standard.output, cost.output],
  ] as const
  if (pairs.some(([usual, now]) => usual === 0 && now !== 0)) return 0
  const discounts = pairs.flatMap(([usual, now]) => (usual === 0 ? [] : [1 - now / usual]))
  const [first = 0] = discounts
  return discounts.every((discount) => discount >= LEAST_DISCOUNT && Math.abs(discount - first) < 1e-9) ? first : 0
}

/** Small prices keep the digits that tell them apart. */
function dollars(amount: number): string {
  const maximumFractionDigits = amount > 0 && amount < 0.01 ? 4 : 2
  return `$${amount.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits })}`
}

/** A model of the gateway's that works only with a key which the computer lacks. */
export function budgetRowDisabled(
  modelId: string,
  apiKeyStatus: DeviceApiKeyStatus | 'unknown',
  provider: ProviderRecord | null,
): boolean {
  const hasOwnRoute = provider?.source === 'user' || provider?.source === 'organization'
  return !hasOwnRoute && apiKeyStatus === 'absent' && /^\s*(?:openai-)?codex\/./i.test(modelId)
}
