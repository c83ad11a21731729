/*
 * Connects an open search to its input bar and filter menu. All state lives in the `search` object
 * that the parent passes in: the menu hook turns its filters into actions, and choices go back
 * through its setters.
 */
import { HomeSearchBar } from '../../data/search/home-search-bar'
import { useConversationSearchFilterMenu } from '../../data/search/search-filter-menu'
import type { HomeSearch } from './use-home-search'

/** The field of a search that is open, with the menu of its filters. */
export function OpenSearch({ search }: { search: HomeSearch }) {
  const { query, projects, activeFilterCount } = search
  // Each filter is passed as a value with its setter. Projects are not locked, so the user may
  // change a selection that was made when the search was opened for one project.
  const { filterActions, onFilterAction } = useConversationSearchFilterMenu({
    activeCount: activeFilterCount,
    sortBy: search.sortBy,
    status: search.statusFilter,
    agentKind: search.agentFilter,
    lastActivity: search.lastActivityFilter,
    projectSelection: search.projectSelection,
    projects,
    lockedProjects: false,
    onSortChange: search.setSortBy,
    onStatusChange: search.setStatusFilter,
    onAgentKindChange: search.setAgentFilter,
    onLastActivityChange: search.setLastActivityFilter,
    onProjectsChange: search.setProjectSelection,
    onReset: search.resetFilters,
  })
  // The keyboard is asked for only when the query is empty; a search that comes back with its text
  // shows the results unobstructed.
  return (
    <HomeSearchBar
      autoFocus={query === ''}
      query={query}
      onChangeQuery={search.setQuery}
      onDismiss={search.close}
      searching={search.status === 'searching'}
      filterActive={activeFilterCount > 0}
      {...{ filterActions, onFilterAction }}
    />
  )
}
