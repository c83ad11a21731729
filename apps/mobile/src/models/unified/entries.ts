import { isModelVisible, visibilityKey } from 'model-providers/model-list'
import { withEffectiveModelContextWindows } from 'model-providers/provider-lists'
import type { RegistryProvider } from 'model-providers/provider-registry'
import type { ModelPreferences } from 'model-providers/selection-aliases'
import { type KeptModel, type UnifiedModelEntry, unifiedModelEntries } from 'model-providers/unified-entries'
import type { AgentKind } from 'tamber-shared/agent-kind'
import type { VisibilityOverrides } from '../providers/model-sections'

/** Names a model of a computer, whoever runs it. */
export const modelKey = (providerId: string, modelId: string): string => JSON.stringify([providerId, modelId])

export const matchesEntry = ({ modelId: key, capabilities }: UnifiedModelEntry, modelId: string): boolean =>
  key === modelId || Object.values(capabilities).some(({ wireModelId }) => wireModelId === modelId)

export interface EntriesInput {
  providers: readonly RegistryProvider[]
  agents: readonly AgentKind[]
  visibilityOverrides?: VisibilityOverrides
  keepModel?: KeptModel
  /** What is known of the user's wishes for a model; two names of one model are joined unless these differ. */
  preferencesOf?: (providerId: string, agent: AgentKind, modelId: string) => ModelPreferences
}

/** The models of a computer, each once, whoever can run it. */
export function mobileUnifiedEntries(input: EntriesInput): UnifiedModelEntry[] {
  const { providers, agents, visibilityOverrides: overrides, keepModel, preferencesOf } = input
  // Most computers hide nothing: thousands of models then need no key to look them up by.
  const hasOverrides = overrides !== undefined && Object.keys(overrides).length > 0
  return unifiedModelEntries({
    providers: providers.map(withEffectiveModelContextWindows),
    agents,
    aliasPreferences: (providerId, agent, modelId) => {
      const visible = overrides?.[visibilityKey(agent, providerId, modelId)]
      return { ...preferencesOf?.(providerId, agent, modelId), ...(visible === undefined ? {} : { visible }) }
    },
    ...(keepModel ? { keepModel } : {}),
    ...(overrides
      ? {
          isVisible: (providerId, model, agent) =>
            isModelVisible(
              hasOverrides ? overrides[visibilityKey(agent, providerId, model.id)] : undefined,
              model.defaultEnabled,
            ),
        }
      : {}),
  })
}
