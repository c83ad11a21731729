import { createContext, type ReactNode, type RefObject, useContext, useMemo, useState } from 'react'
import type { ViewRef } from '../view-ref'
import { useAdaptiveWindow } from '../window/adaptive-window'
import type { PaneFrame } from './measure-within'
import type { PaneDrag } from './pane-divider'
import { type SessionPaneLayout, sessionPaneLayout } from './pane-layout'

export interface ResidentEntry {
  frame: PaneFrame
  children: ReactNode
}

export interface Panes {
  layout: SessionPaneLayout
  /** The width that the user gave the task list; null until then. */
  sidebarWidth: { width: number | null; setWidth(width: number): void }
  /** The drag that resizes the task list, while there is a divider. */
  dividerDrag: PaneDrag | null
  resident: {
    /** The origin of all frames. */
    host: RefObject<ViewRef | null>
    mounted: boolean
    publish(entry: ResidentEntry): void
  }
}

export const PanesContext = createContext<Panes | null>(null)

export function useSessionPaneLayout(): SessionPaneLayout {
  const panes = useContext(PanesContext)
  const window = useAdaptiveWindow()
  const own = useMemo(() => (panes ? null : sessionPaneLayout(window, null)), [panes, window])
  return panes?.layout ?? (own as SessionPaneLayout)
}

export function useSessionSidebarWidthPreference(): Panes['sidebarWidth'] {
  const panes = useContext(PanesContext)
  const [width, setWidth] = useState<number | null>(null)
  const own = useMemo(() => ({ width, setWidth }), [width])
  return panes?.sidebarWidth ?? own
}

export const useDividerDrag = (): PaneDrag | null => useContext(PanesContext)?.dividerDrag ?? null

const PaneEdgeInset = createContext(0)
export const PaneEdgeInsetProvider = PaneEdgeInset.Provider

/** How much of a list's trailing edge belongs to the divider: a swipeable row leaves drags there alone. */
export const usePaneEdgeInset = (): number => useContext(PaneEdgeInset)
