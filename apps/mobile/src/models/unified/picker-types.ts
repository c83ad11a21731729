import type { RegistryProvider } from 'model-providers/provider-registry'
import type { UnifiedModelEntry } from 'model-providers/unified-entries'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { FastMode } from 'tamber-shared/channels'
import type { ProviderShareFavoriteSource } from 'tamber-shared/model-favorites'
import type { QuotaLevel } from '../quotas/quota-levels'
import type { MobileModelConfig, MobileModelFavorite } from './model-config'

/** With what a task works, or a new one will. */
export interface ModelSelection {
  agentKind: AgentKind
  modelId: string
  /** Null when only the model is known. */
  providerId: string | null
  effort: string
  fastMode: FastMode
  /** The computer (or share) on which the agent runs; null for the one that holds the task. */
  agentDeviceId: string | null
}

/** The models of one computer, or of one provider that somebody shares. */
export interface PickerCatalog {
  /** Null for the computer that holds the task. */
  deviceId: string | null
  name: string
  providers: readonly RegistryProvider[]
  entries: readonly UnifiedModelEntry[]
  /** Who delivers what is in force; null when that comes from elsewhere. */
  sourceId: string | null
  favoriteSource?: ProviderShareFavoriteSource
}

/** What a provider's logo is drawn from. */
export interface ProviderMark {
  providerId: string
  name: string
  routing?: unknown
  logoKind?: unknown
}

export interface UnifiedPickerRow {
  key: string
  entry: UnifiedModelEntry
  config: MobileModelConfig
  favorite?: MobileModelFavorite
  providerMark: ProviderMark
  remoteDevice?: { deviceId: string; name: string }
  /** It is in force; never on a favorite. */
  selected: boolean
  disabled: boolean
  /** Why, where that is no matter of the moment. */
  disabledHint?: string
  effortLabel: string
  costMarks: string | null
}

/** What is left of the accounts that serve a provider together. */
export interface PoolQuota {
  /** The accounts' average; absent while one of them is not known. */
  remaining?: number
  summary: string
  /** The next reset that would waste quota, and the words around its time. */
  reset?: { remaining: number | null; time: string; level: QuotaLevel }
  resetParts: readonly [before: string, after: string]
  resetDescription?: string
  resetSoon: boolean
  members: { remaining?: number; label: string }[]
  /** All of it, in lines. */
  label: string
}
export type SourceQuota = PoolQuota | { remaining: number; label: string }

export interface UnifiedSourceFilter {
  id: string
  label: string
  quota?: SourceQuota
  providerMark?: ProviderMark
  remote?: { deviceId: string; deviceName: string; providerLabel: string }
}
