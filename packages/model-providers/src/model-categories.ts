/*
 * Sorts models into display categories and decides which of them an agent may chat with. A
 * declared mode weighs most, then a group that is a known category, and last the id, which runs
 * through an ordered chain of name rules whose results are cached. Chat eligibility builds on the
 * same categories but also holds the id against the declared group. The remaining helpers
 * recognise and rewrite id prefixes for gateway and subscription routes.
 */
import type { CatalogModel, ProviderAccess } from './catalog-record.ts'

export const CHATGPT_MODEL_PREFIX = 'chatgpt/'
export const XAI_MODEL_PREFIX = 'xai/'
/** Ids that go straight to a subscription instead of through the gateway. */
export const SUBSCRIPTION_DIRECT_MODEL_PREFIXES = [CHATGPT_MODEL_PREFIX, XAI_MODEL_PREFIX] as const
export const CODEX_GATEWAY_WIRE_PREFIXES = ['openai-codex/', 'codex/'] as const

/**
 * Membership here also makes a category count as chat, so adding a name makes its models
 * selectable by agents.
 */
export const CHAT_VENDOR_CATEGORY_ORDER = [
  'anthropic',
  'gpt-budget',
  'gpt',
  'grok',
  'google',
  'china',
  'ungrouped',
] as const
export const CATEGORY_ORDER = [
  ...CHAT_VENDOR_CATEGORY_ORDER,
  'image',
  'video',
  'audio',
  'tts',
  'stt',
  'realtime',
  'embedding',
  'decision',
  'compression',
  'other',
] as const
export type ModelCategory = (typeof CATEGORY_ORDER)[number]

const MODE_CATEGORIES = new Map<string, ModelCategory>([
  ['embedding', 'embedding'],
  ['evaluation', 'decision'],
  ['image_generation', 'image'],
  ['image_edit', 'image'],
  ['video_generation', 'video'],
  ['audio_speech', 'tts'],
  ['audio_generation', 'audio'],
  ['audio_transcription', 'stt'],
  ['realtime', 'realtime'],
])
const LEGACY_COMPLETION_MODELS = new Set([
  'babbage-002',
  'davinci-002',
  'gpt-3.5-turbo-instruct',
  'text-curie-001',
  'text-babbage-001',
  'text-ada-001',
  'code-davinci-002',
])

type Grouped = Pick<CatalogModel, 'id' | 'group'>
type Classifiable = Grouped & Pick<CatalogModel, 'mode'>

const isChatMode = (mode: string) => mode === 'chat' || mode === 'responses'
const isChatCategory = (category: string) => (CHAT_VENDOR_CATEGORY_ORDER as readonly string[]).includes(category)
const isCategory = (group: string | undefined): group is ModelCategory =>
  group !== undefined && (CATEGORY_ORDER as readonly string[]).includes(group)

/** Every picker asks several times for each of thousands of models. */
const categories = new Map<string, ModelCategory>()
const MOST_KNOWN = 10_000

/** By the id alone, for models that declare neither mode nor group. */
export function categorize(modelId: string): ModelCategory {
  const known = categories.get(modelId)
  if (known) return known
  const category = categoryOfName(modelId)
  // The cache is emptied whole when full, which bounds its size at the cost of working names out
  // again. Results depend on the id alone, so no entry can go stale.
  if (categories.size >= MOST_KNOWN) categories.clear()
  categories.set(modelId, category)
  return category
}

/** The first rule that fits decides. */
function categoryOfName(modelId: string): ModelCategory {
  const id = modelId.toLowerCase()
  // Without a slash the index is -1, so the slice starts at 0 and the base is the whole id.
  const base = id.slice(id.lastIndexOf('/') + 1)
  // A prefix may open the full id or the part after the last slash, so "anthropic/claude-opus"
  // matches "claude-".
  const begins = (...starts: string[]) => starts.some((start) => id.startsWith(start) || base.startsWith(start))
  const holds = (...parts: string[]) => parts.some((part) => id.includes(part))

  if (begins('claude-')) return 'anthropic'
  if (holds('embedding') || id.startsWith('voyage/') || begins('embed-')) return 'embedding'
  // Media and special rules must precede the vendor ones: "gpt-image-1" would otherwise be caught
  // by "gpt-".
  if (holds('image') || begins('dall-e')) return 'image'
  if (holds('seedance', 'happyhorse', '-t2v', '-i2v', '-r2v') || begins('sora', 'veo-')) return 'video'
  if (id === 'ai-gateway-doc') return 'compression'
  if (holds('moderation', 'rerank')) return 'other'
  if ([id, base].some((name) => LEGACY_COMPLETION_MODELS.has(name) || /^text-davinci-\d{3}$/.test(name))) return 'other'
  if (id.startsWith('elevenlabs/scribe') || holds('transcribe', 'whisper', 'asr')) return 'stt'
  if (id.startsWith('elevenlabs/eleven') || holds('speech', 'tts')) return 'tts'
  if (begins('gpt-realtime', 'gpt-4o-realtime') || holds('gemini-omni')) return 'realtime'
  // Must precede the next rule, because the base of "codex/gpt-5" also begins with "gpt-".
  if (isCodexGatewayWireModel(id)) return 'gpt-budget'
  if (begins('gpt-') || id.startsWith(CHATGPT_MODEL_PREFIX)) return 'gpt'
  if (id.startsWith(XAI_MODEL_PREFIX) || id.startsWith('x-ai/') || begins('grok')) return 'grok'
  return begins('gemini-') ? 'google' : 'ungrouped'
}

/**
 * A group that isn't a known category is ignored here, and the id decides.
 */
export const groupOf = ({ id, group }: Grouped): ModelCategory => (isCategory(group) ? group : categorize(id))

/**
 * Chat modes say nothing about the vendor, so they fall through to group and id. An unknown mode
 * becomes "other".
 */
export const classifyModel = (model: Classifiable): ModelCategory =>
  !model.mode || isChatMode(model.mode) ? groupOf(model) : (MODE_CATEGORIES.get(model.mode) ?? 'other')

/** A declared chat group doesn't make a chat model of one whose id says that it paints. */
export function isChatEligible({ id, group, mode }: Classifiable): boolean {
  if (mode) return isChatMode(mode)
  // Both must hold: the group, if known, is a chat one, and the id alone also lands in a chat
  // category. So "qwen-image" in group "china" is refused.
  return !(isCategory(group) && !isChatCategory(group)) && isChatCategory(categorize(id))
}

export interface SelectableOptions {
  /** The provider is one of the user's own, who may name groups freely. */
  userProvider?: boolean
}

/**
 * A group name of the user's own making vouches for a model with no mode, even if its id looks
 * like a media model.
 */
export const isAgentSelectableModel = (model: Classifiable, { userProvider }: SelectableOptions = {}): boolean =>
  (userProvider === true && !model.mode && !!model.group && !isCategory(model.group)) || isChatEligible(model)

export const isModelSelectableForNewRoute = (
  model: Classifiable & Pick<CatalogModel, 'disabled' | 'status' | 'availability'>,
  options?: SelectableOptions,
): boolean =>
  model.disabled !== true &&
  model.status !== 'retired' &&
  model.availability !== 'requires_payment' &&
  isAgentSelectableModel(model, options)

export function groupModelsForDisplay<T extends Classifiable & Pick<CatalogModel, 'sortOrder'>>(
  models: readonly T[],
): { category: ModelCategory; models: T[] }[] {
  const place = (model: T) => model.sortOrder ?? Number.POSITIVE_INFINITY
  const groups = new Map<ModelCategory, T[]>()
  // The copy spares the caller's array. Equal places need the explicit 0, since infinity minus
  // infinity is NaN. The stable sort then keeps their given order.
  for (const model of [...models].sort((a, b) => (place(a) === place(b) ? 0 : place(a) - place(b)))) {
    const category = classifyModel(model)
    const group = groups.get(category)
    if (group) group.push(model)
    else groups.set(category, [model])
  }
  // A map keeps insertion order, so the groups follow their best-placed models, not the fixed
  // category order.
  return [...groups].map(([category, grouped]) => ({ category, models: grouped }))
}

export const isBudgetModel = ({ id, group }: Grouped): boolean =>
  isCategory(group) ? group === 'gpt-budget' : isCodexGatewayWireModel(id)

/**
 * When a provider is passed, its access alone decides, even if undefined. The model's source is
 * used only without one.
 */
export const modelBadges = (
  model: Grouped & { sourceAccess?: ProviderAccess },
  provider?: { access?: ProviderAccess },
) => ({
  subscription: (provider ? provider.access : model.sourceAccess)?.kind === 'subscription',
  budget: isBudgetModel(model),
})

/** Such as "200K" or "1.5M". */
export function formatContextWindow(tokens: number): string {
  if (tokens >= 1_000_000) {
    // Rounds to one decimal, and a trailing zero vanishes: 1,048,576 gives 1.048576, then 1, hence
    // "1M".
    const millions = tokens / 1_000_000
    return `${Number.isInteger(millions) ? millions : Math.round(millions * 10) / 10}M`
  }
  return tokens < 1_000 ? String(tokens) : `${Math.round(tokens / 1_000)}K`
}

/**
 * Expects a trimmed id. Case is ignored, and something must follow the prefix.
 */
const gatewayPrefixOf = (trimmedId: string) =>
  CODEX_GATEWAY_WIRE_PREFIXES.find(
    (prefix) => trimmedId.length > prefix.length && trimmedId.toLowerCase().startsWith(prefix),
  )

/** GPT models that the gateway sells at a discount. */
export const isCodexGatewayWireModel = (modelId: string | null | undefined): boolean =>
  !!modelId && gatewayPrefixOf(modelId.trim()) !== undefined

export function stripCodexGatewayWirePrefix(modelId: string): string {
  const trimmed = modelId.trim()
  const prefix = gatewayPrefixOf(trimmed)
  // Slicing the original text rather than a lowercased copy keeps the model's own case.
  return prefix === undefined ? modelId : trimmed.slice(prefix.length)
}

/**
 * Unlike the gateway prefixes, these are matched with case and without trimming.
 */
export const isSubscriptionDirectModel = (modelId: string | null | undefined): boolean =>
  !!modelId && SUBSCRIPTION_DIRECT_MODEL_PREFIXES.some((prefix) => modelId.startsWith(prefix))

const withoutLongWindowMark = (modelId: string) => modelId.trim().replace(/\[1m\]$/i, '')

export function isExclusiveXaiModelId(modelId: string | null | undefined): boolean {
  if (!modelId) return false
  const id = withoutLongWindowMark(modelId)
  // After "xai/" the name must begin with "grok". Any other slash marks a different route, so
  // "openrouter/grok-4" is refused.
  return id.startsWith(XAI_MODEL_PREFIX)
    ? id.startsWith('grok', XAI_MODEL_PREFIX.length)
    : !id.includes('/') && id.startsWith('grok')
}

export const isSubscriptionDirectRoute = (modelId: string | null | undefined): boolean =>
  isSubscriptionDirectModel(modelId) || isExclusiveXaiModelId(modelId)

export function exclusiveXaiCatalogModelId(modelId: string | null | undefined): string | null {
  if (!modelId || !isExclusiveXaiModelId(modelId)) return null
  const id = withoutLongWindowMark(modelId)
  // Bare and prefixed spellings end up as one catalog id: "grok-4[1m]" becomes "xai/grok-4".
  return id.startsWith(XAI_MODEL_PREFIX) ? id : XAI_MODEL_PREFIX + id
}
