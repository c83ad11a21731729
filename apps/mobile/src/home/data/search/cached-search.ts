/*
 * Searches the sessions held on the phone for one computer and answers in the same form as a
 * remote search. A session is a hit if its title, its project alias or its message preview
 * contains the query, upper and lower case alike. The request's filters are applied last, so
 * callers can merge the result with remote pages.
 */
import { type ProjectAliasMap, resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { sessionRowMessagePreview } from '@/labels/tasks/session-previews'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { remoteSessionDisplayTitle } from '../tasks/session-list-item'
import { filterResultsByRequestFilters, isHiddenMakeSession } from './search-filters'
import {
  type ConversationSearchOrigin,
  type ConversationSearchRequest,
  type ConversationSearchResponse,
  type ConversationSearchResult,
  emptyConversationSearchResponse,
} from './search-types'

/** The phone does not score: its own order counts, ahead of what computers find. */
const FIRST_RANK = 1_000_000

/**
 * An empty canonical id falls through to the link's id as well, which ?? would not do.
 */
export const sessionBelongsToDevice = (session: RemoteSession, deviceId: string): boolean =>
  (session.canonicalDeviceId || session.deviceLinkDeviceId) === deviceId

/** Finds what the phone remembers of a computer that cannot answer. */
export function searchCachedDeviceSessions(
  origin: ConversationSearchOrigin,
  request: ConversationSearchRequest,
  sessions: readonly RemoteSession[],
  projectAliases?: ProjectAliasMap | null,
): ConversationSearchResponse {
  const query = request.query.trim()
  // Needed because every text contains the empty string: without it a blank query would match all
  // sessions that have a title.
  if (!query) return emptyConversationSearchResponse()
  const has = (text: string | null) => text?.toLowerCase().includes(query.toLowerCase()) === true
  const results = sessions.flatMap((session, place): ConversationSearchResult[] => {
    if (!sessionBelongsToDevice(session, origin.deviceId) || isHiddenMakeSession(session)) return []
    // Only project sessions have an alias to look up. Without one, has(null) is false and the
    // title decides alone.
    const alias =
      session.workspaceKind === 'project'
        ? resolveProjectAliasForSessions([session], projectAliases, origin.deviceId)
        : null
    const inTitle = has(remoteSessionDisplayTitle(session, request.unnamedLabel)) || has(alias)
    const inContent = has(sessionRowMessagePreview(session))
    if (!inTitle && !inContent) return []
    const deviceLinkDeviceName = origin.deviceName ?? session.deviceLinkDeviceName
    // The rank falls with the place among all given sessions, not just the hits: matches at places
    // 0 and 4 get 1,000,000 and 999,996.
    return [
      {
        session: { ...session, deviceLinkDeviceId: origin.deviceId, deviceLinkDeviceName },
        matchKind: inTitle && inContent ? 'both' : inTitle ? 'title' : 'content',
        titleMatchIndices: [],
        titleScore: null,
        contentHit: null,
        contentHits: [],
        rankScore: FIRST_RANK - place,
      },
    ]
  })
  return filterResultsByRequestFilters({ ...emptyConversationSearchResponse(query), results }, request)
}
