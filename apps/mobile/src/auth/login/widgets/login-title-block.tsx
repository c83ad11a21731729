/*
 * Shows the texts of a sign-in panel, a heading with an optional subtitle and an error line, both
 * styled from the login colours of the current theme.
 */
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

export function LoginTitleBlock({
  title,
  subtitle,
  titleTestID,
}: {
  title: string
  /**
   * Left out or empty, it renders no element at all, so the gap of the block adds no space below
   * the title.
   */
  subtitle?: string
  titleTestID?: string
}) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.block}>
      <Text accessibilityRole="header" numberOfLines={2} style={styles.title} testID={titleTestID}>
        {title}
      </Text>
      {subtitle ? <Text style={styles.subtitle}>{subtitle}</Text> : null}
    </View>
  )
}

/** Under a field, or as the one thing that the panel has to say. */
export function LoginErrorText({
  children,
  alone = false,
  testID,
}: {
  children: string
  /**
   * True gives small body text, drawn up towards what stands above by a negative top margin; false
   * gives a centred footnote. Both are marked as an alert for screen readers.
   */
  alone?: boolean
  testID?: string
}) {
  const styles = useThemedStyles(createStyles)
  return (
    <Text accessibilityRole="alert" style={alone ? styles.loneError : styles.error} testID={testID}>
      {children}
    </Text>
  )
}

const createStyles = ({ login }: Palette) =>
  ({
    block: { gap: spacing.xs, marginBottom: spacing.sm },
    title: { ...textStyles.headline, fontWeight: fontWeight.semibold, color: login.titleText },
    subtitle: { ...textStyles.bodySmall, color: login.secondaryText },
    loneError: { ...textStyles.bodySmall, color: login.loginError, marginTop: -spacing.md, marginBottom: spacing.xs },
    error: { ...textStyles.footnote, color: login.loginError, textAlign: 'center' },
  }) as const
