import { useLayoutEffect, useRef } from 'react'
import { listItemSessionCount, type RemoteSessionListItem } from '../tasks/session-list-item'
import type { MobileHomePresentation } from './home-presentation-types'

/** "empty" fills the home of somebody without tasks, "footer" stands under the first few. */
export type RemoteTaskSuggestionsMode = 'empty' | 'footer' | null
const MOST_SESSIONS = 3

const countOf = (items: readonly RemoteSessionListItem[]) =>
  items.reduce((sum, item) => sum + listItemSessionCount(item), 0)

/** The tasks shown; of a list, where one is given. */
export const countHomeSuggestionSessions = (
  { pinned, chats, projects }: Pick<MobileHomePresentation, 'pinned' | 'chats' | 'projects'>,
  items?: readonly RemoteSessionListItem[],
): number =>
  items
    ? countOf(items)
    : countOf([...pinned, ...chats]) + projects.reduce((sum, { sessionCount }) => sum + sessionCount, 0)

export function remoteTaskSuggestionsMode(home: {
  sessionCount: number
  totalSessionCount: number
  ready: boolean
  hasSearchOrFilter: boolean
}): RemoteTaskSuggestionsMode {
  const { sessionCount, totalSessionCount, ready, hasSearchOrFilter } = home
  if (!ready || sessionCount > MOST_SESSIONS) return null
  if (sessionCount > 0) return 'footer'
  return totalSessionCount === 0 && !hasSearchOrFilter ? 'empty' : null
}

interface Shown {
  scope: string
  mode: RemoteTaskSuggestionsMode
}

/** A sync neither brings suggestions up nor changes them: the tasks that it finds would push them away at once. */
export function useRemoteTaskSuggestionsPresentation({
  scope,
  candidateMode,
  syncing,
}: {
  scope: string
  candidateMode: RemoteTaskSuggestionsMode
  syncing: boolean
}): { mode: RemoteTaskSuggestionsMode; pending: boolean } {
  const shown = useRef<Shown | null>(null)
  const isShown = shown.current?.scope === scope && shown.current.mode === candidateMode
  const mode = syncing && !isShown ? null : candidateMode
  useLayoutEffect(() => {
    shown.current = mode && { scope, mode }
  }, [scope, mode])
  return { mode, pending: syncing && candidateMode === 'empty' && mode === null }
}
