/*
 * Builds the entries that the home list shows, from the sections and their folds or, during a
 * search, from its hits. Each newly built array goes through keepUnchangedEntries together with
 * the one before it, which a ref holds between computations. From the result come the project
 * keys, which the screen uses for ordering, and the task ids, which it uses for selecting.
 */
import { useMemo, useRef } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { remoteSessionStore } from '@/sessions/store/remote-session-store'
import { useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'
import type { HomeList } from '../../data/list/home-list'
import { shouldReplaceListWithSearchResults } from '../../data/search/search-list-item'
import { sessionIdsForListItem } from '../../data/tasks/session-selection'
import type { HomeSearch } from '../header/use-home-search'
import type { HomeFolds } from '../view/home-view'
import {
  buildHomeListEntries,
  buildHomeSearchEntries,
  type HomeListEntry,
  keepUnchangedEntries,
} from './home-list-entries'

interface EntriesInput {
  list: HomeList
  folds: HomeFolds
  search: Pick<HomeSearch, 'query' | 'status' | 'results'>
  now: number
}

/** The lines of the home as they are now; while something is searched, the hits. */
export function useHomeEntries({ list: { sections, sharedRows }, folds, search, now }: EntriesInput) {
  const { query, status, results } = search
  const { language } = useTranslation()
  const version = useRemoteHomeStatusVersion()
  const last = useRef<readonly HomeListEntry[]>([])
  // biome-ignore lint/correctness/useExhaustiveDependencies: what runs, and in which language the lines speak
  const entries = useMemo(() => {
    // Asked directly of the store, so React doesn't see when its answers change. The version among
    // the dependencies is what has the entries built again.
    const isRunning = remoteSessionStore.isSessionRunning
    const next = shouldReplaceListWithSearchResults(query, status)
      ? buildHomeSearchEntries(results, isRunning)
      : buildHomeListEntries({ sections, sharedRows, folds, isRunning, now })
    last.current = keepUnchangedEntries(next, last.current)
    return last.current
  }, [sections, sharedRows, folds, query, status, results, now, version, language])
  // Depends on the entries alone, so the two derived arrays stay the same objects as long as the
  // entries do. A task entry adds whatever ids sessionIdsForListItem gives, so taskIds need not
  // match the rows one for one.
  return useMemo(
    () => ({
      entries,
      projectKeys: entries.flatMap((entry) =>
        entry.kind === 'folder' && entry.row.kind === 'project' ? [entry.row.project.key] : [],
      ),
      taskIds: entries.flatMap((entry) => (entry.kind === 'task' ? sessionIdsForListItem(entry.item) : [])),
    }),
    [entries],
  )
}
