import { useCallback, useState, useSyncExternalStore } from 'react'
import { expandedBlocks } from '../../rich-text/markdown/expanded-blocks'

export const isFoldableBlockExpanded = (key: string): boolean => expandedBlocks.isExpanded(key)

/** Open or closed, and the toggle. With a key the answer outlives the row; without one it is the row's own. */
export function useFoldableExpandedState(key: string | undefined, initial = false): [boolean, () => void] {
  const [local, setLocal] = useState(initial)
  const read = () => (key ? expandedBlocks.isExpanded(key) : false)
  const stored = useSyncExternalStore(expandedBlocks.subscribe, read, read)
  const toggle = useCallback(() => {
    if (key) expandedBlocks.setExpanded(key, !expandedBlocks.isExpanded(key))
    else setLocal((expanded) => !expanded)
  }, [key])
  return [key ? stored : local, toggle]
}

/** One character for each key, to learn that one of several blocks opened or closed. */
export function useFoldableExpandedBlocksSnapshot(keys: readonly string[]): string {
  const read = () => keys.map((key) => (expandedBlocks.isExpanded(key) ? '1' : '0')).join('')
  return useSyncExternalStore(expandedBlocks.subscribe, read, read)
}
