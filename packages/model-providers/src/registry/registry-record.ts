import type { ModelMetadata } from './model-metadata.ts'

export interface ReferencePrice {
  currency: 'CNY' | 'USD'
  variant: 'standard' | 'priority' | 'batch' | 'fast'
  inputPerMtok: number
  outputPerMtok: number
  cacheReadPerMtok?: number
  cacheWritePerMtok?: number
  cacheWrite1hPerMtok?: number
  /** The band of request sizes: from the minimum on, up to but without the maximum. */
  minInputTokens?: number
  maxInputTokens?: number
  effectiveFrom: string
  effectiveUntil?: string
  source: { kind: 'provider-official'; url: string; verifiedAt: string }
}

export interface ReferencePriceGroup {
  id: string
  prices: ReferencePrice[]
}

export interface BaseModel {
  id: string
  aliases: string[]
  defaults: ModelMetadata
  referencePriceGroups?: ReferencePriceGroup[]
}

/** One provider's way of serving a model. Routes of media models name no agents. */
export interface RegistryRoute {
  providerId: string
  modelId: string
  agents: string[]
  referencePrices?: ReferencePrice[]
  referencePriceGroup?: string
  defaults?: ModelMetadata
  forceOverrides?: ModelMetadata
  overrideReason?: string
  overrideVerifiedAt?: string
  interfaces?: InterfaceBinding[]
  preferredInterfaces?: Record<string, string[]>
}

export interface AgentOverride {
  contextWindow?: number
  efforts?: string[]
  defaultEffort?: string | null
  supportsFastMode?: boolean
  defaultEnabled?: boolean
}

export interface RegistryEntry extends ModelMetadata {
  id: string
  name: string
  status?: string
  sortOrder?: number
  defaultEnabled?: boolean
  routes: RegistryRoute[]
  perAgent?: Record<string, AgentOverride>
  newSessionDefault?: string[]
  nativeApis?: string[] | null
  modelRef?: string
}

export interface NativeApiRule {
  providerId: string
  modelIdPrefix: string
  nativeApi: string
}

/** An interface through which a provider's models are reached. */
export interface InterfaceProfile {
  id: string
  providerId: string
  api: string
  baseUrl: string
  inputBaseUrls: string[]
  requestPath?: string
  /** A model that carries one of these goes to the preferred interface instead. */
  legacyApis?: string[]
  modelIds?: string[]
  defaultFor?: string[]
  defaults?: ModelMetadata
  requires?: string[]
  compatibility?: string[]
  retired?: boolean
}

export interface InterfaceBinding {
  profileId: string
  wireModelId?: string
  defaults?: ModelMetadata
  requires?: string[]
  compatibility?: string[]
  retired?: boolean
}

export interface RecommendedAgentRule {
  providerId: string
  agent: string
  modelId?: string
  modelIdPrefix?: string
}

/** Every model that is known: who serves it, for which agents, at which price. */
export interface ModelRegistry {
  schemaVersion: number
  updatedAt: string
  models: RegistryEntry[]
  nativeApiRules?: NativeApiRule[]
  baseModels?: BaseModel[]
  localModels?: unknown
  interfaceProfiles?: InterfaceProfile[]
  recommendedAgents?: RecommendedAgentRule[]
}

export const MEDIA_MODES: readonly unknown[] = [
  'image_generation',
  'video_generation',
  'audio_speech',
  'audio_transcription',
  'audio_generation',
  'realtime',
  'embedding',
]
