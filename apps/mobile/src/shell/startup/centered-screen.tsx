/*
 * Draws one of two full-screen waits, chosen by `variant`: the login stage as splash, or a spinner
 * with a title and an optional line below it, coloured from the current theme.
 */
import { View } from 'react-native'
import { MobileLoginHandoffStage } from '@/auth/login/login-handoff-stage'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, spacing, textStyles } from '@/theme/tokens'
import { Spinner } from '@/ui/notices/spinner'
import { Text } from '@/ui/text/text'

interface CenteredProps {
  title: string
  subtitle?: string
  variant?: 'default' | 'splash'
}

/** A wait that fills the screen: a word with a spinner, or the brand while the app starts. */
export function CenteredScreen({ title, subtitle, variant = 'default' }: CenteredProps) {
  const styles = useThemedStyles(createStyles)
  // The splash shows no title of its own: it goes to the stage as the accessibility label, and a
  // subtitle is ignored. Tests look for this `testID` to tell whether the splash still stands.
  if (variant === 'splash') return <MobileLoginHandoffStage accessibilityLabel={title} testID="startup.splash" />
  return (
    <View style={styles.screen}>
      <Spinner />
      <Text style={styles.title}>{title}</Text>
      {subtitle ? <Text style={styles.subtitle}>{subtitle}</Text> : null}
    </View>
  )
}

/**
 * `as const` keeps values such as 'center' as literal types instead of plain strings.
 */
const createStyles = (colors: Palette) =>
  ({
    screen: {
      flex: 1,
      alignItems: 'center',
      justifyContent: 'center',
      gap: spacing.md,
      padding: spacing.xl,
      backgroundColor: colors.surface,
    },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    subtitle: { ...textStyles.body, textAlign: 'center', color: colors.textSecondary },
  }) as const
