/*
 * Answers with fixed facts about agents, models, providers and prices; only the favorites come
 * from the store. Agents differ in kind and name alone and share one list of models.
 */
import type { ChannelGroup } from '../channel.ts'
import { invalidRequest } from '../refusal.ts'

/**
 * The keys are the agent ids that phones send, and the agent list and the provider are both built
 * from them, so an entry added here shows up in all three answers.
 */
const AGENT_NAMES: Record<string, string> = { 'claude-code': 'Claude Code', codex: 'Codex', pi: 'Pi' }
const MODELS = [
  { id: 'sonnet-5', displayName: 'Sonnet 5', contextWindow: 200_000 },
  { id: 'haiku-5', displayName: 'Haiku 5', contextWindow: 200_000 },
]

export const modelChannels: ChannelGroup = (desktop) => ({
  'tamber:list-available-agents': () => Object.keys(AGENT_NAMES),
  'tamber:get-capabilities': ([agentKind]) => {
    // Looks at own keys only, since a name such as "toString" would otherwise be found on the
    // prototype.
    if (typeof agentKind !== 'string' || !Object.hasOwn(AGENT_NAMES, agentKind)) throw invalidRequest('Unknown agent')
    return {
      agentKind,
      displayName: AGENT_NAMES[agentKind],
      availableModels: MODELS,
      effortLevels: ['low', 'medium', 'high'].map((id) => ({ id })),
      permissionModes: ['default', 'ask', 'acceptEdits', 'plan', 'bypassPermissions'].map((id) => ({ id })),
      hasFastMode: false,
      planModeSupported: true,
      supportsSessionAgentSwitch: false,
      supportsModelWindowSwitchGuard: false,
    }
  },
  'tamber:provider:list': () => ({
    providers: [
      { id: 'anthropic', displayName: 'Anthropic', enabled: true, agents: Object.keys(AGENT_NAMES), models: MODELS },
    ],
    providerOrder: ['anthropic'],
  }),
  'tamber:get-api-key-present': () => ({ present: false }),
  'tamber:get-model-pricing': () => ({ 'sonnet-5': { inputUsdPerMtok: 3, outputUsdPerMtok: 15 } }),
  'tamber:model-favorites:get': () => desktop.store.value('favorites', { revision: 0, favorites: [] }),
})
