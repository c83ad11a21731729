/*
 * Draws the page that stands in for the app when it can't go on: a title, a subtitle if there is
 * one, and a single button. StartupGateBlockedContent draws only what it is given and leaves the
 * stage around it to the caller. BrokenScreen is such a caller, for render errors: it releases the
 * splash, reports the first screen and hands the retry function to the button.
 */
import { useEffect } from 'react'
import { Pressable, View } from 'react-native'
import { MobileLoginHandoffStage } from '@/auth/login/login-handoff-stage'
import { startupText } from '@/auth/startup-texts'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { mobileInteractionStyles } from '@/ui/buttons/interaction-styles'
import { showFirstScreen } from '@/ui/navigation/first-screen'
import { Text } from '@/ui/text/text'
import { useStartupSplash } from './startup-splash'

interface BlockedProps {
  title: string
  /**
   * Left out or empty, it draws no text element, so the column has no extra gap.
   */
  subtitle?: string
  actionLabel: string
  /**
   * Runs on each press. The page does not close itself: it stays until the caller stops rendering
   * it.
   */
  onAction: () => void
}

/** Stands in the way of the app until its one button has helped. */
export function StartupGateBlockedContent({ title, subtitle, actionLabel, onAction }: BlockedProps) {
  const styles = useThemedStyles(createStyles)
  return (
    <View style={styles.column}>
      <Text accessibilityRole="header" style={styles.title}>
        {title}
      </Text>
      {subtitle ? <Text style={styles.subtitle}>{subtitle}</Text> : null}
      <Pressable
        accessibilityRole="button"
        onPress={onAction}
        style={({ pressed }) => [styles.button, pressed && mobileInteractionStyles.pressed]}
        testID="startup.blockedAction"
      >
        <Text style={styles.buttonLabel}>{actionLabel}</Text>
      </Pressable>
    </View>
  )
}

/** What remains of the app after a screen broke. */
export const renderErrorFallback = (retry: () => void) => <BrokenScreen onRetry={retry} />

/**
 * A component of its own because it uses hooks, which renderErrorFallback, a plain function, could
 * not do itself.
 */
function BrokenScreen({ onRetry }: { onRetry: () => void }) {
  const { releaseSplash } = useStartupSplash()
  // The screen may have broken before it was ever drawn: the splash would cover this one, and no update would be asked for.
  useEffect(() => {
    // As an effect this runs after the page has been committed, so the splash gives way to
    // something already in place.
    releaseSplash()
    showFirstScreen()
  }, [releaseSplash])
  return (
    <MobileLoginHandoffStage staticBrand>
      <StartupGateBlockedContent
        title={startupText('renderErrorTitle')}
        subtitle={startupText('renderErrorSubtitle')}
        actionLabel={startupText('renderErrorAction')}
        onAction={onRetry}
      />
    </MobileLoginHandoffStage>
  )
}

/**
 * The colours come from the login part of the palette. The const assertion keeps values such as
 * 'center' as literals; widened to string, they would not fit the style types.
 */
const createStyles = ({ login }: Palette) =>
  ({
    column: { flex: 1, alignItems: 'center', justifyContent: 'center', gap: spacing.md, padding: spacing.xl },
    title: { ...textStyles.title, fontWeight: fontWeight.semibold, textAlign: 'center', color: login.titleText },
    subtitle: { ...textStyles.bodySmall, textAlign: 'center', maxWidth: 420, color: login.secondaryText },
    button: {
      minHeight: 48,
      minWidth: 160,
      marginTop: spacing.md,
      alignItems: 'center',
      justifyContent: 'center',
      paddingHorizontal: spacing.xl,
      borderRadius: radius.pill,
      backgroundColor: login.primaryButtonBg,
    },
    buttonLabel: { ...textStyles.bodySmall, fontWeight: fontWeight.semibold, color: login.primaryButtonText },
  }) as const
