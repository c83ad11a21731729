import { type ReactNode, useContext } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import { Touchable } from '@/ui/buttons/touchable'
import { MessageContentLongPressContext } from '../../rich-text/pages/rich-content-context'

const LONG_PRESS_MS = 350

interface ContentOpenButtonProps {
  accessibilityLabel?: string
  children: ReactNode
  disabled?: boolean
  /** Only looks like the button; touches go to what lies around it. */
  presentationOnly?: boolean
  onPress?: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
}

/** Opens a part of a message. A long press still means the message. */
export function MessageContentOpenButton(props: ContentOpenButtonProps) {
  const { accessibilityLabel, children, disabled = false, onPress, style, testID } = props
  const longPress = useContext(MessageContentLongPressContext)
  if (props.presentationOnly) {
    return (
      <View pointerEvents="none" style={style} testID={testID}>
        {children}
      </View>
    )
  }
  return (
    <Touchable
      accessibilityLabel={accessibilityLabel}
      delayLongPress={LONG_PRESS_MS}
      disabled={disabled || !onPress}
      onLongPress={longPress ?? undefined}
      onPress={onPress}
      style={style}
      testID={testID}
    >
      {children}
    </Touchable>
  )
}
