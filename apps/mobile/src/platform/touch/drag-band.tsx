import { View } from 'react-native'
import { GestureDetector, usePanGesture } from 'react-native-gesture-handler'
import { scheduleOnRN } from 'react-native-worklets'
import { BAND_SLOP, type DragBandProps } from './drag-band-types'

/** A view with an upright band that can be dragged sideways; taps and scrolls there still belong to what it holds. */
export function DragBand({ enabled, band, onBegin, onMove, onEnd, ...view }: DragBandProps) {
  const { left, width, top = 0, bottom = 0 } = band
  const gesture = usePanGesture({
    enabled,
    hitSlop: { left: -left, width, top: -top, bottom: -bottom },
    activeOffsetX: [-BAND_SLOP, BAND_SLOP],
    failOffsetY: [-BAND_SLOP, BAND_SLOP],
    onActivate: () => {
      'worklet'
      scheduleOnRN(onBegin)
    },
    onUpdate: (event) => {
      'worklet'
      scheduleOnRN(onMove, event.translationX)
    },
    onDeactivate: (event) => {
      'worklet'
      scheduleOnRN(onEnd, event.canceled ? 0 : event.translationX)
    },
  })
  return (
    <GestureDetector gesture={gesture}>
      <View {...view} />
    </GestureDetector>
  )
}
