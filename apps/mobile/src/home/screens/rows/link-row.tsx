/*
 * Draws a pressable row with an icon, a title, the caller's content below it and a chevron to the
 * right. Press handling and test id pass straight through to Touchable.
 */
import type { LucideIcon } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { type StyleProp, View, type ViewStyle } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, spacing, textStyles } from '@/theme/tokens'
import { Chevron } from '@/ui/buttons/chevron'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'

interface LinkRowProps {
  icon: LucideIcon
  title: string
  titleLines?: number
  /** What stands below the title. */
  children: ReactNode
  /**
   * Replaces the title as the spoken label, because the passed props are spread after that
   * default. Handing over undefined explicitly replaces it too.
   */
  accessibilityLabel?: string
  onPress(): void
  /**
   * Applied after the row's own style, so it can override its height or gap.
   */
  style?: StyleProp<ViewStyle>
  testID?: string
}

/** Something with a sign and a name of its own that leads further. */
export function LinkRow({ icon: Icon, title, titleLines, children, style, ...touch }: LinkRowProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  return (
    <Touchable accessibilityLabel={title} {...touch} style={[styles.row, style]}>
      <Icon size={iconSize.lg} strokeWidth={iconStroke.regular} color={colors.textSecondary} />
      <View style={styles.texts}>
        <Text numberOfLines={titleLines} style={styles.title}>
          {title}
        </Text>
        {children}
      </View>
      <Chevron direction="right" />
    </Touchable>
  )
}

/**
 * The 72 is a minimum, so taller children stretch the row. The text column may shrink below its
 * content, which keeps the chevron in view beside a long title.
 */
const createStyles = (colors: Palette) =>
  ({
    row: { minHeight: 72, flexDirection: 'row', alignItems: 'center', gap: spacing.lg },
    texts: { flex: 1, minWidth: 0 },
    title: { ...textStyles.subtitle, fontWeight: fontWeight.medium, color: colors.textPrimary },
  }) as const
