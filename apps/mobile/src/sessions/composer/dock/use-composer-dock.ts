import { useWindowDimensions } from 'react-native'
import { useSafeAreaInsets } from 'react-native-safe-area-context'
import { useStore } from '@/lib/use-store'
import { composerGeometry, composerPillHeight, composerRestingBottom } from './composer-geometry'
import { rememberedComposerGeometry } from './remembered-composer'

/** Where a composer rests that floats over its screen. Here it stands in the screen's own flow: the dock is off. */
export function useComposerDock() {
  const known = useStore(rememberedComposerGeometry)
  const { width, height } = useWindowDimensions()
  const { bottom } = useSafeAreaInsets()
  return {
    enabled: false,
    restingBottom: composerRestingBottom(known, width, height, bottom),
    keyboardGap: composerGeometry.keyboardGap,
    pillHeight: composerPillHeight(known, width, height),
  }
}
