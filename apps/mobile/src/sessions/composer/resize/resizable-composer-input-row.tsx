import type { ReactNode } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { GestureDetector } from 'react-native-gesture-handler'
import { type ComposerPullThroughBridge, PullThroughFollower } from '../pull-through/pull-through-bridge'
import { ComposerResizeGrabber } from './composer-resize-grabber'
import type { ComposerResize } from './use-composer-resize'

interface ResizableComposerInputRowProps {
  resize: ComposerResize
  /** The composer stands open as a card. */
  cardActive: boolean
  /** Lets a drag that began in the messages go on here. */
  pullThrough?: ComposerPullThroughBridge
  grabberTestID?: string
  style?: StyleProp<ViewStyle>
  children: ReactNode
}

/** What the composer holds, which can be pulled to another height: by its handle, by itself, or out of the messages. */
export function ResizableComposerInputRow(props: ResizableComposerInputRowProps) {
  const { resize, cardActive, pullThrough, grabberTestID, style, children } = props
  return (
    <GestureDetector gesture={resize.bodyGesture}>
      <View style={[style, cardActive && BELOW_GRABBER]}>
        {pullThrough ? <PullThroughFollower bridge={pullThrough} drag={resize.drag} armed={cardActive} /> : null}
        {children}
        <ComposerResizeGrabber
          visible={cardActive}
          gesture={resize.gesture}
          onAdjust={resize.adjustByLine}
          measureRef={pullThrough?.grabberRef}
          testID={grabberTestID}
        />
      </View>
    </GestureDetector>
  )
}

const BELOW_GRABBER = { paddingTop: 20 }
