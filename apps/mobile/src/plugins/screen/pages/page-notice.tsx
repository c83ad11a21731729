/*
 * Shows a short text over the bottom of the page and calls onGone after five seconds. It does not
 * hide itself: the parent has to take it away.
 */
import { useEffect, useRef } from 'react'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing, textStyles } from '@/theme/tokens'
import { Text } from '@/ui/text/text'

const SHOWN_MS = 5_000

/** A word that passes. */
export function PageNotice({ text, onGone }: { text: string; onGone: () => void }) {
  const styles = useThemedStyles(createStyles)
  const latest = useRef(onGone)
  // Renewed on each render, so the timer calls the newest handler and a changed onGone does not
  // restart the wait.
  latest.current = onGone
  // biome-ignore lint/correctness/useExhaustiveDependencies: each word has its own time
  useEffect(() => {
    const timer = setTimeout(() => latest.current(), SHOWN_MS)
    // Another text starts the five seconds anew; unmounting cancels the call.
    return () => clearTimeout(timer)
  }, [text])
  return (
    <Text accessibilityLiveRegion="polite" numberOfLines={3} style={styles.notice} testID="plugins.pageNotice">
      {text}
    </Text>
  )
}

/**
 * Text and background swap the palette's usual roles, which sets the notice off from the page.
 */
const createStyles = (colors: Palette) =>
  ({
    notice: {
      ...textStyles.bodySmall,
      position: 'absolute',
      left: spacing.lg,
      right: spacing.lg,
      bottom: spacing.xl,
      overflow: 'hidden',
      paddingVertical: spacing.md,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      textAlign: 'center',
      color: colors.surface,
      backgroundColor: colors.textPrimary,
    },
  }) as const
