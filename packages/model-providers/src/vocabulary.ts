/*
 * Holds the fixed word lists, version numbers and provider tables that the catalogue code shares,
 * so that a word is spelled in one place. Most lists are constant tuples, and several types are
 * derived from them, which lets one list serve both checks at run time and the compiler. The
 * tables at the end translate between sign-ins, Pi's provider names and presets, and one function
 * reads the preset table backwards.
 */
import { AGENT_KINDS, type AgentKind } from 'tamber-shared/agent-kind'

/** The words of the catalogue and of the services that it is fed from. Orders count: efforts stand by rank. */

export const MODEL_ACCESS_AGENTS = AGENT_KINDS
export const MODEL_ACCESS_V2_AGENTS = ['claude-code', 'codex'] as const
export type { AgentKind }

export const MODEL_ACCESS_EFFORTS = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra'] as const
/**
 * Follows from the tuple: a word added there joins the type as well, and code that must cover
 * every effort stops compiling until it does.
 */
export type Effort = (typeof MODEL_ACCESS_EFFORTS)[number]

/** The model-access service and the registry say "openai-completions" where the catalogue says "openai-chat". */
export const MODEL_ACCESS_WIRE_PROTOCOLS = [
  'anthropic-messages',
  'openai-responses',
  'openai-completions',
  'google-generative-ai',
] as const
export const CATALOG_WIRE_PROTOCOLS = [
  'anthropic-messages',
  'openai-responses',
  'openai-chat',
  'google-generative-ai',
] as const
export type CatalogWireProtocol = (typeof CATALOG_WIRE_PROTOCOLS)[number]

/**
 * The first four are the words of MODEL_ACCESS_WIRE_PROTOCOLS, so "openai-completions" is right
 * here and "openai-chat" is not.
 */
export const MODEL_NATIVE_APIS = [
  'anthropic-messages',
  'openai-responses',
  'openai-completions',
  'google-generative-ai',
  'openai-images',
  'openai-videos',
  'xai-videos',
  'openai-audio-speech',
  'openai-audio-transcriptions',
  'openai-realtime',
  'openai-embeddings',
] as const

export const MODEL_ACCESS_MEDIA_CAPABILITIES = [
  'image.generate',
  'image.edit',
  'video.generate',
  'video.image_to_video',
] as const
export const MODEL_ACCESS_CURRENCIES = ['CNY', 'USD'] as const
export type Currency = (typeof MODEL_ACCESS_CURRENCIES)[number]

export const MODEL_REGISTRY_STATUSES = ['preview', 'active', 'deprecated', 'retired'] as const
export const MODEL_PRICE_VARIANTS = ['standard', 'priority', 'batch', 'fast'] as const

export const MODEL_ACCESS_MODELS_PATH = '/api/model-access/models'
export const MODEL_ACCESS_CATALOG_LEGACY_SCHEMA_VERSION = 1
export const MODEL_ACCESS_CATALOG_V2_SCHEMA_VERSION = 2
export const MODEL_ACCESS_CATALOG_V3_SCHEMA_VERSION = 3
/**
 * The name without a number means 4; version 5 has a constant of its own.
 */
export const MODEL_ACCESS_CATALOG_SCHEMA_VERSION = 4
export const MODEL_ACCESS_CATALOG_V5_SCHEMA_VERSION = 5

export const MODEL_REGISTRY_LEGACY_SCHEMA_VERSION = 1
/**
 * Here the plain name means 2, unlike the catalogue's 4, and the later versions have numbered
 * names.
 */
export const MODEL_REGISTRY_SCHEMA_VERSION = 2
export const MODEL_REGISTRY_V3_SCHEMA_VERSION = 3
export const MODEL_REGISTRY_V4_SCHEMA_VERSION = 4
export const MODEL_REGISTRY_V5_SCHEMA_VERSION = 5
export const MODEL_REGISTRY_V6_SCHEMA_VERSION = 6

/** What Pi can offer: no "ultra". */
export const PI_REASONING_EFFORTS = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max'] as const
/**
 * Begins with the four words of MODEL_ACCESS_WIRE_PROTOCOLS; the other four have no counterpart in
 * the lists above.
 */
export const PI_MODEL_APIS = [
  'anthropic-messages',
  'openai-responses',
  'openai-completions',
  'google-generative-ai',
  'bedrock-converse-stream',
  'azure-openai-responses',
  'google-vertex',
  'mistral-conversations',
] as const

export const PROVIDER_VIDEO_APIS = ['xai-videos', 'minimax-videos', 'openai-videos'] as const
export type ProviderVideoApi = (typeof PROVIDER_VIDEO_APIS)[number]
/**
 * The cast lets includes take an unknown value; anything that is not one of the three strings,
 * null included, gives false.
 */
export const isProviderVideoApi = (value: unknown): value is ProviderVideoApi =>
  (PROVIDER_VIDEO_APIS as readonly unknown[]).includes(value)

/** Sign-ins with a subscription of the user's own, and the provider that each signs in to. */
export const NATIVE_SUBSCRIPTION_AUTHS = ['codex', 'claude', 'xai'] as const
export type NativeSubscriptionAuth = (typeof NATIVE_SUBSCRIPTION_AUTHS)[number]
/**
 * The satisfies clause makes the compiler demand a provider for each sign-in while the values keep
 * their literal types.
 */
export const NATIVE_SUBSCRIPTION_DEFAULT_PROVIDER_IDS = {
  codex: 'openai',
  claude: 'anthropic',
  xai: 'xai',
} as const satisfies Record<NativeSubscriptionAuth, string>

/** Pi's name of a provider, and the preset that it belongs to. "openai" means another one on each side. */
export const PI_PROVIDER_PRESET_IDS: Readonly<Record<string, string>> = {
  anthropic: 'anthropic-api',
  openai: 'openai-api',
  xai: 'xai-api',
  google: 'google-gemini-api',
  'openai-codex': 'openai',
  'minimax-cn': 'minimax-cn',
  minimax: 'minimax-global',
  moonshotai: 'moonshot-kimi-global',
  'moonshotai-cn': 'moonshot-kimi-cn',
  'kimi-coding': 'moonshot-kimi-code',
  zai: 'zai-coding-plan-global',
  'zai-coding-cn': 'zhipu-coding-plan-cn',
  xiaomi: 'xiaomi-mimo-api-cn',
  'xiaomi-token-plan-cn': 'xiaomi-mimo-token-plan-cn',
  'qwen-token-plan-cn': 'aliyun-bailian-token-plan-cn',
}

/**
 * Goes from a preset back to Pi's name: "openai-api" gives "openai", but "openai" gives
 * "openai-codex". A preset that is not in the table keeps its own id, save for the Bedrock ones,
 * which share one name.
 */
export function sourceProviderForPreset(presetId: string): string {
  // The first match wins, so if two names had the same preset, the later one would never be
  // returned.
  const source = Object.entries(PI_PROVIDER_PRESET_IDS).find(([, preset]) => preset === presetId)
  if (source) return source[0]
  // Whatever follows the prefix is dropped, so "amazon-bedrock-x" becomes "amazon-bedrock".
  return presetId.startsWith('amazon-bedrock-') ? 'amazon-bedrock' : presetId
}
