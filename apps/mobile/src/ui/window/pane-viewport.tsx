import { createContext, type ReactNode, useContext } from 'react'
import { useWindowDimensions } from 'react-native'

export interface PaneViewport {
  width: number
  height: number
  x?: number
  y?: number
}

const PaneViewportContext = createContext<PaneViewport | null>(null)

/** Tells content the size of the pane that it is in, which may be less than the window. */
export function PaneViewportProvider({ viewport, children }: { viewport: PaneViewport; children: ReactNode }) {
  return <PaneViewportContext.Provider value={viewport}>{children}</PaneViewportContext.Provider>
}

export function usePaneViewport(): PaneViewport {
  const window = useWindowDimensions()
  return useContext(PaneViewportContext) ?? window
}

/** True while a sheet's content stands as a card of its own instead of at the bottom edge. */
export const FloatingSheetContext = createContext(false)
