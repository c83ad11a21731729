import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react'
import { useWindowDimensions, View } from 'react-native'
import type { SharedValue } from 'react-native-reanimated'
import { Swipeable, type SwipeableMethods, SwipeDirection } from '@/platform/touch/swipeable'
import type { SwipeRowRegistry } from '@/sessions/store/lists/session-row-actions'
import { usePaneEdgeInset } from '@/ui/panes/panes-context'
import { useTaskListPlace } from '@/ui/panes/task-list-place'
import { fullSwipeDistance, type SwipeAction, SwipeActions, type SwipeSide, swipeActionsWidth } from './swipe-actions'

const SLOP = 10
/** Further than any finger goes. */
const NEVER = 100_000

interface SwipeableRowProps {
  /** Its name in the registry, which keeps one row open at most. */
  rowKey: string
  registry: SwipeRowRegistry
  /** How many actions each side has, and what they are once somebody looks. */
  counts: Record<SwipeSide, number>
  actionsOf(side: SwipeSide, close: () => void): SwipeAction[]
  /** Runs for a drag over more than half of the window. */
  onFullSwipe?: (side: SwipeSide, close: () => void) => void
  /** Given, only a drag to this side does that. */
  fullSwipeSide?: SwipeSide
  /** How much of the left edge leaves drags to others. */
  leftInset?: number
  testID?: string
  children: ReactNode
}

/** A row that can be dragged aside. Its actions exist only while it is. */
export function SwipeableRow(props: SwipeableRowProps) {
  const { rowKey, registry, actionsOf, onFullSwipe, leftInset = 0 } = props
  const { width } = useWindowDimensions()
  const edgeInset = usePaneEdgeInset()
  const leavesLeftDrags = useTaskListPlace().floating === true || props.counts.trailing === 0
  const counts = leavesLeftDrags ? { ...props.counts, trailing: 0 } : props.counts
  const control = useRef<SwipeableMethods>(null)
  const translation = useRef<SharedValue<number> | null>(null)
  const armed = useRef(false)
  const [openFor, setOpenFor] = useState<string | null>(null)
  const isOpen = openFor === rowKey
  const close = useCallback(() => control.current?.close(), [])
  const noteArmed = useCallback((isArmed: boolean) => {
    armed.current = isArmed
  }, [])

  // The list gives this row to another task.
  useEffect(() => {
    control.current?.reset()
    return () => registry.onRowClose(rowKey)
  }, [rowKey, registry])

  const canRunAlone = (side: SwipeSide) => onFullSwipe !== undefined && (props.fullSwipeSide ?? side) === side
  const renderSide = (side: SwipeSide) => (_progress: unknown, moved: SharedValue<number>) => {
    translation.current = moved
    return (
      <View style={{ width: swipeActionsWidth(counts[side]) }}>
        {isOpen ? (
          <SwipeActions
            side={side}
            actions={actionsOf(side, close)}
            translation={moved}
            canRunAlone={canRunAlone(side)}
            onArmed={noteArmed}
          />
        ) : null}
      </View>
    )
  }
  return (
    <Swipeable
      ref={control}
      hitSlop={{ left: -leftInset, right: -edgeInset }}
      dragOffsetFromRight={leavesLeftDrags && !isOpen ? -NEVER : -SLOP}
      overshootLeft={canRunAlone('leading')}
      overshootRight={canRunAlone('trailing')}
      renderLeftActions={counts.leading > 0 ? renderSide('leading') : undefined}
      renderRightActions={counts.trailing > 0 ? renderSide('trailing') : undefined}
      onSwipeableOpenStartDrag={() => {
        setOpenFor(rowKey)
        registry.onRowOpen(rowKey, close)
      }}
      onSwipeableWillOpen={(direction) => {
        const isFull = armed.current || Math.abs(translation.current?.value ?? 0) >= fullSwipeDistance(width)
        const side = direction === SwipeDirection.RIGHT ? 'leading' : 'trailing'
        if (isFull && canRunAlone(side)) onFullSwipe?.(side, close)
      }}
      onSwipeableClose={() => {
        setOpenFor(null)
        registry.onRowClose(rowKey)
      }}
      testID={props.testID}
    >
      {props.children}
    </Swipeable>
  )
}
