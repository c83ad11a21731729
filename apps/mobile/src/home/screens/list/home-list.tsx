/*
 * Turns the home's ready-made entries into rows, and decides what is drawn when there are none.
 * HomeList derives from its props the height of each entry, a set of the selected ids and the
 * machine of each project, then gives EntryList the heights along with a function that draws one
 * entry. With an empty list, NothingHere turns the placeholder into a view; with a filled one,
 * suggestions follow as a footer. useMachines joins the home's projects with the state of the
 * device link, and keeps its last answer to hand it to the next computation.
 */
import { useMemo, useRef } from 'react'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useDeviceLinkState,
} from '@/device-link/provider/device-link-context'
import { useRevokedDevices, useUnresponsiveDevices } from '@/device-link/provider/device-status-hooks'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { MainWindowEmptyState, RemoteListSyncingPlaceholder } from '@/ui/notices/empty-state'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import { buildHomeProjectMachineIdentities, type HomeProjectMachines } from '../../data/list/project-machines'
import { homeSyncState } from '../../data/sync/home-sync-state'
import type { ProjectDrag } from '../drag/use-project-drag'
import { HomeEmpty, HomeUnavailable } from '../empty/home-empty'
import { HomeInitialLoadingState } from '../empty/home-initial-loading-state'
import { HomeTaskSuggestions } from '../empty/home-task-suggestions'
import { HOME_NEW_TASK_SIZE } from '../new-task-button'
import { type HomeListHandlers, HomeListRow } from '../rows/home-list-row'
import type { SessionSwipeControls } from '../swipe/swipeable-session-row'
import { EntryList } from './entry-list'
import { type HomeListEntry, homeEntryHeight } from './home-list-entries'
import type { HomePlaceholder } from './home-placeholder'

interface HomeListProps {
  entries: readonly HomeListEntry[]
  home: MobileHomePresentation
  /** What stands here while there are no entries. */
  placeholder: HomePlaceholder
  /**
   * MobileHome sets this while a filter is on or the search field holds more than blanks. Here it
   * only reaches the suggestions in the footer; the empty list judges by its placeholder instead.
   */
  isNarrowed: boolean
  currentSessionId: string
  /** Null while nothing is being selected. */
  selected: readonly string[] | null
  /**
   * Null while projects can't be moved: MobileHome passes a drag only for the custom order, and
   * not while tasks are being selected.
   */
  drag: ProjectDrag | null
  swipe: SessionSwipeControls
  handlers: HomeListHandlers
  /**
   * Goes into the height of each entry. It must come from the same view mode as the row display
   * context, or rows would be drawn in one mode and measured in the other.
   */
  isTextMode: boolean
  onRefresh(): Promise<void>
  onResetFilters(): void
}

/** The lines themselves. Their heights are known, so that the list finds every place without drawing what is before it. */
export function HomeList(props: HomeListProps) {
  const { entries, currentSessionId, selected, drag, swipe, handlers, isTextMode, onRefresh } = props
  const machines = useMachines(props.home)
  // Runs parallel to the entries: the height at index 3 belongs to the entry at index 3. A change
  // of view mode therefore measures all of them again, even when the entries stay the same.
  const heights = useMemo(() => entries.map((entry) => homeEntryHeight(entry, isTextMode)), [entries, isTextMode])
  // Null passes through and means that nothing is being selected. An empty array is truthy and
  // becomes an empty set, which means that selecting has begun but no task is chosen yet.
  const chosen = useMemo(() => selected && new Set(selected), [selected])
  const renderEntry = (entry: HomeListEntry) => {
    const sessionId = entry.kind === 'task' ? entry.item.session.id : null
    // A row's selected has three values. With only task a chosen, a gets true, task b gets false,
    // and a folder gets null because it has no session; outside of selecting, each row gets null.
    return (
      <HomeListRow
        entry={entry}
        current={sessionId !== null && sessionId === currentSessionId}
        selected={sessionId === null || chosen === null ? null : chosen.has(sessionId)}
        machine={entry.kind === 'folder' ? machines.get(entry.row.project.key) : undefined}
        drag={drag}
        swipe={swipe}
        handlers={handlers}
      />
    )
  }
  return (
    <EntryList
      {...{ entries, heights, renderEntry, swipe, onRefresh }}
      windowSize={7}
      spaceBelow={HOME_NEW_TASK_SIZE}
      ListFooterComponent={
        entries.length > 0 ? (
          <HomeTaskSuggestions home={props.home} place="footer" hasSearchOrFilter={props.isNarrowed} />
        ) : undefined
      }
      ListEmptyComponent={<NothingHere {...props} />}
    />
  )
}

/** On which computer each project lives; the same records while that says the same. */
function useMachines(home: MobileHomePresentation) {
  const { status } = useDeviceConnection()
  const { getPresenceAvailability } = useDeviceLinkOperations()
  // Only an explicit false counts as away. A filter without a device id, or a device for which the
  // answer is anything else, is left out.
  const away = useDeviceLinkState(() =>
    home.deviceFilters.flatMap(({ deviceId }) =>
      deviceId && getPresenceAvailability(deviceId) === false ? [deviceId] : [],
    ),
  )
  const unresponsive = useUnresponsiveDevices()
  const revoked = useRevokedDevices()
  const last = useRef<HomeProjectMachines>(undefined)
  // biome-ignore lint/correctness/useExhaustiveDependencies: who is away stands for what the link answers
  return useMemo(() => {
    const link = { status, getPresenceAvailability, unresponsive, revoked }
    last.current = buildHomeProjectMachineIdentities(home, link, last.current)
    return last.current
  }, [home, status, getPresenceAvailability, away, unresponsive, revoked])
}

/**
 * The branches return early, so what reaches the last return is 'filtered', 'guide' or 'noTasks';
 * HomeEmpty gets the placeholder to tell these three apart.
 */
function NothingHere({ home, placeholder, onRefresh, onResetFilters }: HomeListProps) {
  const { t } = useTranslation()
  // Read before the first return, since hooks must run in the same order at each render, though
  // only 'unavailable' shows it.
  const failure = useStore(homeSyncState, (state) => state.failure)
  if (placeholder === 'searching') return <RemoteListSyncingPlaceholder />
  if (placeholder === 'noHits') {
    const text = (part: string) => t(`devices.presentation.home.empty.search.${part}`)
    return <MainWindowEmptyState title={text('title')} copy={text('copy')} testID="home.searchEmpty" />
  }
  if (placeholder === 'loading') return <HomeInitialLoadingState />
  if (placeholder === 'unavailable') return <HomeUnavailable failure={failure} onRetry={() => void onRefresh()} />
  return (
    <HomeTaskSuggestions home={home} place="empty" hasSearchOrFilter={placeholder === 'filtered'}>
      <HomeEmpty {...{ home, placeholder, onRefresh, onResetFilters }} />
    </HomeTaskSuggestions>
  )
}
