/*
 * Turns unknown data into checked model favorites, and packs a provider elsewhere into one string
 * that can stand as a `providerId`. Lists and changes both go through `parseRemoteModelFavorite`,
 * which builds a new object from the fields it knows. These parsers throw on data that does not
 * hold. The source readers answer null instead, because a `providerId` may just as well name a
 * provider of this computer. Nothing here keeps state between calls.
 */
import { isRecord } from './is-record.ts'

/** The models that a user likes, as their computer keeps them and phones change them, one at a time. */

export const MODEL_FAVORITES_GET = 'tamber:model-favorites:get'
export const MODEL_FAVORITES_APPLY = 'tamber:model-favorites:apply'
export const MODEL_FAVORITES_CHANGED = 'tamber:model-favorites:changed'
export const MODEL_FAVORITE_TEXT_MAX_LENGTH = 512
export const PROVIDER_SHARE_FAVORITE_SOURCE_MAX_LENGTH = 2_048
const MOST_FAVORITES = 4_096

const AGENTS = ['cc', 'codex', 'pi'] as const
const EFFORTS: readonly unknown[] = ['minimal', 'low', 'medium', 'high', 'xhigh', 'max', 'ultra']

export interface RemoteModelFavorite {
  uid: string
  /** A provider of this computer, or the text of a source elsewhere. */
  providerId: string
  modelId: string
  agent: (typeof AGENTS)[number]
  effort?: string
  fast?: true | 'ultrafast'
}

export type ModelFavoriteMutation =
  | { kind: 'add'; item: Omit<RemoteModelFavorite, 'uid'> }
  | { kind: 'remove'; expected: RemoteModelFavorite }
  | { kind: 'update'; expected: RemoteModelFavorite; item: Omit<RemoteModelFavorite, 'uid'> }

const isText = (value: unknown, longest = MODEL_FAVORITE_TEXT_MAX_LENGTH): value is string =>
  typeof value === 'string' && value !== '' && value.length <= longest

/**
 * Anything but a record is treated as an empty one and fails at `providerId`. With `requireUid`
 * off, a given uid is not looked at and the result carries an empty one. `providerIdMax` lets a
 * caller admit source texts longer than the usual 512.
 */
export function parseRemoteModelFavorite(
  value: unknown,
  requireUid = true,
  providerIdMax = MODEL_FAVORITE_TEXT_MAX_LENGTH,
): RemoteModelFavorite {
  const { uid, providerId, modelId, agent, effort, fast } = isRecord(value) ? value : {}
  const isValid =
    (!requireUid || isText(uid)) &&
    isText(providerId, providerIdMax) &&
    providerId !== '*' &&
    isText(modelId) &&
    (AGENTS as readonly unknown[]).includes(agent) &&
    (effort === undefined || EFFORTS.includes(effort)) &&
    (fast === undefined || fast === true || fast === 'ultrafast')
  if (!isValid) throw new Error('Invalid model favorite')
  // Absent `effort` and `fast` stay out of the result instead of becoming undefined members. Since
  // `fast: false` is refused above, a parsed favorite that is not fast has no `fast` at all.
  return {
    uid: requireUid ? (uid as string) : '',
    providerId,
    modelId,
    agent: agent as RemoteModelFavorite['agent'],
    ...(effort === undefined ? {} : { effort: effort as string }),
    ...(fast === undefined ? {} : { fast: fast as true | 'ultrafast' }),
  }
}

export function parseModelFavoriteMutation(value: unknown, providerIdMax?: number): ModelFavoriteMutation {
  const { kind, item, expected } = isRecord(value) ? value : {}
  // Both parse only when called, so an `add` does not fail over a broken `expected`, nor a
  // `remove` over a broken `item`.
  const wanted = () => parseRemoteModelFavorite(item, false, providerIdMax)
  const held = () => parseRemoteModelFavorite(expected, true, providerIdMax)
  if (kind === 'add') return { kind, item: wanted() }
  if (kind === 'remove') return { kind, expected: held() }
  if (kind !== 'update') throw new Error('Invalid favorite operation')
  const change = { kind, expected: held(), item: wanted() } as const
  // An update may change the agent, effort and speed, but not the model. The uid is not compared,
  // because `wanted` has emptied it.
  if (change.item.providerId !== change.expected.providerId || change.item.modelId !== change.expected.modelId)
    throw new Error('Favorite identity cannot change')
  return change
}

export function parseModelFavorites(value: unknown): RemoteModelFavorite[] {
  if (!Array.isArray(value) || value.length > MOST_FAVORITES) throw new Error('Invalid favorites snapshot')
  // A single bad entry throws out of the map: the caller gets the whole list or none of it.
  const favorites = value.map((entry) => parseRemoteModelFavorite(entry))
  // Uniqueness concerns the uid alone. Two favorites of the same model with different uids both
  // stay.
  if (new Set(favorites.map(({ uid }) => uid)).size !== favorites.length) throw new Error('Duplicate favorite identity')
  return favorites
}

export const sameModelFavorite = (a: RemoteModelFavorite, b: RemoteModelFavorite): boolean =>
  a.uid === b.uid &&
  a.providerId === b.providerId &&
  a.modelId === b.modelId &&
  a.agent === b.agent &&
  a.effort === b.effort &&
  (a.fast || false) === (b.fast || false)

// Sources elsewhere

const AGENT_DEVICE_PREFIX = 'agent-device-favorite:'
const PROVIDER_SHARE_PREFIX = 'provider-share-favorite:'

/**
 * Demands exactly `length` parts, each a text that is not empty. It sets no limit on their size;
 * that is left to the callers.
 */
function readSource(text: string, prefix: string, length: number): string[] | null {
  if (!text.startsWith(prefix)) return null
  try {
    const parts: unknown = JSON.parse(text.slice(prefix.length))
    const isWhole =
      Array.isArray(parts) && parts.length === length && parts.every((part) => isText(part, Number.POSITIVE_INFINITY))
    return isWhole ? parts : null
  } catch {
    return null
  }
}

/** A provider of another of the user's computers. */
export interface AgentDeviceFavoriteSource {
  deviceId: string
  providerId: string
}

export function agentDeviceFavoriteSource({ deviceId, providerId }: AgentDeviceFavoriteSource): string {
  const text = AGENT_DEVICE_PREFIX + JSON.stringify([deviceId, providerId])
  // The finished text must itself fit a `providerId`. Prefix, brackets, quotes and comma take 22 +
  // 7 characters, which leaves 483 of the 512 for both ids together, and fewer where JSON has to
  // escape some.
  if (!isText(deviceId) || !isText(providerId) || !isText(text)) throw new Error('Invalid agent device favorite source')
  return text
}

export function parseAgentDeviceFavoriteSource(text: string): AgentDeviceFavoriteSource | null {
  const [deviceId, providerId] = readSource(text, AGENT_DEVICE_PREFIX, 2) ?? []
  return isText(deviceId) && isText(providerId) ? { deviceId, providerId } : null
}

/** A provider that somebody shares with the user. */
export interface ProviderShareFavoriteSource {
  shareId: string
  memberId: string
  providerId: string
  owner: { region: string }
}

export function providerShareFavoriteSource({
  shareId,
  memberId,
  providerId,
  owner,
}: ProviderShareFavoriteSource): string {
  const text = PROVIDER_SHARE_PREFIX + JSON.stringify([shareId, memberId, providerId, owner.region])
  if (!shareId || !memberId || !providerId || text.length > PROVIDER_SHARE_FAVORITE_SOURCE_MAX_LENGTH)
    throw new Error('Invalid shared favorite source')
  return text
}

export function parseProviderShareFavoriteSource(text: string) {
  // After a failed read the region falls back to an empty text, which ends in null. A source with
  // another region than these two can be written, but is not read back.
  const [shareId = '', memberId = '', providerId = '', region = ''] = readSource(text, PROVIDER_SHARE_PREFIX, 4) ?? []
  return region === 'cn' || region === 'global' ? { shareId, memberId, providerId, region } : null
}

/** Null for a source too long to be a favorite's. */
export function providerShareFavoriteWireKey(source: ProviderShareFavoriteSource): string | null {
  try {
    const text = providerShareFavoriteSource(source)
    return isText(text) ? text : null
  } catch {
    return null
  }
}
