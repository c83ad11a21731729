import { useState } from 'react'
import { useWindowDimensions } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { type ContextSheetSnap, computeContextSheetSnapHeights } from './snap-heights'

/** The height at which a sheet stands in this window, for its surface. Each time that it opens it begins anew. */
export function useSheetSnap(visible: boolean, initialSnap: ContextSheetSnap = 'half') {
  const { height: screenHeight } = useWindowDimensions()
  const { top: safeAreaTopInset, bottom: bottomInset } = useSafeAreaInsets()
  const [snap, onSnapChange] = useState(initialSnap)
  const [opening, setOpening] = useState({ visible, initialSnap })
  // Before it is drawn: the surface takes its first height from here.
  if (opening.visible !== visible || opening.initialSnap !== initialSnap) {
    setOpening({ visible, initialSnap })
    if (visible) onSnapChange(initialSnap)
  }
  return {
    heights: computeContextSheetSnapHeights({ screenHeight, safeAreaTopInset }),
    snap,
    onSnapChange,
    bottomInset,
  }
}
