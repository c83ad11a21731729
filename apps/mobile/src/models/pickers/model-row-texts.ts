import { formatContextWindow, isCodexGatewayWireModel } from 'model-providers/model-categories'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import {
  MOBILE_EFFORT_LABELS,
  type MobileAgentCapabilities,
  type MobileChoiceOption,
} from '@/device-link/provider/catalogs/agent-capabilities'
import type { DeviceApiKeyStatus, ModelPricing } from '@/device-link/provider/device-model-meta'
import { i18n } from '@/i18n/i18n'
import { groupBy } from '@/lib/group-by'
import { asRecord, own, readName, readNumber } from '@/lib/read-record'
import { DISPLAY_BRAND_NAME } from '@/theme/brand'
import { catalogueCost, GATEWAY_PROVIDER_ID, type PricedProvider } from '../prices/cost-marks'

const LEAST_DISCOUNT = 0.0005
const SAME_DISCOUNT = 1e-9

/** A provider as the texts of a row read it. */
export interface RowProvider extends PricedProvider {
  name: string
  source?: unknown
  models: Partial<Record<AgentKind, readonly { id: string; supportsFastMode?: unknown }[]>>
}
/** A model as the texts of a row read it. */
export interface RowModel {
  efforts: readonly string[]
  defaultEffort?: string | null
  effortDisplayNames?: Record<string, string>
}
/** What the phone remembers of models that are not in use. */
export interface RowMemory {
  getEffort(agentKind: AgentKind, providerId: string, modelId: string): string | null | undefined
  getFast(agentKind: AgentKind, providerId: string, modelId: string): FastMode | null | undefined
}

// Sources

/** Names a provider of another computer among the sources. */
export const remoteFilterId = (deviceId: string, providerId: string): string =>
  `remote:${JSON.stringify([deviceId, providerId])}`

interface SourceFilter {
  remote?: { deviceId: string; deviceName: string }
}
/** The sources of this computer, and those of the others by computer. */
export function groupSourceFilters<Filter extends SourceFilter>(filters: readonly Filter[]) {
  const remote = filters.filter(({ remote }) => remote)
  const devices = [...groupBy(remote, (filter) => filter.remote?.deviceId ?? '')]
  return {
    local: filters.filter(({ remote }) => !remote),
    devices: devices.map(([deviceId, own]) => ({ deviceId, name: own[0]?.remote?.deviceName ?? '', filters: own })),
  }
}

// What sets a model apart

/** Who delivers a model, by the name that users know. */
export function providerDisplayTitle({ id, name }: { id: string; name: string }): string {
  if (id === 'anthropic') return 'Anthropic'
  if (id === 'openai') return 'OpenAI'
  if (id !== GATEWAY_PROVIDER_ID) return name
  const own = `${DISPLAY_BRAND_NAME} AI`
  // The computer may add which of the user's organisations pays.
  return name.startsWith('Zephyn AI · ') || name.startsWith(`${own} · `) ? name : own
}

interface MetaLineInput {
  provider?: { id: string; name: string } | null
  model: { contextWindow?: number; supportsFastMode?: boolean }
}
export function buildRowMetaLine({ provider, model }: MetaLineInput): string | null {
  const { contextWindow = 0, supportsFastMode } = model
  const parts = [
    provider && providerDisplayTitle(provider),
    contextWindow > 0 && i18n.t('models.picker.contextSuffix', { size: formatContextWindow(contextWindow) }),
    supportsFastMode && i18n.t('models.picker.fastTag'),
  ]
  return parts.filter(Boolean).join(' · ') || null
}

// Prices

export interface PickerPrice {
  title: string
  amountsLine: string
  discountLabel: string | null
  discountPct?: number
}
interface PriceInput {
  pricing: ModelPricing | null
  provider?: PricedProvider | null
  modelId: string
  agentKind?: AgentKind
}
interface Price {
  input: number
  output: number
}

/** What a model of the gateway's costs, and how much of its usual price is off; null where nobody knows. */
export function presentPickerPrice({ pricing, provider, modelId, agentKind }: PriceInput): PickerPrice | null {
  if (provider && provider.id !== GATEWAY_PROVIDER_ID) return null
  const entry = asRecord(own(pricing ?? {}, modelId))
  const standard = readPrice({ input: entry?.inputUsdPerMtok, output: entry?.outputUsdPerMtok })
  if (!standard) return null
  const cost = provider && agentKind ? readPrice(catalogueCost(provider, modelId, agentKind)) : null
  const stated = readNumber(entry?.costDiscount) ?? 0
  const discount = cost ? commonDiscount(standard, cost) : stated > 0 && stated <= 1 ? stated : 0
  const left = 1 - discount
  const shown = cost && discount ? cost : { input: standard.input * left, output: standard.output * left }
  const percent = numberText(discount * 100, 2)
  return {
    title: i18n.t('models.picker.priceTitle'),
    amountsLine: i18n.t('models.picker.priceAmounts', { input: dollars(shown.input), output: dollars(shown.output) }),
    discountLabel: discount ? i18n.t('models.picker.discountedVsStandard', { percent }) : null,
    ...(discount && { discountPct: Math.round(discount * 100) }),
  }
}

export function formatPriceLine(price?: { inputUsdPerMtok: number; outputUsdPerMtok: number } | null): string | null {
  if (!price) return null
  const [input, output] = [dollars(price.inputUsdPerMtok), dollars(price.outputUsdPerMtok)]
  return i18n.t('models.picker.priceLine', { input, output })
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
  const isCommon = discounts.every(
    (discount) => discount >= LEAST_DISCOUNT && Math.abs(discount - first) < SAME_DISCOUNT,
  )
  return isCommon ? first : 0
}

const numberText = (value: number, maximumFractionDigits: number): string =>
  value.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits })

/** Small prices keep the digits that tell them apart. */
const dollars = (amount: number): string => `$${numberText(amount, amount > 0 && amount < 0.01 ? 4 : 2)}`

// How hard a model thinks, and how fast

/** A known effort in the user's language, another one as its model or its computer calls it. */
export function effortLabelFor(
  model: Pick<RowModel, 'effortDisplayNames'> | null | undefined,
  effort: string,
  capabilities: Pick<MobileAgentCapabilities, 'effortLevels'> | null,
): string {
  return effortText(effort, model, capabilities?.effortLevels)
}

interface RuntimeEfforts {
  currentModel?: Pick<RowModel, 'effortDisplayNames'> | null
  effortOptions: readonly MobileChoiceOption[]
}
export const effortLabelFromRuntime = (runtime: RuntimeEfforts, effort: string): string =>
  effort && effortText(effort, runtime.currentModel, runtime.effortOptions)

function effortText(
  effort: string,
  model?: Pick<RowModel, 'effortDisplayNames'> | null,
  levels?: readonly MobileChoiceOption[],
): string {
  if (Object.hasOwn(MOBILE_EFFORT_LABELS, effort)) return i18n.t(`models.options.effortLevels.${effort}`)
  const ownName = readName(own(model?.effortDisplayNames ?? {}, effort))
  return ownName ?? levels?.find(({ id }) => id === effort)?.label ?? effort
}

interface RowEffortInput {
  model: RowModel & { id: string }
  providerId: string | null
  /** The model is the one in use. */
  selected: boolean
  liveEffort: string
  agentKind?: AgentKind
  memory?: RowMemory | null
}
/** The effort that picking the row would bring; null for a model that offers none. */
export function rowEffortOf({ model, providerId, selected, liveEffort, agentKind, memory }: RowEffortInput) {
  const { id, efforts, defaultEffort } = model
  if (efforts.length === 0) return null
  const remembered = agentKind && providerId ? memory?.getEffort(agentKind, providerId, id) : null
  const wanted = selected ? liveEffort : (remembered ?? defaultEffort)
  return wanted && efforts.includes(wanted) ? wanted : defaultEffort || efforts[0] || null
}

interface FastEditableInput {
  provider?: Pick<RowProvider, 'models'> | null
  modelId: string
  agentKind?: AgentKind
  /** The agent knows fast mode at all. */
  hasFastModeCap: boolean
}
export function rowFastEditable({ provider, modelId, agentKind, hasFastModeCap }: FastEditableInput): boolean {
  const models = (agentKind && provider?.models[agentKind]) ?? []
  return hasFastModeCap && models.some(({ id, supportsFastMode }) => id === modelId && supportsFastMode === true)
}

interface RowFastInput {
  model: { id: string }
  providerId: string | null
  selected: boolean
  liveFastMode: FastMode
  agentKind?: AgentKind
  fastEditable: boolean
  memory?: RowMemory | null
}
export function rowFastOn(row: RowFastInput): FastMode {
  const { model, providerId, selected, liveFastMode, agentKind, fastEditable, memory } = row
  if (!fastEditable) return false
  if (selected) return liveFastMode
  return (agentKind && providerId && memory?.getFast(agentKind, providerId, model.id)) || false
}

// The row itself

interface RowLabels {
  baseLabel: string
  subscriptionLabel?: string | null
  effortLabel?: string | null
  fastLabel?: string | null
}
export const modelRowAccessibilityLabel = (labels: RowLabels): string =>
  [labels.baseLabel, labels.subscriptionLabel, labels.effortLabel, labels.fastLabel].filter(Boolean).join(', ')

interface SelectionInput {
  modelId: string
  activeModelId?: string
  providerId: string | null
  activeSourceId?: string | null
}
export const isSelectedRow = ({ modelId, activeModelId, providerId, activeSourceId }: SelectionInput): boolean =>
  modelId === activeModelId && (providerId === null || providerId === activeSourceId)

/** A model of the gateway's that works only with a key which the computer lacks. */
export function budgetRowDisabled(
  modelId: string,
  apiKeyStatus: DeviceApiKeyStatus | 'unknown',
  provider?: { source?: unknown } | null,
): boolean {
  const hasOwnRoute = provider?.source === 'user' || provider?.source === 'organization'
  return !hasOwnRoute && apiKeyStatus === 'absent' && isCodexGatewayWireModel(modelId)
}
export const budgetDisabledHint = (): string => i18n.t('models.picker.budgetDisabledHint')
