import { useEffect } from 'react'
import type { MessageRenderItem } from '../../conversation/items/render-items'

/** Fetches what a block of work holds, for as long as someone looks at it. */
export interface HistoryWorkDetailsLoader {
  owner: object
  key: string
  expanded: boolean
  loading: boolean
  failed: boolean
  /** Holds the details open; the returned function lets them go. */
  setVisible?(visible: boolean, previewOnly: boolean): () => void
  toggle(): void
  retry(): void
}

export const loaderOf = (item: { deferred?: unknown }) => item.deferred as HistoryWorkDetailsLoader | undefined

/** The loaders of a block and of the blocks inside it, and everything else in it as one list. */
export function flattenWork(item: Extract<MessageRenderItem, { type: 'work_group' }>): {
  loaders: HistoryWorkDetailsLoader[]
  leaves: MessageRenderItem[]
} {
  const own = loaderOf(item)
  const parts = item.children.map((child) =>
    child.type === 'work_group' ? flattenWork(child) : { loaders: [], leaves: [child] },
  )
  return {
    loaders: [...(own ? [own] : []), ...parts.flatMap((part) => part.loaders)],
    leaves: parts.flatMap((part) => part.leaves),
  }
}

/** Keeps the details loaded while `open`. */
export function useVisibleDetails(loaders: readonly HistoryWorkDetailsLoader[], open = true): void {
  const identity = loaders.map(({ key }) => key).join('\n')
  const [first] = loaders
  // biome-ignore lint/correctness/useExhaustiveDependencies: a loader is a new record on every draw; who and which it is decides
  useEffect(() => {
    if (!open) return
    const releases = loaders.map((loader) => {
      if (!loader.setVisible && !loader.expanded) loader.toggle()
      return loader.setVisible?.(true, false)
    })
    return () => {
      for (const release of releases) release?.()
    }
  }, [open, first?.owner, identity])
}
