import { type ReactNode, useCallback, useContext, useLayoutEffect, useMemo, useRef } from 'react'
import { View } from 'react-native'
import type { ViewRef } from '../view-ref'
import { measureWithin } from './measure-within'
import { PanesContext } from './panes-context'

interface SlotProps {
  children: ReactNode
  /** The home screen is the one in front. */
  focused: boolean
  top?: number
  left?: number
  right?: number
}

/**
 * The place of the home list in its screen. The list itself is drawn by the layer around the stack, so that it outlives
 * the screen and can stand beside a conversation. What it shows must come from its own components: a covered screen
 * hands over nothing new.
 */
export function ResidentHomeList({ children, focused, top = 0, left = 0, right = 0 }: SlotProps) {
  const resident = useContext(PanesContext)?.resident
  const slot = useRef<ViewRef>(null)

  const measure = useCallback(() => {
    const frame = focused && resident ? measureWithin(slot.current, resident.host.current) : null
    if (frame?.height) resident?.publish({ frame, children })
  }, [resident, focused, children])

  // biome-ignore lint/correctness/useExhaustiveDependencies: the margins move the slot
  useLayoutEffect(measure, [measure, top, left, right])

  return (
    <View
      ref={slot}
      onLayout={measure}
      pointerEvents="none"
      style={{ flex: 1, marginTop: top, marginLeft: -left, marginRight: -right }}
    />
  )
}

/** Whether the home list has a layer of its own, and whether that has a list to draw. */
export function useResidentHomeList(needsPersistent = false): { enabled: boolean; mounted: boolean } {
  const panes = useContext(PanesContext)
  const enabled = panes !== null && (!needsPersistent || panes.layout.persistent)
  return { enabled, mounted: panes?.resident.mounted ?? false }
}

/** For content that is drawn outside the panes: it keeps seeing those of this place. */
export function useResidentHomeListContextBridge(content: ReactNode): ReactNode {
  const panes = useContext(PanesContext)
  return useMemo(() => <PanesContext.Provider value={panes}>{content}</PanesContext.Provider>, [panes, content])
}
