/*
 * Shows suggestions for a first task in one of two places of the home, or whatever the caller put
 * there instead. The number of sessions, the state of the computer and the filters give a
 * candidate mode, which the presentation hook settles together with the sync state. Picking a
 * suggestion opens the screen for a new session.
 */
import type { ReactNode } from 'react'
import { useStore } from '@/lib/use-store'
import { newSessionRoute } from '@/sessions/new-session/new-session-entry'
import type { RemoteTaskSuggestionId } from '@/sessions/new-session/task-suggestions'
import { useTaskListNavigation } from '@/ui/navigation/task-list-navigation'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import {
  countHomeSuggestionSessions,
  remoteTaskSuggestionsMode,
  useRemoteTaskSuggestionsPresentation,
} from '../../data/list/task-suggestions'
import { homeSyncState } from '../../data/sync/home-sync-state'
import { RemoteTaskSuggestions } from './remote-task-suggestions'

interface PlaceProps {
  home: MobileHomePresentation
  /** Where the list ends, or where it would be. */
  place: 'empty' | 'footer'
  hasSearchOrFilter: boolean
  /** What stands here when nothing is suggested. */
  children?: ReactNode
}

/** Suggests first tasks to somebody who has none, or few, and a computer that could do them. */
export function HomeTaskSuggestions({ home, place, hasSearchOrFilter, children = null }: PlaceProps) {
  const syncing = useStore(homeSyncState, (state) => state.syncing)
  const sessionCount = countHomeSuggestionSessions(home)
  // A computer counts as ready when it is known to be available and no search or filter narrows
  // the list.
  const { mode } = useRemoteTaskSuggestionsPresentation({
    scope: home.selectedDeviceId ?? '',
    candidateMode: remoteTaskSuggestionsMode({
      sessionCount,
      totalSessionCount: sessionCount,
      ready: home.primaryDevice?.available === true && !hasSearchOrFilter,
      hasSearchOrFilter,
    }),
    syncing,
  })
  const navigate = useTaskListNavigation(useTaskListPlace())
  // The mode names a place, so an instance for `footer` draws its children while the mode is
  // `empty`, and the other way round.
  if (mode !== place) return children
  // The selected computer goes before the primary one. With neither, the route gets no computer.
  const deviceId = home.selectedDeviceId ?? home.primaryDevice?.deviceId ?? undefined
  const open = (suggestion?: RemoteTaskSuggestionId) => navigate(newSessionRoute({ deviceId, suggestion }))
  // The wrapper drops whatever the button passes, which `open` would otherwise take for a
  // suggestion.
  return <RemoteTaskSuggestions mode={mode} onNewSession={() => open()} onSelect={open} />
}
