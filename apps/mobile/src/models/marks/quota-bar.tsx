/*
 * Draws a tiny bar for what is left of a quota, with a width and a colour that both follow from
 * the remaining percentage.
 */
import { View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme } from '@/theme/theme-provider'
import { radius } from '@/theme/tokens'
import { type QuotaLevel, quotaLevelFromRemaining } from '../quotas/quota-levels'

/**
 * Only the two scarce levels have colours of their own; whatever else comes in is drawn like
 * secondary text.
 */
export const quotaLevelColor = (level: QuotaLevel, colors: Palette): string =>
  level === 'crit' ? colors.quotaBarCrit : level === 'warn' ? colors.quotaBarWarn : colors.textSecondary

/** How much is left. Whoever does not know that draws no bar. */
export function ModelQuotaBar({ remaining, label }: { remaining: number; label: string }) {
  const { colors } = useTheme()
  // Keeps the width and the spoken value within 0 to 100: 130 fills the bar and -5 empties it. The
  // colour level is judged from the unclamped number.
  const value = Math.min(100, Math.max(0, remaining))
  return (
    <View
      accessible
      accessibilityRole="progressbar"
      accessibilityLabel={label}
      accessibilityValue={{ min: 0, max: 100, now: value }}
      style={{
        width: 24,
        height: 3,
        borderRadius: radius.pill,
        backgroundColor: colors.surfaceChip,
        overflow: 'hidden',
      }}
    >
      <View
        style={{
          width: `${value}%`,
          height: '100%',
          backgroundColor: quotaLevelColor(quotaLevelFromRemaining(remaining), colors),
        }}
      />
    </View>
  )
}
