/*
 * Wraps a figure in a button that opens a small panel with bars for the recorded rates and lines
 * for average, peak and token count. The bars come from the history, the average from the current
 * measure, and the peak from both. The component itself holds nothing but whether the user opened
 * the panel.
 */
import { type ReactNode, useState } from 'react'
import { StyleSheet, View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Text } from '@/ui/text/text'
import type { RateHistory } from '../../presentation/figures/token-rate'
import { formatTokenCount, formatTokenRate } from './activity-texts'

interface PopoverProps {
  /** There is something to show. */
  enabled: boolean
  history: RateHistory
  measure: { outputTokens: number; generationDurationMs: number }
  /**
   * Read out by a screen reader for the whole button, so it has to say what the children show.
   */
  label: string
  children: ReactNode
}

/**
 * A sample at the peak fills this height: with a peak of 80, a rate of 20 gives a bar of 10. Bars
 * never fall below 2, so a rate of 0 still leaves a mark.
 */
const BAR_AREA_HEIGHT = 40

/** Opens the course of the agent's speed above the figure that stands for it. */
export function RunningTokenRatePopover({ enabled, history, measure, label, children }: PopoverProps) {
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  const [open, setOpen] = useState(false)
  // When enabled turns false the panel hides but open stays true, so it comes back by itself once
  // there is something to show again.
  const shown = open && enabled
  const { outputTokens, generationDurationMs } = measure
  // Tokens a second from milliseconds: 300 tokens in 6,000 ms give 50. Without a duration it is 0
  // instead of a division by zero.
  const average = generationDurationMs > 0 ? (outputTokens * 1_000) / generationDurationMs : 0
  // The average can exceed every recorded sample, so the peak is raised to it: a recorded peak of
  // 40 with an average of 50 reads 50.
  const figures = {
    average: formatTokenRate(average),
    peak: formatTokenRate(Math.max(history.peak, average)),
    tokens: formatTokenCount(outputTokens),
  }
  return (
    <View>
      <Touchable
        accessibilityLabel={label}
        accessibilityState={{ expanded: shown }}
        disabled={!enabled}
        disabledStyle={null}
        onPress={() => setOpen(!shown)}
        testID="session.tokenRate"
        style={styles.trigger}
      >
        {children}
      </Touchable>
      {shown ? (
        <View accessibilityLiveRegion="polite" style={styles.popover} testID="session.tokenRate.popover">
          <View aria-hidden style={styles.bars}>
            {history.samples.map(({ durationMs, rate }) => (
              <View
                key={durationMs}
                style={[styles.bar, { height: Math.max(2, (rate / (history.peak || 1)) * BAR_AREA_HEIGHT) }]}
              />
            ))}
          </View>
          {(['average', 'peak', 'tokens'] as const).map((figure) => (
            <View key={figure} style={styles.line}>
              <Text style={styles.name}>{t(`session.screen.tokenRateFigures.${figure}`)}</Text>
              <Text style={styles.value}>
                {figure === 'tokens' ? figures.tokens : t('session.screen.tokenRate', { rate: figures[figure] })}
              </Text>
            </View>
          ))}
        </View>
      ) : null}
    </View>
  )
}

/**
 * The panel is placed absolutely, 44 above the bottom, which is the least height of the trigger,
 * so opening it does not move the row.
 */
const createStyles = (colors: Palette) =>
  ({
    trigger: { minHeight: 44, justifyContent: 'center' },
    popover: {
      position: 'absolute',
      right: -spacing.sm,
      bottom: 44,
      width: 208,
      gap: spacing.xs,
      padding: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    bars: { height: BAR_AREA_HEIGHT, flexDirection: 'row', alignItems: 'flex-end', gap: 1, marginBottom: spacing.xs },
    bar: { flex: 1, maxWidth: 8, borderRadius: 1, backgroundColor: colors.statusAccent },
    line: { flexDirection: 'row', justifyContent: 'space-between', gap: spacing.md },
    name: { ...textStyles.footnote, color: colors.textSecondary },
    value: { ...textStyles.footnote, fontWeight: fontWeight.medium, color: colors.textPrimary },
  }) as const
