import { useCallback, useState } from 'react'
import type { LayoutChangeEvent } from 'react-native'
import { balancedTitleShift } from './title-sizing'

interface TitleSlot {
  start: number
  end: number
  /** The line on which the title should stand centred. */
  center: number
}

/** Measures a header's title and the slot it has; `shift` is null until both are known. */
export function useBalancedTitle() {
  const [slot, setSlot] = useState<TitleSlot | null>(null)
  const [contentWidth, setContentWidth] = useState<number | null>(null)
  const reportSlot = useCallback((next: TitleSlot) => {
    setSlot((held) =>
      held && held.start === next.start && held.end === next.end && held.center === next.center ? held : next,
    )
  }, [])
  const onContentLayout = useCallback((event: LayoutChangeEvent) => {
    setContentWidth(event.nativeEvent.layout.width)
  }, [])
  const known = slot !== null && contentWidth !== null && slot.end > slot.start
  const shift = known
    ? balancedTitleShift({ center: slot.center, contentWidth, slotStart: slot.start, slotEnd: slot.end })
    : null
  return { onContentLayout, reportSlot, shift }
}
