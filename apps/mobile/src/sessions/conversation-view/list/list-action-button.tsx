/*
 * Provides a touchable that fades and grows in when it mounts, and builds on it the round button
 * that leads to the end of the conversation. The outer animated view carries the caller's style
 * and the entrance, while the touchable inside fills it and takes the remaining props. The
 * entrance runs on a shared value from 0 to 1, so its steps need no React render.
 */
import { ChevronDown } from 'lucide-react-native'
import { type ReactNode, useEffect } from 'react'
import { type Insets, type StyleProp, StyleSheet, View, type ViewStyle } from 'react-native'
import Animated, { useAnimatedStyle, useSharedValue, withTiming } from 'react-native-reanimated'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, motionDuration, radius, spacing } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { easing } from '@/ui/motion/motion'
import { getCachedReduceMotionEnabled } from '@/ui/motion/reduce-motion'

interface MessageListActionButtonProps {
  accessibilityLabel: string
  children: ReactNode
  disabled?: boolean
  onPress?: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
  hitSlop?: number | Insets
}

/** A control of the list itself; it comes in with a small movement. */
export function MessageListActionButton({ style, ...button }: MessageListActionButtonProps) {
  // Starts hidden only when reduced motion is known to be off. If it is on, or not known yet, the
  // value begins at 1 and the timing below has nothing to move.
  const shown = useSharedValue(getCachedReduceMotionEnabled() === false ? 0 : 1)
  useEffect(() => {
    shown.value = withTiming(1, { duration: motionDuration.fast, easing: easing.out })
  }, [shown])
  // Halfway, at 0.5, the opacity is 0.5 and the scale 0.96. This style comes last in the array, so
  // an opacity or transform from the caller is overridden.
  const entrance = useAnimatedStyle(() => ({
    opacity: shown.value,
    transform: [{ scale: 0.92 + 0.08 * shown.value }],
  }))
  return (
    <Animated.View style={[style, entrance]}>
      <Touchable {...button} disabledStyle={{ opacity: 0.42 }} style={styles.fill} />
    </Animated.View>
  )
}

/** The edge of the button that leads to the end of a conversation. */
export const SCROLL_TO_BOTTOM_FAB_SIZE = 36

interface MessageScrollToBottomButtonProps {
  hasNewMessages: boolean
  onPress: () => void
  style?: StyleProp<ViewStyle>
  testID?: string
  dotTestID?: string
}

/**
 * New messages change the label as well as adding the dot, so a screen reader learns of them too.
 */
export function MessageScrollToBottomButton(props: MessageScrollToBottomButtonProps) {
  const { hasNewMessages, onPress, style, testID, dotTestID } = props
  const { colors } = useTheme()
  const themed = useThemedStyles(createStyles)
  const { t } = useTranslation()
  return (
    <MessageListActionButton
      accessibilityLabel={t(`message.renderer.${hasNewMessages ? 'newMessagesToBottom' : 'jumpToBottom'}`)}
      hitSlop={spacing.xs}
      onPress={onPress}
      style={[themed.fab, style]}
      testID={testID}
    >
      <ChevronDown size={iconSize.action} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      {hasNewMessages ? <View style={themed.dot} testID={dotTestID} /> : null}
    </MessageListActionButton>
  )
}

/**
 * The touchable grows to fill a parent of fixed size, such as the round button; without one, its
 * contents set the size.
 */
const styles = StyleSheet.create({ fill: { flexGrow: 1, alignItems: 'center', justifyContent: 'center' } })
/**
 * Colours depend on the palette, so these styles are built per theme. The dot is positioned
 * absolutely and so does not push the chevron off centre.
 */
const createStyles = (colors: Palette) =>
  ({
    fab: {
      zIndex: 20,
      width: SCROLL_TO_BOTTOM_FAB_SIZE,
      height: SCROLL_TO_BOTTOM_FAB_SIZE,
      borderRadius: radius.pill,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.borderTranslucent,
      backgroundColor: colors.surfaceTranslucent,
    },
    dot: {
      position: 'absolute',
      top: 3,
      right: 3,
      width: 8,
      height: 8,
      borderRadius: radius.pill,
      backgroundColor: colors.cta,
    },
  }) as const
