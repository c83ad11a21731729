import type { MobileHomePresentation } from '../../data/list/home-presentation-types'
import type { HomeSyncState } from '../../data/sync/home-sync-state'

/** What stands in the place of the tasks. */
export type HomePlaceholder = 'searching' | 'noHits' | 'loading' | 'unavailable' | 'filtered' | 'guide' | 'noTasks'

interface PlaceholderInput {
  /** The status of the search that has taken the list's place. */
  searchStatus: string | null
  sync: Pick<HomeSyncState, 'devices' | 'syncing' | 'failure'>
  home: Pick<MobileHomePresentation, 'emptyKind' | 'deviceFilters'>
  isFiltering: boolean
}

/** Why nothing is listed. */
export function homePlaceholder({ searchStatus, sync, home, isFiltering }: PlaceholderInput): HomePlaceholder {
  if (searchStatus !== null) return searchStatus === 'searching' ? 'searching' : 'noHits'
  if (sync.syncing) return 'loading'
  if (sync.failure) return 'unavailable'
  if (sync.devices === null) return 'loading'
  if (isFiltering) return 'filtered'
  // Where there are tasks elsewhere, the user must be able to turn to them: the guide leaves no way to.
  const hasTasks = home.deviceFilters.some(({ sessionCount }) => sessionCount > 0)
  return home.emptyKind === 'noDevice' && !hasTasks ? 'guide' : 'noTasks'
}
