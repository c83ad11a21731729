/*
 * Shows a header that can be pressed and, while open, the content below it. The open state belongs
 * to the owner: a press only asks for the opposite, and the new `isOpen` then turns the chevron,
 * mounts or removes the content and animates the section's size. One duration drives all of these
 * movements, and at 0 they become plain changes.
 */
import { ChevronDown } from 'lucide-react-native'
import { type ReactNode, useEffect } from 'react'
import { type StyleProp, type TextStyle, View } from 'react-native'
import Animated, {
  FadeIn,
  FadeOut,
  LinearTransition,
  useAnimatedStyle,
  useSharedValue,
  withTiming,
} from 'react-native-reanimated'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, listDisclosureMotion, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '../buttons/touchable'
import { Text } from '../text/text'
import { useMotionDuration } from './motion'

interface CollapsibleProps {
  isOpen: boolean
  /**
   * Gets the state that is wanted, not the present one. Nothing moves until the owner passes it
   * back as `isOpen`.
   */
  onOpenChange: (open: boolean) => void
  label?: string
  labelStyle?: StyleProp<TextStyle>
  children: ReactNode
}

/** A titled section that unfolds; its owner holds whether it is open. */
export function Collapsible({ isOpen, onOpenChange, label = '', labelStyle, children }: CollapsibleProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  // Also 0 while the system's answer about reduced motion is still unknown. The layout and fade
  // animations below are then left out altogether.
  const duration = useMotionDuration(listDisclosureMotion.duration)
  // Starts at the present state, so a section that is mounted open has its chevron already turned.
  const opened = useSharedValue(isOpen ? 1 : 0)
  // Runs again when the duration changes too; the target is then the same, so a chevron at rest
  // stays where it is.
  useEffect(() => {
    opened.value = withTiming(isOpen ? 1 : 0, { duration })
  }, [isOpen, duration, opened])
  // Closed is 0 degrees and open is 180; halfway, at 0.5, the chevron stands at 90.
  const chevron = useAnimatedStyle(() => ({ transform: [{ rotate: `${opened.value * 180}deg` }] }))
  // Closing unmounts the children, so state held inside them is lost. What must outlast a closed
  // section belongs with the owner.
  return (
    <Animated.View
      layout={duration ? LinearTransition.duration(duration) : undefined}
      style={[styles.section, isOpen && styles.open]}
    >
      <Touchable
        accessibilityLabel={label}
        accessibilityState={{ expanded: isOpen }}
        onPress={() => onOpenChange(!isOpen)}
        style={styles.header}
      >
        <Text style={[styles.label, labelStyle]}>{label}</Text>
        <Animated.View style={chevron}>
          <ChevronDown size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
        </Animated.View>
      </Touchable>
      {isOpen ? (
        <Animated.View
          entering={duration ? FadeIn.duration(duration) : undefined}
          exiting={duration ? FadeOut.duration(duration) : undefined}
        >
          <View style={styles.content}>{children}</View>
        </Animated.View>
      ) : null}
    </Animated.View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    section: { borderRadius: 16, overflow: 'hidden' },
    open: { backgroundColor: colors.surfaceListRow },
    header: { minHeight: 52, flexDirection: 'row', alignItems: 'center', gap: spacing.md, paddingHorizontal: 16 },
    label: { ...textStyles.body, flex: 1, fontWeight: fontWeight.medium, color: colors.textPrimary },
    content: { padding: 16 },
  }) as const
