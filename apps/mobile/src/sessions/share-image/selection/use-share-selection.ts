/*
 * Lets components read the selection store and render again when what they read has changed.
 */
import { useEffect, useSyncExternalStore } from 'react'
import { useBackCloses } from '@/ui/navigation/use-back-closes'
import { shareSelectionStore } from './share-selection'

/**
 * React compares what read returns by identity, so it has to give a plain value; a fresh array at
 * each call would never settle.
 */
const useSelection = <Value>(read: () => Value): Value =>
  useSyncExternalStore(shareSelectionStore.subscribe, read, read)

export const useShareSelectionActive = (scope: string): boolean =>
  useSelection(() => shareSelectionStore.isActive(scope))
export const useIsMessageSelected = (id: string): boolean => useSelection(() => shareSelectionStore.isSelected(id))
export const useShareSelectionCount = (): number => useSelection(shareSelectionStore.count)
export const useShareSelectionRevision = (): number => useSelection(() => shareSelectionStore.revision)

/** For the screen in which messages are ticked: that ends with Back, and with the screen. */
export function useShareSelectionOfScreen(scope: string): boolean {
  const isActive = useShareSelectionActive(scope)
  useBackCloses(isActive, shareSelectionStore.exit)
  useEffect(() => {
    shareSelectionStore.exitIfNotSession(scope)
    return () => {
      // Asked again on cleanup, so that a selection begun meanwhile in another conversation is
      // left alone.
      if (shareSelectionStore.isActive(scope)) shareSelectionStore.exit()
    }
  }, [scope])
  return isActive
}
