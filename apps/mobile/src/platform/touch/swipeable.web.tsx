import { useImperativeHandle, useState } from 'react'
import { flushSync } from 'react-dom'
import { StyleSheet, View, type ViewStyle } from 'react-native'
import type { SharedValue } from 'react-native-reanimated'
import { SideDrag } from './side-drag'
import type { SwipeDirection as Direction, SwipeableMethods, SwipeableProps } from './swipeable'

export const SwipeDirection = { LEFT: 'left', RIGHT: 'right' } as unknown as typeof Direction

/**
 * A row that can be dragged aside to uncover what lies behind its ends. A list draws many that nobody ever drags, so
 * the library's, of forty elements, is for devices only: here all that a drag needs is made when one begins.
 */
export function Swipeable(props: SwipeableProps) {
  const { renderLeftActions, renderRightActions, testID, children } = props
  const [drag] = useState(() => new SideDrag())
  const [offset, setOffset] = useState<SharedValue<number> | null>(null)
  drag.props = props
  // At once: where the row may go depends on how wide its ends are.
  drag.onFirst = (first) => flushSync(() => setOffset(first))
  const methods = drag as unknown as SwipeableMethods
  useImperativeHandle(props.ref, () => methods, [methods])
  const { hold, onPointerDown, onPointerMove, onPointerUp, onPointerCancel } = drag
  const touches = { onPointerDown, onPointerMove, onPointerUp, onPointerCancel } as object
  return (
    <View ref={hold} testID={testID} style={styles.container} {...touches}>
      {offset ? (
        <>
          <View style={styles.left}>{renderLeftActions?.(offset, offset, methods)}</View>
          <View style={styles.right}>{renderRightActions?.(offset, offset, methods)}</View>
        </>
      ) : null}
      <View>{children}</View>
    </View>
  )
}

const styles = StyleSheet.create({
  container: { overflow: 'hidden', touchAction: 'pan-y', userSelect: 'none' } as ViewStyle,
  left: { ...StyleSheet.absoluteFill, flexDirection: 'row', pointerEvents: 'box-none' },
  right: { ...StyleSheet.absoluteFill, flexDirection: 'row-reverse', pointerEvents: 'box-none' },
})
