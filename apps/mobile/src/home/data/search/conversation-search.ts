/*
 * Searches several computers at once and merges their hits into one ranked answer. Each computer
 * is asked over its link; if it is unreachable, fails or ignores the folder filter, the phone's
 * own sessions stand in for it. Remote answers are first read field by field into the phone's
 * form. After each page the merge is made anew from all pages so far, with tasks found by project
 * alias added, and is handed to onProgress. isCurrent is asked again along the way, so that a
 * superseded search falls silent.
 */
import { deviceMirrorCleanupDisposition } from '@/device-link/devices/presence-freshness'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { createMobileTamberTransport } from '@/device-link/provider/host-transport'
import { type ProjectAliasMap, resolveProjectAliasForSessions } from '@/labels/projects/project-alias-lookup'
import { ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import { asRecord, readFitting, readNumber, readOneOf, readText } from '@/lib/read-record'
import type { ConversationSearchDeviceModel } from '@/sessions/store/lists/device-directory'
import { readSession } from '@/sessions/store/read-session'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { searchCachedDeviceSessions } from './cached-search'
import { filterResultsByRequestFilters, remoteIndexedSearchIgnoredWorkingDirs } from './search-filters'
import { mergeConversationSearchFanout } from './search-merge'
import {
  type ConversationSearchOrigin,
  type ConversationSearchRequest,
  type ConversationSearchResponse,
  type ConversationSearchResult,
  conversationSearchResultKey,
  conversationSearchSessionCacheKey,
  emptyConversationSearchResponse,
} from './search-types'

export const CONVERSATION_SEARCH_LIMIT = 24
/**
 * Takes the place of the request's own limit in what is sent while make sessions are off: 50 are
 * asked for where 24 are shown by default.
 */
const REMOTE_LIMIT = 50

export interface ConversationSearchContext {
  invoke: DeviceInvoke
  /** Once false, nothing more of the search is sent or shown. */
  isCurrent?: () => boolean
  /**
   * Gets the whole merged answer each time, not just what the latest computer added.
   */
  onProgress?: (response: ConversationSearchResponse) => void
  /**
   * Called when it is needed, so sessions that arrive during the search can still be found.
   */
  getCachedSessions: () => readonly RemoteSession[]
  projectAliases?: ProjectAliasMap | null
  isDeviceUnresponsive?: (deviceId: string) => boolean
}

/** The computers to search. What was taken away from the phone is not searched, unless it is asked for by name. */
export function conversationSearchOriginsFromDeviceModels(
  models: readonly ConversationSearchDeviceModel[],
  options: { selectedDeviceId?: string | null; unresponsiveDeviceIds: ReadonlySet<string> },
): ConversationSearchOrigin[] {
  // An unreachable computer stays in the list with reachable false, since its remembered sessions
  // can still be searched.
  const { selectedDeviceId, unresponsiveDeviceIds } = options
  return models
    .filter(({ deviceId, state }) =>
      selectedDeviceId ? deviceId === selectedDeviceId : deviceMirrorCleanupDisposition(state) !== 'hard',
    )
    .map(({ canOpen, deviceId, name }) => ({
      deviceId,
      deviceName: name,
      reachable: canOpen && !unresponsiveDeviceIds.has(deviceId),
      workingDirs: null,
    }))
}

/** Asks all computers at once and shows what is found as each one answers: a slow one holds up nobody. */
export async function searchConversationsAcrossDevices(
  origins: readonly ConversationSearchOrigin[],
  request: ConversationSearchRequest,
  context: ConversationSearchContext,
): Promise<ConversationSearchResponse> {
  const { isCurrent = () => true, onProgress } = context
  const query = request.query.trim()
  let merged = emptyConversationSearchResponse(query)
  if (!query || origins.length === 0 || !isCurrent()) return merged
  // The limit of the request wins over the default, while the trimmed query and the keyword mode
  // win over the request.
  const effective = { limit: CONVERSATION_SEARCH_LIMIT, ...request, query, semanticMode: 'keyword' as const }
  // Each computer has a fixed slot, so the pages are merged in the order of origins, whichever
  // answers first.
  const pages: (ConversationSearchResponse | undefined)[] = origins.map(() => undefined)
  const searchOne = async (origin: ConversationSearchOrigin, place: number) => {
    const page = await searchDevice(origin, effective, context)
    // A late page is dropped, and the promise then gives what had been merged before the search
    // was superseded.
    if (!isCurrent()) return
    pages[place] = page
    // Built from all pages instead of added to the last result: a hit cut off by the limit earlier
    // is weighed again.
    merged = mergePages(
      pages.filter((known) => known !== undefined),
      origins,
      effective,
      context,
    )
    onProgress?.(merged)
  }
  await Promise.all(origins.map(searchOne))
  return merged
}

async function searchDevice(
  origin: ConversationSearchOrigin,
  request: ConversationSearchRequest,
  context: ConversationSearchContext,
): Promise<ConversationSearchResponse> {
  const { invoke, isCurrent = () => true, isDeviceUnresponsive } = context
  const { deviceId, workingDirs } = origin
  // The folders of the origin replace those of the request. Null or an empty list leaves the
  // request's filters alone.
  const narrowed = workingDirs?.length ? { ...request, filters: { ...request.filters, workingDirs } } : request
  const remembered = () => searchCachedDeviceSessions(origin, narrowed, context.getCachedSessions())
  if (!origin.reachable || isDeviceUnresponsive?.(deviceId)) return remembered()
  // Passed along with the call to stop it before it is sent. The error ends in the catch below,
  // and searchOne then drops the remembered page because the search is no longer current.
  const preSend = () => {
    if (!isCurrent()) throw new Error('Conversation search superseded')
  }
  try {
    const transport = createMobileTamberTransport({
      deviceId,
      invoke: (id, channel, args) => invoke(id, channel, args, { preSend }),
    })
    const answer = stampRemoteSearchResponse(
      await transport.searchConversations(remoteConversationSearchRequest(narrowed)),
      origin,
    )
    // Hits outside the wanted folders show that the computer did not heed the filter, so its whole
    // answer gives way to memory.
    const isUseless = remoteIndexedSearchIgnoredWorkingDirs(answer, narrowed.filters?.workingDirs)
    return isUseless ? remembered() : filterResultsByRequestFilters(answer, narrowed)
  } catch {
    // A failure becomes a page like any other; passed on, it would reject Promise.all and cost the
    // hits of the other computers.
    return remembered()
  }
}

/** A computer is asked for more than is shown: make sessions among its hits are dropped here. */
const remoteConversationSearchRequest = (request: ConversationSearchRequest) => ({
  ...request,
  ...(!ZEPHYN_MAKE_ENABLED && { limit: REMOTE_LIMIT }),
})

/** An answer in the phone's form. Hits without a session are left out; one damaged hit would hide those of all computers. */
export function stampRemoteSearchResponse(
  answer: unknown,
  { deviceId, deviceName }: Pick<ConversationSearchOrigin, 'deviceId' | 'deviceName'>,
): ConversationSearchResponse {
  // Anything that is not a record gives an empty answer, not an error.
  const record = asRecord(answer)
  const stamp = (value: unknown): ConversationSearchResult | null => {
    const hit = asRecord(value)
    const session = readSession(hit?.session)
    if (!hit || !session) return null
    const name = deviceName ?? readText(session.deviceLinkDeviceName) ?? undefined
    const content = asRecord(hit.contentHit)
    // The hit is spread first so that the checked values after it replace its own.
    return {
      ...(hit as unknown as ConversationSearchResult),
      session: { ...session, deviceLinkDeviceId: deviceId, deviceLinkDeviceName: name },
      matchKind: readOneOf(hit.matchKind, ['title', 'both']) ?? 'content',
      rankScore: readNumber(hit.rankScore) ?? 0,
      contentHit: content && {
        preview: readText(content.preview) ?? undefined,
        messageClientId: readText(content.messageClientId) ?? undefined,
      },
    }
  }
  return {
    query: readText(record?.query) ?? '',
    results: readFitting(record?.results, stamp),
    vectorUsed: record?.vectorUsed === true,
    vectorSkipReason: readText(record?.vectorSkipReason),
    poolCapped: record?.poolCapped === true,
  }
}

/** Only the phone knows what the user calls the projects, so it adds the tasks found by that. */
function mergePages(
  pages: readonly ConversationSearchResponse[],
  origins: readonly ConversationSearchOrigin[],
  request: ConversationSearchRequest,
  { getCachedSessions, projectAliases }: ConversationSearchContext,
): ConversationSearchResponse {
  const found = new Set(pages.flatMap(({ results }) => results.map(conversationSearchResultKey)))
  const query = request.query.toLowerCase()
  // Without aliases the cached sessions are not even read. A session already among the hits is
  // left out, so that it does not appear a second time.
  const byAlias = (projectAliases?.size ? getCachedSessions() : []).filter(
    (session) =>
      session.workspaceKind === 'project' &&
      !found.has(conversationSearchSessionCacheKey(session)) &&
      resolveProjectAliasForSessions([session], projectAliases)?.toLowerCase().includes(query),
  )
  // Every origin gets the same sessions, and searchCachedDeviceSessions picks out those of its own
  // computer. Being cached hits, they rank near 1,000,000, ahead of what the computers found.
  const aliasPages =
    byAlias.length > 0
      ? origins.map((origin) => {
          const filters = { ...request.filters, ...(origin.workingDirs?.length && { workingDirs: origin.workingDirs }) }
          return searchCachedDeviceSessions(origin, { ...request, filters }, byAlias, projectAliases)
        })
      : []
  // The default is needed again here: a request with limit set to undefined overwrites the one
  // given in effective.
  const limit = request.limit ?? CONVERSATION_SEARCH_LIMIT
  return filterResultsByRequestFilters(
    mergeConversationSearchFanout([...pages, ...aliasPages], limit, request.sortBy),
    request,
  )
}
