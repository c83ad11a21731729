/*
 * Draws the raised, bordered card around whatever step it is given. It holds no state, and its gap
 * sets the space between the direct children, so they need no outer margins of their own.
 */
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { radius, spacing } from '@/theme/tokens'

/** Each step of joining stands on the same card. */
export function JoinCard({ children }: { children: ReactNode }) {
  const styles = useThemedStyles(createStyles)
  return <View style={styles.card}>{children}</View>
}

const createStyles = (colors: Palette) =>
  ({
    card: {
      gap: spacing.xl,
      padding: spacing.xl,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
  }) as const
