import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'
import type { AgentCapabilities, ProviderDirectory, ProviderModel, ProviderRecord } from 'tamber-shared/records'

const EFFORTS = ['low', 'medium', 'high']

const model = (id: string, name: string, more: Partial<ProviderModel> = {}): ProviderModel => ({
  id,
  name,
  mode: 'chat',
  contextWindow: 200_000,
  efforts: EFFORTS,
  defaultEffort: 'medium',
  ...more,
})
const provider = (
  id: string,
  name: string,
  product: string,
  agent: AgentKind,
  models: ProviderModel[],
): ProviderRecord => ({
  id,
  name,
  source: 'builtin',
  connected: true,
  auth: { method: 'oauth' },
  access: { kind: 'subscription', product },
  agents: [agent],
  routing: { [agent]: { authStrategy: 'oauth-passthrough' } },
  models: { [agent]: models },
})

/** What is signed in on this computer. */
export const PROVIDERS: ProviderDirectory = {
  providers: [
    provider('anthropic', 'Anthropic', 'Claude.ai', 'claude-code', [
      model('sonnet-5', 'Sonnet 5', { newSessionDefault: ['claude-code'] }),
      model('haiku-5', 'Haiku 5'),
    ]),
    provider('openai', 'OpenAI', 'ChatGPT', 'codex', [
      model('gpt-6-codex', 'GPT-6 Codex', {
        contextWindow: 400_000,
        efforts: [...EFFORTS, 'xhigh'],
        supportsFastMode: true,
        supportsUltrafastMode: true,
        newSessionDefault: ['codex'],
      }),
    ]),
    provider('deepseek', 'DeepSeek', 'DeepSeek API', 'pi', [
      model('deepseek-v5', 'DeepSeek V5', { newSessionDefault: ['pi'] }),
    ]),
  ],
  providerOrder: ['anthropic', 'openai', 'deepseek'],
}

const PRICES: Record<string, { inputUsdPerMtok: number; outputUsdPerMtok: number }> = {
  'sonnet-5': { inputUsdPerMtok: 3, outputUsdPerMtok: 15 },
  'haiku-5': { inputUsdPerMtok: 1, outputUsdPerMtok: 5 },
  'gpt-6-codex': { inputUsdPerMtok: 2, outputUsdPerMtok: 12 },
  'deepseek-v5': { inputUsdPerMtok: 0.3, outputUsdPerMtok: 1.2 },
}
export const MODEL_PRICES: Readonly<typeof PRICES> = PRICES
export const priceOf = (modelId: unknown) =>
  PRICES[String(modelId)] ?? (PRICES['sonnet-5'] as NonNullable<(typeof PRICES)[string]>)

const AGENT_NAMES: Record<AgentKind, string> = { 'claude-code': 'Claude Code', codex: 'Codex', pi: 'Pi' }
const PERMISSION_MODES = {
  default: 'Ask before changes',
  ask: 'Ask every time',
  acceptEdits: 'Accept edits',
  plan: 'Plan first',
  auto: 'Automatic',
  bypassPermissions: 'Never ask',
}

export const modelsOf = (agent: AgentKind) => PROVIDERS.providers.flatMap((entry) => entry.models[agent] ?? [])
export const isAgentKind = (value: unknown): value is AgentKind => AGENT_KINDS.some((kind) => kind === value)

export function capabilitiesOf(agent: AgentKind): AgentCapabilities {
  const models = modelsOf(agent)
  const efforts = [...new Set(models.flatMap((entry) => entry.efforts))]
  return {
    agentKind: agent,
    displayName: AGENT_NAMES[agent],
    availableModels: models.map(({ name, ...entry }) => ({ ...entry, displayName: name })),
    effortLevels: efforts.map((id) => ({ id })),
    permissionModes: Object.entries(PERMISSION_MODES).map(([id, displayName]) => ({ id, displayName })),
    hasFastMode: models.some((entry) => entry.supportsFastMode === true),
    planMode: { supported: true },
    planModeSupported: true,
    supportsSessionAgentSwitch: true,
    supportsModelWindowSwitchGuard: true,
  }
}
