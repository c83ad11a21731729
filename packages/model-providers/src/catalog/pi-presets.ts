import type { PresetModel, PresetRuntime, ProviderPreset } from '../catalog-record.ts'
import { PI_PROVIDER_PRESET_IDS } from '../vocabulary.ts'
import { providerWireProtocolForApi } from '../wire-protocols.ts'
import { piSupportedEfforts } from './pi-runtime.ts'
import { type PiCatalogLine, providerCatalogForPi } from './provider-models.ts'

const NAMES: Record<string, string> = {
  'openai-api': 'OpenAI API',
  'anthropic-api': 'Anthropic API',
  'xai-api': 'xAI API',
  'amazon-bedrock': 'Amazon Bedrock',
  'azure-openai-responses': 'Azure OpenAI',
  'google-vertex': 'Google Vertex AI',
  'cloudflare-ai-gateway': 'Cloudflare AI Gateway',
  'cloudflare-workers-ai': 'Cloudflare Workers AI',
  'github-copilot': 'GitHub Copilot',
  'ant-ling': '蚂蚁百灵',
  baseten: 'Baseten',
  cerebras: 'Cerebras',
  fireworks: 'Fireworks AI',
  groq: 'Groq',
  huggingface: 'Hugging Face',
  nvidia: 'NVIDIA NIM',
  together: 'Together AI',
  mistral: 'Mistral AI',
  opencode: 'OpenCode Zen',
  'qwen-token-plan': 'Qwen Token Plan (Global)',
  'qwen-token-plan-cn': 'Qwen Token Plan（中国大陆）',
  'qwen-token-plan-individual': 'Qwen Token Plan（个人版）',
  'xiaomi-token-plan-ams': 'MiMo Token Plan (Amsterdam)',
  'xiaomi-token-plan-sgp': 'MiMo Token Plan (Singapore)',
}

function presetModel(line: PiCatalogLine): PresetModel {
  const efforts = piSupportedEfforts(line)
  return {
    id: line.id,
    name: line.name ?? line.id,
    ...(line.contextWindow ? { contextWindow: line.contextWindow } : {}),
    ...(line.input ? { supportsImageInput: line.input.includes('image') } : {}),
    ...(efforts.length > 0 ? { reasoning: true, reasoningEfforts: efforts } : { reasoning: false }),
  }
}

/** The presets, and behind them one for each provider that only the Pi SDK knows. */
export function appendPiProviderPresets(presets: readonly ProviderPreset[]): ProviderPreset[] {
  const taken = new Set(presets.map((preset) => preset.id))
  const added = Object.entries(providerCatalogForPi().providers).flatMap(([provider, lines]): ProviderPreset[] => {
    const id = PI_PROVIDER_PRESET_IDS[provider as keyof typeof PI_PROVIDER_PRESET_IDS] ?? provider
    const [first] = lines
    const wireProtocol = providerWireProtocolForApi(first?.api)
    const isOneRoute = lines.every((line) => line.baseUrl === first?.baseUrl && line.api === first?.api)
    // A sign-in of its own or a route for each model is more than a preset can say.
    if (!first || !wireProtocol || !isOneRoute || taken.has(id) || provider === 'openai-codex') return []
    const runtime: PresetRuntime = {
      baseUrl: first.baseUrl,
      wireProtocol,
      piCatalogProviderId: provider,
      models: lines.map(presetModel),
    }
    return [{ id, name: NAMES[id] ?? provider, authMethod: 'apiKey', runtimes: { pi: runtime } }]
  })
  return [...presets, ...added]
}
