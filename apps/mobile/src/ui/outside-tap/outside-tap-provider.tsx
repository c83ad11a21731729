/*
 * Shares one layer by context, through which components below hear of taps outside themselves or
 * draw above the app. The provider's root view feeds its touch handlers to one TapTracker, with
 * which `useOutsideTap` registers while it listens. `RootOverlay` renders nothing in place; its
 * effects put its content into the provider's map, which is drawn after the children.
 */
import { createContext, Fragment, type ReactNode, useContext, useEffect, useMemo, useRef, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { watchScreenTouches } from '@/platform/touch/screen-touches'
import { TapTracker } from './tap-tracker'

interface RootLayer {
  taps: TapTracker
  setOverlay(id: number, content: ReactNode | null): void
}

const RootLayerContext = createContext<RootLayer | null>(null)
let lastOverlayId = 0

/** Watches every touch without taking any, and draws what floats above the whole app. */
export function OutsideTapProvider({ children }: { children: ReactNode }) {
  const [taps] = useState(() => new TapTracker())
  const [touchHandlers] = useState(() => watchScreenTouches(taps))
  const [overlays, setOverlays] = useState<ReadonlyMap<number, ReactNode>>(new Map())
  // Must stay the same object when overlays change: a new one would run the effects of
  // `RootOverlay` again, which set overlays again, without end.
  const layer = useMemo<RootLayer>(
    () => ({
      taps,
      setOverlay: (id, content) =>
        setOverlays((current) => {
          if (content === null && !current.has(id)) return current
          // React redraws only for a new map. An id that is already in it keeps its place, so new
          // content does not change which overlay lies on top.
          const next = new Map(current)
          if (content === null) next.delete(id)
          else next.set(id, content)
          return next
        }),
    }),
    [taps],
  )
  return (
    <RootLayerContext.Provider value={layer}>
      <View style={styles.root} {...touchHandlers}>
        {children}
        <View pointerEvents="box-none" style={StyleSheet.absoluteFill}>
          {[...overlays].map(([id, content]) => (
            <Fragment key={id}>{content}</Fragment>
          ))}
        </View>
      </View>
    </RootLayerContext.Provider>
  )
}

/** While `listening`, tells the caller of every tap that its test does not claim. */
export function useOutsideTap(
  listening: boolean,
  contains: (x: number, y: number) => boolean,
  onOutsideTap: () => void,
): void {
  const layer = useContext(RootLayerContext)
  // Callers may pass new functions at each render without being registered anew.
  const latest = useRef({ contains, onOutsideTap })
  latest.current = { contains, onOutsideTap }
  useEffect(() => {
    if (!listening || !layer) return
    return layer.taps.register({
      contains: (x, y) => latest.current.contains(x, y),
      onOutsideTap: () => latest.current.onOutsideTap(),
    })
  }, [listening, layer])
}

/** Lifts its content above everything else, wherever it is declared. */
export function RootOverlay({ children }: { children: ReactNode }) {
  const layer = useContext(RootLayerContext)
  const [id] = useState(() => ++lastOverlayId)
  useEffect(() => layer?.setOverlay(id, children), [layer, id, children])
  // Apart from the effect above, so that changed children replace the entry instead of removing it
  // and adding it at the end.
  useEffect(() => () => layer?.setOverlay(id, null), [layer, id])
  return null
}

const styles = StyleSheet.create({ root: { flex: 1 } })
