/*
 * Shows the outcome of a step as an optional badge and heading, a message and one main button,
 * with room for a second way on below it. It keeps no state: the caller supplies finished texts
 * and the action.
 */
import type { LucideIcon } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { MainWindowActionButton } from '@/ui/buttons/action-button'
import { Text } from '@/ui/text/text'
import { RoundBadge } from './relay-identity'

interface NoticeProps {
  /** Another way on, below the first. */
  children?: ReactNode
  icon?: LucideIcon
  /**
   * Has an effect only together with icon; without a colour the badge takes the primary text
   * colour.
   */
  iconColor?: string
  heading?: string
  /**
   * Announced politely by screen readers when it changes, unlike the heading and the detail.
   */
  message: string
  /** Whom the message is about. */
  detail?: string
  /**
   * The caller says only whether the action is the primary one; the button's tone follows from
   * that.
   */
  action: { label: string; primary: boolean; onPress: () => void; testID?: string }
}

/** How it went, and the one way on. */
export function Notice({ icon, iconColor, heading, message, detail, action, children }: NoticeProps) {
  const styles = useThemedStyles(createStyles)
  // The button knows tone, not primary, so primary is taken out and the remaining fields are
  // passed on as they are.
  const { primary, ...button } = action
  return (
    <View style={styles.notice}>
      {icon ? <RoundBadge icon={icon} color={iconColor} /> : null}
      <View style={styles.words}>
        {heading ? (
          <Text accessibilityRole="header" style={styles.heading}>
            {heading}
          </Text>
        ) : null}
        <Text accessibilityLiveRegion="polite" style={styles.message} testID="relayJoin.message">
          {message}
        </Text>
        {detail ? <Text style={styles.detail}>{detail}</Text> : null}
      </View>
      <View style={styles.actions}>
        <MainWindowActionButton action={{ ...button, tone: primary ? 'primary' : 'secondary' }} />
        {children}
      </View>
    </View>
  )
}

const createStyles = (colors: Palette) =>
  ({
    notice: { gap: spacing.lg },
    actions: { gap: spacing.sm },
    words: { gap: spacing.xs },
    heading: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    detail: { ...textStyles.footnote, color: colors.textSecondary },
    message: { ...textStyles.bodySmall, color: colors.textPrimary },
  }) as const
