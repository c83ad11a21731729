import type { ReactNode } from 'react'
import { useStore } from '@/lib/use-store'
import { openNewSession } from '@/sessions/new-session/new-session-entry'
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
  const open = openNewSession
  if (!open || mode !== place) return children
  return (
    <RemoteTaskSuggestions mode={mode} onNewSession={() => open({})} onSelect={(suggestion) => open({ suggestion })} />
  )
}
