/*
 * Holds the rules by which providers are classified, shared and split into lists. Small predicates
 * look at the source, id and sign-in; isLocalOnlyProviderForAgent builds on them through
 * providerCatalogId. remoteInvocationModels prepares a provider for another device: it applies the
 * window overrides first, then filters models and media lists, and finally drops defaults that
 * point to removed models. The input provider is not changed.
 */
import type { CatalogModel, CatalogProvider, MediaDefaults, PerAgent } from './catalog-record.ts'
import type { AgentKind } from './vocabulary.ts'

/** What is asked of a provider. All that these rules need is named, so that records of any origin fit. */
type Classified = Pick<CatalogProvider, 'id' | 'source'> | null | undefined
type SignedIn = Pick<CatalogProvider, 'id' | 'auth'>

/** Models that the gateway chooses itself. */
export const isZephynAutoModelId = (modelId: string) => modelId === 'auto' || /^auto\/./s.test(modelId)

export const isOrganizationManagedProvider = (provider: Classified) => provider?.source === 'organization'
export const isCustomRoutedProvider = (provider: Classified) =>
  provider?.source === 'user' || provider?.source === 'organization'
export const isZephynDistributedProvider = (provider: Classified) =>
  provider?.source === 'organization' || (provider?.source === 'builtin' && provider.id === 'zq')

/**
 * Matches the built-in provider by id and a user's own sign-in by its native kind, since the
 * latter has another id.
 */
export const isOpenAiSubscriptionProvider = (provider: SignedIn | null | undefined) =>
  provider?.auth?.method === 'oauth' && (provider.id === 'openai' || provider.auth.native === 'codex')

export const supportsSubscriptionFastPolicy = (provider: SignedIn | null | undefined) =>
  isOpenAiSubscriptionProvider(provider) ||
  (provider?.auth?.method === 'oauth' && (provider.id === 'anthropic' || provider.auth.native === 'claude'))

/** The name under which the registry lists the provider's routes. */
export function providerCatalogId(provider: SignedIn): string {
  // The native kind goes before the id, so a user's own subscription finds the vendor's routes
  // whatever it is called.
  const native = provider.auth?.native
  if (native === 'claude') return 'anthropic'
  if (native === 'xai') return 'xai'
  return isOpenAiSubscriptionProvider(provider) ? 'openai' : provider.id
}

/** Whether the agent reaches this provider only on the computer that holds it. */
export function isLocalOnlyProviderForAgent(
  provider: Pick<CatalogProvider, 'id' | 'auth' | 'routing'>,
  agent: AgentKind,
): boolean {
  // Stands before the sign-in check because it holds for API keys too.
  if (agent === 'codex' && provider.routing.codex?.wireProtocol === 'openai-chat') return true
  if (provider.auth.method !== 'oauth') return false
  switch (providerCatalogId(provider)) {
    case 'openai':
      // Compares the provider's real id, not the catalog id: a user's own codex subscription also
      // maps to openai but stays local.
      return agent !== 'codex' || provider.id !== 'openai'
    case 'anthropic':
      return true
    case 'xai':
      return agent !== 'pi'
    default:
      return false
  }
}

export const PROVIDER_MEDIA_FIELDS = ['imageModels', 'videoModels', 'audioModels', 'embeddingModels'] as const
export type ProviderMediaField = (typeof PROVIDER_MEDIA_FIELDS)[number]

/**
 * Pairs each list with the field of its defaults. Audio models have no pair, so
 * remoteInvocationModels filters their list and nothing more.
 */
const MEDIA_DEFAULTS = [
  ['imageModels', 'imageDefaults'],
  ['videoModels', 'videoDefaults'],
  ['embeddingModels', 'embeddingDefaults'],
] as const

/**
 * A missing or unlisted mode gives undefined, which callers read as no media model.
 */
export function providerMediaField(mode: string | undefined): ProviderMediaField | undefined {
  switch (mode) {
    case 'image_generation':
      return 'imageModels'
    case 'video_generation':
      return 'videoModels'
    case 'audio_speech':
    case 'audio_transcription':
    case 'audio_generation':
    case 'realtime':
      return 'audioModels'
    case 'embedding':
      return 'embeddingModels'
    default:
      return undefined
  }
}

/**
 * An override counts if it is finite, above zero and different from the window: 50 against 100
 * does, while 0 or 100 does not.
 */
const hasOtherWindow = ({ contextWindowOverride: override, contextWindow }: CatalogModel) =>
  override !== undefined && Number.isFinite(override) && override > 0 && override !== contextWindow

const withWindow = (model: CatalogModel): CatalogModel =>
  hasOtherWindow(model) ? { ...model, contextWindow: model.contextWindowOverride as number } : model

export function withEffectiveModelContextWindows<T extends { models: PerAgent<CatalogModel[]> }>(provider: T): T {
  const lists = Object.entries(provider.models)
  // Without an effective override the provider itself is returned, not a copy, so its identity is
  // kept.
  if (!lists.some(([, list]) => list?.some(hasOtherWindow))) return provider
  return { ...provider, models: Object.fromEntries(lists.map(([agent, list]) => [agent, list?.map(withWindow)])) }
}

/** The provider as another device may use it. */
export function remoteInvocationModels<T extends CatalogProvider>(provider: T): T {
  const effective = withEffectiveModelContextWindows(provider)
  const { remoteModelIds } = provider
  // An unset list means no restriction, while an empty one allows no models.
  if (remoteModelIds === undefined) return effective
  // A value that is not purely a list of strings leads to an empty set. One wrong element
  // therefore closes everything, not just itself.
  const isList = Array.isArray(remoteModelIds) && remoteModelIds.every((id) => typeof id === 'string')
  const allowed = new Set<string>(isList ? remoteModelIds : [])
  const onlyAllowed = <M extends { id: string }>(list: M[] | undefined) => list?.filter(({ id }) => allowed.has(id))

  // A new outer object, so the assignments and deletions below do not touch the caller's provider.
  const restricted: T = {
    ...effective,
    models: Object.fromEntries(Object.entries(effective.models).map(([agent, list]) => [agent, onlyAllowed(list)])),
  }
  for (const field of PROVIDER_MEDIA_FIELDS)
    if (restricted[field]) Object.assign(restricted, { [field]: onlyAllowed(restricted[field]) })
  // Must follow the filtering above, because it checks the defaults against the shortened lists.
  for (const [field, defaultsField] of MEDIA_DEFAULTS) {
    const defaults = restricted[defaultsField]
    if (!defaults) continue
    // With x allowed and z not, a standard of x stays and a draft of z goes. A list that is absent
    // leaves no default standing.
    const kept = keptDefaults(defaults, (id) => restricted[field]?.some((model) => model.id === id) ?? false)
    if (kept) Object.assign(restricted, { [defaultsField]: kept })
    else delete restricted[defaultsField]
  }
  return restricted
}

function keptDefaults({ standard, draft, best }: MediaDefaults, isLeft: (id: string) => boolean): MediaDefaults | null {
  // The standard model carries the others: once it is gone all defaults go, even if draft or best
  // is still allowed.
  if (!isLeft(standard)) return null
  return {
    standard,
    ...(draft !== undefined && isLeft(draft) ? { draft } : {}),
    ...(best !== undefined && isLeft(best) ? { best } : {}),
  }
}
