import { useSyncExternalStore } from 'react'
import { shareSelectionStore } from './share-selection'

const useSelection = <Value>(read: () => Value): Value =>
  useSyncExternalStore(shareSelectionStore.subscribe, read, read)

export const useShareSelectionActive = (scope: string): boolean =>
  useSelection(() => shareSelectionStore.isActive(scope))
export const useIsMessageSelected = (id: string): boolean => useSelection(() => shareSelectionStore.isSelected(id))
export const useShareSelectionCount = (): number => useSelection(shareSelectionStore.count)
export const useShareSelectionRevision = (): number => useSelection(() => shareSelectionStore.revision)
