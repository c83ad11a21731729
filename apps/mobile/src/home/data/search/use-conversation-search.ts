/*
 * Runs the conversation search for a screen and returns its filters, their setters, the status and
 * the rows to show. Filter state leads to a request and a list of origins, and a change in either
 * starts a delayed search whose partial and final answers become rows. Values are kept stable by
 * their content, because the effect that searches compares by identity. A counter makes answers of
 * earlier runs harmless, and a separate marker tells a new wish of the user from a mere change of
 * computers.
 */
import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { unresponsiveDevicesStore } from '@/device-link/provider/unresponsive-devices'
import { useTranslation } from '@/i18n/use-translation'
import type { ProjectAliasMap } from '@/labels/projects/project-alias-lookup'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { type HomeViewSession, useRetainedHomeState } from '../home-view-session'
import type { HomeLastActivityFilter, HomeVendorFilter } from '../preferences/home-filters'
import { searchConversationsAcrossDevices } from './conversation-search'
import { type ConversationSearchListItem, cachedSessionForSearchResult, toSearchListItem } from './search-list-item'
import {
  type ConversationSearchProject,
  type ConversationSearchProjectSelection,
  conversationSearchActiveFilterCount,
  conversationSearchWorkingDirs,
  reconcileConversationSearchProjectSelection,
  scopedConversationSearchOrigins,
} from './search-projects'
import {
  type ConversationSearchOrigin,
  type ConversationSearchRequest,
  type ConversationSearchResponse,
  type ConversationSearchSort,
  type ConversationSearchStatus,
  conversationSearchSessionCacheKey,
} from './search-types'

/**
 * The wait starts anew with each change. Letters typed at 0, 100 and 200 ms lead to one search at
 * about 450 ms.
 */
export const CONVERSATION_SEARCH_DEBOUNCE_MS = 250

interface SearchPlace {
  origins: readonly ConversationSearchOrigin[]
  enabled: boolean
  retainedState?: HomeViewSession | null
  /** The folders of the one project that is searched. */
  lockedWorkingDirs?: readonly string[] | null
  /** None where a search cannot be narrowed to projects. */
  projects?: readonly ConversationSearchProject[] | null
  projectAliases?: ProjectAliasMap | null
}

/** A search over all computers that follows what the user types and chooses. */
export function useConversationSearch(place: SearchPlace) {
  const filters = useSearchFilters(place)
  const { query, sortBy, statusFilter, agentFilter, lastActivityFilter, projectSelection, lockedWorkingDirs } = filters
  // The origins are scoped and sorted before they are made stable, so a caller may pass a fresh or
  // reordered list on each render without starting a new search.
  const origins = useStable(searchedOrigins(place, projectSelection, lockedWorkingDirs))
  const { t } = useTranslation()
  // The label for unnamed tasks is part of the request, so a change of language searches again and
  // the rows get the new text.
  const request = useStable<ConversationSearchRequest>({
    query,
    sortBy,
    unnamedLabel: t('session.menu.unnamedTitle'),
    filters: {
      agentKind: agentFilter,
      lastActivity: lastActivityFilter,
      status: statusFilter,
      workingDirs: lockedWorkingDirs,
    },
  })
  // Changes with the request or the project choice but not with the origins. That is how the
  // search tells that the user wants something else from a computer that came or went.
  const wanted = useStable([request, projectSelection])
  return { ...filters, ...useSearchResults(origins, request, wanted, place) }
}

/**
 * Holds the query and the filters in retained home state under the "search." keys, each with its
 * own default. Those keys must stay distinct, or two settings would share a value.
 */
function useSearchFilters({ retainedState, lockedWorkingDirs, projects }: SearchPlace) {
  const [query, setQuery] = useRetainedHomeState(retainedState, 'search.query', '')
  const [sortBy, setSortBy] = useRetainedHomeState<ConversationSearchSort>(retainedState, 'search.sortBy', 'relevance')
  const [statusFilter, setStatusFilter] = useRetainedHomeState<ConversationSearchStatus>(
    retainedState,
    'search.statusFilter',
    'all',
  )
  const [agentFilter, setAgentFilter] = useRetainedHomeState<HomeVendorFilter>(
    retainedState,
    'search.agentFilter',
    'all',
  )
  const [lastActivityFilter, setLastActivityFilter] = useRetainedHomeState<HomeLastActivityFilter>(
    retainedState,
    'search.lastActivityFilter',
    'all',
  )
  const [projectSelection, setProjectSelection] = useRetainedHomeState<ConversationSearchProjectSelection>(
    retainedState,
    'search.projectSelection',
    'all',
  )
  // Null means that projects are not offered here, and the selection is then left alone. An empty
  // list is an offer too, and turns any chosen projects into 'all'.
  const offered = useStable(projects?.map(({ key }) => key) ?? null)
  useEffect(() => {
    // The updater form reads the present selection, so the effect need not depend on it and runs
    // only when the offer changes.
    if (offered) setProjectSelection((chosen) => reconcileConversationSearchProjectSelection(chosen, offered))
  }, [offered, setProjectSelection])
  const locked = useStable(conversationSearchWorkingDirs({ lockedWorkingDirs }))
  // Query and sort order stay as they are; the sort order does not count as an active filter
  // either.
  const resetFilters = useCallback(() => {
    setStatusFilter('all')
    setAgentFilter('all')
    setLastActivityFilter('all')
    setProjectSelection('all')
  }, [setStatusFilter, setAgentFilter, setLastActivityFilter, setProjectSelection])
  const activeFilterCount = conversationSearchActiveFilterCount({
    status: statusFilter,
    agentKind: agentFilter,
    lastActivity: lastActivityFilter,
    lockedWorkingDirs: locked,
    projectSelection,
  })
  return {
    ...{ query, setQuery, sortBy, setSortBy, statusFilter, setStatusFilter, agentFilter, setAgentFilter },
    ...{ lastActivityFilter, setLastActivityFilter, projectSelection, setProjectSelection },
    ...{ lockedWorkingDirs: locked, activeFilterCount, resetFilters },
  }
}

function searchedOrigins(
  { origins, projects }: SearchPlace,
  selection: ConversationSearchProjectSelection,
  locked: readonly string[] | null,
): ConversationSearchOrigin[] {
  // Locked folders win over the project selection: the origins keep the folders they came with,
  // and the same lock goes into the request as workingDirs.
  const scoped = locked ? origins : scopedConversationSearchOrigins(origins, selection, projects ?? [])
  // Sorting folders and origins gives equal sets the same JSON text, which useStable depends on.
  // Both are copied first, since sort changes a list in place. An empty folder list becomes null,
  // which means no narrowing.
  return scoped
    .map((origin) => ({ ...origin, workingDirs: origin.workingDirs?.length ? [...origin.workingDirs].sort() : null }))
    .sort((a, b) => a.deviceId.localeCompare(b.deviceId))
}

/** The first value of those that say the same: an equal list must not start the search again. */
function useStable<Value>(value: Value): Value {
  // Fits plain data only: functions and undefined fields vanish from the text, and a Map or Set is
  // written as {}, so changes in them would go unnoticed.
  const text = JSON.stringify(value)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the text stands for the value
  return useMemo(() => value, [text])
}

type Status = 'idle' | 'searching' | 'ready'
/**
 * One shared empty list, so that renders without hits do not get a new array each time.
 */
const NO_RESULTS: readonly ConversationSearchListItem[] = []
const IDLE: { status: Status; results: readonly ConversationSearchListItem[] } = { status: 'idle', results: NO_RESULTS }

function useSearchResults(
  origins: readonly ConversationSearchOrigin[],
  request: ConversationSearchRequest,
  /** Another one when the user searches for something else. */
  wanted: unknown,
  { enabled, projectAliases }: SearchPlace,
) {
  const { invoke } = useDeviceLinkOperations()
  const [shown, setShown] = useState(IDLE)
  // The number of the newest run. It goes up at the start of each run and again at cleanup: the
  // first run has 1, its cleanup makes it 2, the next run has 3, so the first is no longer
  // current.
  const latest = useRef(0)
  const last = useRef<unknown>(null)
  useEffect(() => {
    latest.current += 1
    const mine = latest.current
    const isCurrent = () => latest.current === mine
    // It begins anew when a computer comes or goes. Its hits stay meanwhile: somebody may be about to open one.
    const isAgain = last.current === wanted
    // Noted after the comparison above and before the early return, so an idle run counts as the
    // last wish too.
    last.current = wanted
    // A blank query or a disabled search goes back to idle at once, with no timer. The cleanup of
    // the run before has already cancelled its timer and outdated its answers.
    if (!enabled || !request.query.trim()) {
      setShown(IDLE)
      return
    }
    const show = (status: Status, response: ConversationSearchResponse | null) => {
      if (!isCurrent()) return
      const results = response ? toRows(response, request.unnamedLabel) : NO_RESULTS
      // Held rows survive only an empty interim state of a repeated search. Interim answers with
      // hits replace them, and so does the final answer, even an empty one.
      const isYetToCome = isAgain && status === 'searching' && results.length === 0
      setShown((held) => ({ status, results: isYetToCome ? held.results : results }))
    }
    // Shown before the delay, so the status changes at once. After a new wish this also removes
    // the old rows, which no longer match it.
    show('searching', null)
    // Origins, request and aliases are those of this run. A rejected search also ends as 'ready',
    // with no rows, so the status does not stay at 'searching'.
    const timer = setTimeout(() => {
      searchConversationsAcrossDevices(origins, request, {
        invoke,
        isCurrent,
        onProgress: (response) => show('searching', response),
        getCachedSessions: remoteSessionStore.getSessions,
        projectAliases,
        isDeviceUnresponsive: unresponsiveDevicesStore.has,
      }).then(
        (response) => show('ready', response),
        () => show('ready', null),
      )
    }, CONVERSATION_SEARCH_DEBOUNCE_MS)
    // Runs before the next search and on unmount. Clearing the timer stops a search that has not
    // begun; raising the counter mutes one already under way.
    return () => {
      latest.current += 1
      clearTimeout(timer)
    }
  }, [origins, request, wanted, enabled, projectAliases, invoke])
  return shown
}

function toRows({ results }: ConversationSearchResponse, unnamedLabel: string | undefined) {
  // One time for all rows of an answer, so their ages are measured from the same moment.
  const now = Date.now()
  // The sessions are read afresh for each answer and keyed once, so finding the phone's own record
  // of a hit is a lookup and not a walk through the store.
  const known = new Map(
    remoteSessionStore.getSessions().map((session) => [conversationSearchSessionCacheKey(session), session]),
  )
  return results.map((result) =>
    toSearchListItem(result, now, unnamedLabel, cachedSessionForSearchResult(result, known)),
  )
}
