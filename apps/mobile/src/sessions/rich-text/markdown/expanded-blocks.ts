import { Listeners } from '@/lib/listeners'
import { log } from '@/lib/log'

const MAX_ENTRIES = 500

export interface ExpandedBlockStore {
  isExpanded(key: string): boolean
  setExpanded(key: string, isExpanded: boolean): void
  /** Before a block and what stands in it are drawn under another key. */
  renameBlock(from: string, to: string): void
  subscribe(listener: () => void): () => void
  reset(): void
}

/** Remembers which foldable blocks are open; with too many, the one opened first is forgotten. */
export function createExpandedBlockStore({
  maxEntries = MAX_ENTRIES,
  onSubscriberError,
}: {
  maxEntries?: number
  onSubscriberError?: (error: unknown) => void
} = {}): ExpandedBlockStore {
  const expanded = new Set<string>()
  const subscribers = new Listeners()
  return {
    isExpanded: (key) => expanded.has(key),
    setExpanded(key, isExpanded) {
      if (expanded.has(key) === isExpanded) return
      if (isExpanded) expanded.add(key)
      else expanded.delete(key)
      const [oldest] = expanded
      if (expanded.size > maxEntries && oldest !== undefined) expanded.delete(oldest)
      for (const tell of subscribers.calls()) {
        try {
          tell()
        } catch (error) {
          onSubscriberError?.(error)
        }
      }
    },
    renameBlock(from, to) {
      // Nobody shows the new keys yet, so that nobody needs to be told.
      for (const key of [...expanded]) {
        if (key === from || key.startsWith(`${from}:`)) expanded.add(to + key.slice(from.length))
      }
    },
    subscribe: (listener) => subscribers.add(listener),
    reset() {
      expanded.clear()
      subscribers.clear()
    },
  }
}

/** The one of the conversation view. */
export const expandedBlocks = createExpandedBlockStore({
  onSubscriberError: (error) => log('warn', 'lifecycle', '[expanded-block-memory] subscriber error:', { error }),
})
