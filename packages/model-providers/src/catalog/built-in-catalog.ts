/*
 * Builds the provider catalogue that ships with the program, while the module loads. The xAI
 * provider comes from the JSON document and the others are written out in code; all then pass
 * through the media projection together with the built-in registry, and the result goes into the
 * bundled catalogue beside the registry and the expanded presets. Because this runs on import, a
 * document without a usable xAI entry makes the import itself fail. The last function stands apart
 * from that path: it takes any provider record and narrows it, without touching the shared lists.
 */
import type { CatalogModel, CatalogProvider, ModelAccessCatalog, ProviderPreset } from '../catalog-record.ts'
import document from '../documents/providers.json' with { type: 'json' }
import { withVerifiedStaticWindows } from '../provider-rules.ts'
import { BUILT_IN_REGISTRY } from '../registry/built-in-registry.ts'
import { projectProviderMediaModels } from './media-projection.ts'
import { appendPiProviderPresets } from './pi-presets.ts'
import { piNativeCatalogModels } from './pi-runtime.ts'
import { expandPresetModels } from './presets.ts'

/**
 * Upstream of all three agents of the OpenAI subscription below; they differ in prefixes, protocol
 * and custom tool support, not in address.
 */
const CHATGPT_CODEX = 'https://chatgpt.com/backend-api/codex'
const ANTHROPIC_API = 'https://api.anthropic.com'
/** Where the gateway really is a computer knows; nothing can be sent to this one. */
const GATEWAY = 'https://gateway.zephyn.invalid'

/**
 * Combines the document's xAI record with the models that the Pi runtime lists for the same
 * provider, so that Pi is served even if the document does not name it as an agent.
 */
function documentXai(): CatalogProvider {
  const provider = (document.providers as unknown as CatalogProvider[]).find(({ id }) => id === 'xai')
  if (!provider) throw new Error('[model-providers] catalog/providers.json missing builtin provider "xai"')
  if (!provider.routing.pi?.wireProtocol)
    throw new Error('[model-providers] catalog/providers.json missing explicit xai Pi protocol')
  // The windows are marked before the lists are taken apart, so the document's Pi entries carry
  // the mark into the merge below.
  const { models, agents, ...rest } = withVerifiedStaticWindows(provider)
  // The runtime decides which Pi models exist and in what order; the document only overrides
  // fields of those with the same id. A document entry whose id the runtime lacks is therefore
  // dropped, and a runtime model without an entry stays as it is.
  const ownPi = new Map((models.pi ?? []).map((model) => [model.id, model]))
  // `piApi` is taken off the Claude Code and Codex copies and left on Pi's. A missing list becomes
  // an empty one, since a declared agent must have a list to pass the catalogue check.
  const withoutPiApi = (list: CatalogModel[] | undefined) => (list ?? []).map(({ piApi, ...model }) => model)
  return {
    ...rest,
    agents: agents.includes('pi') ? agents : [...agents, 'pi'],
    models: {
      ...models,
      'claude-code': withoutPiApi(models['claude-code']),
      codex: withoutPiApi(models.codex),
      pi: piNativeCatalogModels('xai', { group: 'grok' }).map((model) => ({ ...model, ...ownPi.get(model.id) })),
    },
  }
}

const embedding = (id: string, name: string) => ({ id, name })

/**
 * Empty model lists are deliberate entries, not omissions: the catalogue check wants a list for
 * every declared agent. A title model may be named while the lists of agents other than Pi are
 * empty, because the check then does not look it up. Gemini declares no agents, which the check
 * accepts only for a provider that has media models.
 */
const DECLARED: CatalogProvider[] = [
  {
    id: 'anthropic',
    name: 'Anthropic',
    source: 'builtin',
    auth: { method: 'oauth' },
    access: { kind: 'subscription', product: 'Claude.ai' },
    agents: ['claude-code'],
    titleModel: 'claude-haiku-4-5',
    routing: { 'claude-code': { upstream: ANTHROPIC_API, authStrategy: 'oauth-passthrough' } },
    models: { 'claude-code': [] },
  },
  {
    id: 'openai',
    name: 'OpenAI',
    source: 'builtin',
    auth: { method: 'oauth' },
    access: { kind: 'subscription', product: 'ChatGPT' },
    agents: ['codex', 'claude-code', 'pi'],
    titleModel: 'gpt-5.4-mini',
    routing: {
      codex: { upstream: CHATGPT_CODEX, authStrategy: 'oauth-passthrough', supportsResponsesCustomTools: true },
      'claude-code': { upstream: CHATGPT_CODEX, authStrategy: 'oauth-passthrough', modelPrefixes: ['chatgpt/'] },
      pi: {
        upstream: CHATGPT_CODEX,
        authStrategy: 'oauth-passthrough',
        wireProtocol: 'anthropic-messages',
        modelPrefixes: ['chatgpt/'],
      },
    },
    models: {
      codex: [],
      'claude-code': [],
      pi: piNativeCatalogModels('openai-codex', { idPrefix: 'chatgpt/', group: 'gpt' }),
    },
  },
  documentXai(),
  {
    id: 'zq',
    name: 'ZQ Gateway',
    source: 'builtin',
    auth: { method: 'managed' },
    access: { kind: 'managed' },
    agents: ['claude-code', 'codex', 'pi'],
    titleModel: 'gpt-5.4-mini',
    routing: {
      'claude-code': { upstream: GATEWAY, authStrategy: 'gateway-key' },
      codex: { upstream: `${GATEWAY}/v1`, authStrategy: 'gateway-key', supportsResponsesCustomTools: false },
      pi: { upstream: GATEWAY, authStrategy: 'gateway-key' },
    },
    models: { 'claude-code': [], codex: [], pi: [] },
    embeddingModels: [
      embedding('voyage/voyage-4', 'Voyage 4'),
      embedding('voyage/voyage-4-large', 'Voyage 4 Large'),
      embedding('voyage/voyage-context-4', 'Voyage Context 4'),
      embedding('voyage/voyage-code-3', 'Voyage Code 3'),
      embedding('text-embedding-3-small', 'OpenAI Embedding 3 Small'),
      embedding('text-embedding-3-large', 'OpenAI Embedding 3 Large'),
      embedding('gemini-embedding-2-preview', 'Gemini Embedding 2 (Preview)'),
    ],
    embeddingDefaults: {
      standard: 'voyage/voyage-4',
      draft: 'text-embedding-3-small',
      best: 'voyage/voyage-4-large',
    },
  },
  {
    id: 'gemini',
    name: 'Google Gemini',
    source: 'builtin',
    auth: { method: 'apiKey' },
    access: { kind: 'api' },
    agents: [],
    routing: {},
    models: {},
  },
]

/**
 * Must stay below `DECLARED`, which is read as soon as this line runs.
 */
export const BUILTIN_PROVIDERS: readonly CatalogProvider[] = DECLARED.map((provider) =>
  projectProviderMediaModels(provider, BUILT_IN_REGISTRY, { addDeclared: true }),
)

/** What is known before any catalogue was fetched, and what a fetched one is laid over. */
export const BUNDLED_CATALOG: ModelAccessCatalog = {
  version: document.version,
  providers: [...BUILTIN_PROVIDERS],
  modelRegistry: BUILT_IN_REGISTRY,
  presets: appendPiProviderPresets(
    (document.presets as unknown[]).map((preset) => expandPresetModels(preset) as ProviderPreset),
  ),
}

/** Claude subscriptions serve Claude Code alone, whatever a catalogue says. */
export function claudeSubscriptionOnlyForClaudeCode(provider: CatalogProvider): CatalogProvider {
  // A provider that needs no change is returned as the same object, here and below; a new one is
  // built only when something has to go.
  if (provider.id !== 'anthropic') return provider
  const isOther = (agent: string) => agent !== 'claude-code'
  // An empty model list for another agent does not count as serving it, but a routing entry does,
  // even with no models.
  const servesOthers =
    provider.agents.some(isOther) ||
    Object.keys(provider.routing).some(isOther) ||
    Object.entries(provider.models).some(([agent, models]) => isOther(agent) && (models?.length ?? 0) > 0)
  if (!servesOthers) return provider
  // An entry that is absent stays absent: the result gets an empty map, not a key that holds
  // undefined.
  const routing = provider.routing['claude-code']
  const models = provider.models['claude-code']
  return {
    ...provider,
    agents: provider.agents.filter((agent) => !isOther(agent)),
    routing: routing ? { 'claude-code': routing } : {},
    models: models ? { 'claude-code': models } : {},
  }
}
