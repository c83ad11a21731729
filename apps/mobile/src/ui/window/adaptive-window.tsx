/*
 * Combines the window size and safe-area insets with the geometry that a native view reports, and
 * gives the result to descendants through a context. Where the platform has that view, it lies
 * over the children without taking touches and puts its reports into state. Each render compares
 * the last report with the present window size and lays it over values worked out here only if the
 * two agree.
 */
import { createContext, type ReactNode, useContext, useMemo, useState } from 'react'
import { StyleSheet, useWindowDimensions, View } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { WindowLayoutView } from '@/platform/screen/window-layout'
import type { AdaptiveWindow } from './window-geometry'

const REGULAR_SIZE = 600

const initialWindow: AdaptiveWindow = {
  width: 390,
  height: 844,
  insets: { top: 0, right: 0, bottom: 0, left: 0 },
  regularWidth: false,
  regularHeight: true,
  barEdge: 'none',
  regions: [],
  reservedRegionsSupported: false,
}

export const GeometryContext = createContext<AdaptiveWindow>(initialWindow)

/** The window that this part of the screen is laid out for. */
export function useAdaptiveWindow(): AdaptiveWindow {
  return useContext(GeometryContext)
}

export function AdaptiveWindowProvider({ children }: { children: ReactNode }) {
  const { width, height } = useWindowDimensions()
  const insets = useSafeAreaInsets()
  // A report without a width or height counts as NaN, and no comparison with NaN is true, so it is
  // ignored.
  const [reported, setReported] = useState<Partial<AdaptiveWindow> | null>(null)
  // A report from before a rotation would describe another window.
  const current =
    reported &&
    Math.abs((reported.width ?? Number.NaN) - width) < 1 &&
    Math.abs((reported.height ?? Number.NaN) - height) < 1
      ? reported
      : null
  // The report is spread last, so its fields win over those above it. Without one, a window 700
  // wide still gets `regularWidth`, but no regions.
  const window = useMemo<AdaptiveWindow>(
    () => ({
      width,
      height,
      insets,
      regularWidth: width >= REGULAR_SIZE,
      regularHeight: height >= REGULAR_SIZE,
      barEdge: 'none',
      regions: [],
      reservedRegionsSupported: false,
      ...current,
    }),
    [width, height, insets, current],
  )
  return (
    <GeometryContext.Provider value={window}>
      <View style={styles.fill}>
        {children}
        {WindowLayoutView ? (
          <WindowLayoutView
            pointerEvents="none"
            style={StyleSheet.absoluteFill}
            onGeometryChange={(event) => setReported(event.nativeEvent as Partial<AdaptiveWindow>)}
          />
        ) : null}
      </View>
    </GeometryContext.Provider>
  )
}

const styles = StyleSheet.create({ fill: { flex: 1 } })
