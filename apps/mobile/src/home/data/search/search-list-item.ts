import { appTexts, joinParts } from '@/labels/presentation-text'
import { asRecord, readName } from '@/lib/read-record'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { type RemoteSessionListItem, toRemoteSessionListItem } from '../tasks/session-list-item'
import { type ConversationSearchResult, conversationSearchResultKey } from './search-types'

/** A hit as a row of the list. */
export interface ConversationSearchListItem extends RemoteSessionListItem {
  readonly searchLocallyCached: boolean
  /** The message at which the task opens. */
  readonly searchFocusClientId?: string
  readonly searchCompanion?: { readonly name: string }
}

/** The phone's own record of a hit's session, from a map by `conversationSearchSessionCacheKey`. */
export const cachedSessionForSearchResult = (
  result: ConversationSearchResult,
  sessions: ReadonlyMap<string, RemoteSession>,
): RemoteSession | undefined =>
  result.session.deviceLinkDeviceId ? sessions.get(conversationSearchResultKey(result)) : undefined

export function toSearchListItem(
  { session: found, contentHit }: ConversationSearchResult,
  now: number,
  unnamedLabel: string | undefined,
  cached?: RemoteSession,
): ConversationSearchListItem {
  const deviceId = found.deviceLinkDeviceId || cached?.deviceLinkDeviceId
  const session: RemoteSession = {
    ...(cached ?? { ...found, source: found.source ?? null, model: found.model ?? '' }),
    ...(found.tags !== undefined && { tags: found.tags }),
    canonicalDeviceId: deviceId || cached?.canonicalDeviceId,
    deviceLinkDeviceId: deviceId,
    deviceLinkDeviceName: found.deviceLinkDeviceName ?? cached?.deviceLinkDeviceName,
  }
  const preview = contentHit?.preview ?? readName(cached?.preview)
  const item = toRemoteSessionListItem(session, now, undefined, 0, preview, null, unnamedLabel, appTexts)
  const companionName = readName(asRecord(found.companion)?.name)
  const focus = contentHit?.messageClientId?.trim()
  return {
    ...item,
    ...(companionName && {
      // The conversation in which the user talks with it has its name.
      title: joinParts([companionName, item.title !== companionName && item.title]),
      searchCompanion: { ...asRecord(found.companion), name: companionName },
    }),
    searchLocallyCached: cached !== undefined,
    ...(focus && { searchFocusClientId: focus }),
  }
}

/** Hits are only opened: what the phone holds of them may be old. */
export const conversationSearchAllowsLocalWrites = (item: RemoteSessionListItem): boolean =>
  !('searchLocallyCached' in item)

export const shouldReplaceListWithSearchResults = (query: string, status: 'idle' | 'searching' | 'ready'): boolean =>
  query.trim() !== '' && status !== 'idle'
