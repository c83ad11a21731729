import type { ModelRegistry } from './registry/registry-record.ts'
import type { Currency, NativeSubscriptionAuth } from './vocabulary.ts'

/**
 * The records of the provider catalogue. They come from other machines and other versions: words that may grow there
 * (efforts, agents, protocols, APIs) are plain texts here.
 */

export type PerAgent<T> = Partial<Record<string, T>>

export interface ModelAccessCatalog {
  version: string
  providers: CatalogProvider[]
  presets?: ProviderPreset[]
  modelRegistry?: ModelRegistry
}

export interface CatalogProvider {
  id: string
  name: string
  source: 'builtin' | 'user' | 'organization'
  auth: ProviderAuth
  access?: ProviderAccess
  agents: string[]
  routing: PerAgent<AgentRouting>
  models: PerAgent<CatalogModel[]>
  titleModel?: string
  imageModels?: MediaModel[]
  videoModels?: MediaModel[]
  audioModels?: MediaModel[]
  embeddingModels?: MediaModel[]
  imageDefaults?: MediaDefaults
  videoDefaults?: MediaDefaults
  embeddingDefaults?: MediaDefaults
  /** The models that another device may use; no list of texts allows none. */
  remoteModelIds?: unknown
}

export interface ProviderAuth {
  method: 'oauth' | 'apiKey' | 'managed' | 'none'
  oauth?: OAuthDescriptor
  native?: NativeSubscriptionAuth
}

export interface ProviderAccess {
  kind: 'subscription' | 'api' | 'managed'
  /** Such as "ChatGPT"; subscriptions always name it. */
  product?: string
}

/** How one agent reaches the provider. */
export interface AgentRouting {
  upstream?: string
  authStrategy?: string
  wireProtocol?: string
  requestPath?: string
  supportsResponsesCustomTools?: boolean
  modelPrefixes?: string[]
  disabled?: boolean
  /** The prefix that requests carry and the provider's own list lacks. */
  modelIdRewrite?: { stripPrefix?: string }
  supportsImageGeneration?: boolean
  headerOverride?: Record<string, string>
  headerOverrideState?: unknown
  headerDelete?: string[]
  modelsUrl?: string
  piCatalogProviderId?: string
  imageApi?: string
  videoApi?: string
}

/** An address and protocol of one model, on the origin of its agent's upstream. */
export interface ModelRoute {
  baseUrl: string
  wireProtocol: string
  requestPath?: string
}

export interface Modalities {
  input: string[]
  output: string[]
}

/** Per million tokens. */
export interface ModelCost {
  input: number
  output: number
  cacheRead?: number
  cacheWrite?: number
}

export interface CatalogModel {
  id: string
  name: string
  contextWindow: number
  /** False: inherited, not stated for this model. */
  contextWindowVerified?: boolean
  efforts: string[]
  defaultEffort?: string | null
  nativeApi?: string | null
  api?: string
  piApi?: string
  fastModelId?: string | null
  route?: ModelRoute
  icon?: string
  description?: string
  effortDisplayNames?: Record<string, string>
  group?: string
  sortOrder?: number

  mode?: string
  modalities?: Modalities
  officialDocs?: string
  status?: string
  availability?: string
  disabled?: boolean
  /** False: pickers hide it until the user shows it. */
  defaultEnabled?: boolean
  supportsFastMode?: boolean
  supportsUltrafastMode?: boolean
  supportsImageInput?: boolean
  supportsToolCalls?: boolean
  reasoningRequired?: boolean
  contextWindowMax?: number
  contextWindowOverride?: number
  contextWindowExplicit?: boolean
  maxOutput?: number
  nativeApis?: string[] | null
  interfaceId?: string
  selectedInterface?: unknown
  availableInterfaces?: { api: string }[]
  interfaceUnavailable?: boolean
  recommendedAgent?: string
  newSessionDefault?: string[]
  codexCompatibilityWireProtocol?: string
  cost?: ModelCost
  /** Of `cost`; US dollars when absent. */
  currency?: Currency
  displayPricing?: DisplayPricing
  /** Above 0 and at most 1: the part by which shown prices are reduced. */
  costDiscount?: number
  selectionAliasKey?: string
  userModelConfig?: Record<string, unknown>
  nameExplicit?: boolean
  discoveredMetadata?: unknown
  discoveredSource?: DiscoveredSource
  opaqueModelId?: boolean
  discoverySnapshotId?: string
  discoveredCost?: unknown
  thinkingToggle?: boolean
  displayEfforts?: string[]
  effortsUnknown?: boolean
  sourceAgent?: string
}

/** A price for this many units. */
export interface PriceQuote {
  price: number
  unit: string
  quantity: number
  tier?: string
  priceType?: string
}
/** With a highest price, a range from the price to it. */
export interface SummaryQuote extends PriceQuote {
  component?: string
  maxPrice?: number
}
export interface DisplayPricing {
  items: (PriceQuote & { label: string })[]
  summary?: Partial<Record<'input' | 'output' | 'cacheRead' | 'cacheWrite', SummaryQuote[]>>
  notes?: string[]
}

export interface DiscoveredSource {
  kind: string
  providerId?: string
  label?: string
  discoveredName?: string
  snapshotId?: string
}

export interface MediaModel {
  id: string
  name: string
  mode?: string
  modalities?: Modalities
  officialDocs?: string
  nativeApi?: string | null
  disabled?: boolean
  defaultEnabled?: boolean
  discoveredMetadata?: unknown
  sourceAgent?: string
}

export interface MediaDefaults {
  standard: string
  draft?: string
  best?: string
}

export interface OAuthDescriptor {
  flow?: 'authorization-code' | 'device-code'
  tokenUrl: string
  clientId: string
  scopes: string
  modelsDiscoveryUrl?: string
  authorizeUrl?: string
  redirectPort?: number
  extraAuthParams?: Record<string, string>
  deviceAuthorizationUrl?: string
  extraDeviceParams?: Record<string, string>
}

/** What a provider of the user's own can be started from. */
export interface ProviderPreset {
  id: string
  /** In Simplified Chinese, and wherever no other name fits. */
  name: string
  nameEn?: string
  nameZhTW?: string
  docsUrl?: string
  authMethod?: 'apiKey' | 'none'
  regionHint?: 'cn' | 'global'
  runtimes: PerAgent<PresetRuntime>
}

export interface PresetRuntime {
  baseUrl: string
  models: PresetModel[]
  wireProtocol?: string
  supportsImageGeneration?: boolean
  headers?: Record<string, string>
  baseUrlEditable?: boolean
  piCatalogProviderId?: string
  modelsUrl?: string
  requestPath?: string
  modelDiscovery?: { baseUrl: string; wireProtocol: string; modelsUrl?: string; requestPath?: string }[]
}

export interface PresetModel {
  id: string
  name: string
  api?: string
  piApi?: string
  contextWindow?: number
  supportsImageInput?: boolean
  reasoning?: boolean
  reasoningEfforts?: string[]
  reasoningDefaultEffort?: string
  route?: ModelRoute
}
