/*
 * Shows a mode as a chip with an icon, a label and a button that takes it off. With `onPress` the
 * icon and label become a second button; without it they are plain content. Wording and icon fall
 * back to those of plan mode, and the chip keeps no state of its own.
 */
import { ListChecks, X } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { MOBILE_COMPOSER_CONTROL_SIZE } from '@/ui/keyboard/composer-metrics'
import { Text } from '@/ui/text/text'

interface PlanModeChipProps {
  /**
   * The chip does not hide itself; it stays until the caller stops rendering it.
   */
  onExit: () => void
  /** Makes the chip itself a button. */
  onPress?: () => void
  /**
   * Applies to both buttons.
   */
  disabled?: boolean
  icon?: ReactNode
  label?: string
  exitAccessibilityLabel?: string
  /**
   * Names the chip; its buttons add a suffix, so `mode` gives `mode.open` and `mode.exit`. Without
   * it they get none.
   */
  testID?: string
}

/** A mode that the next message is written in, until it is taken off. Plan mode, unless it says otherwise. */
export function PlanModeChip({ onExit, onPress, disabled, testID, ...shown }: PlanModeChipProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createStyles)
  const { t } = useTranslation()
  // Only a missing label falls back; an empty one is kept. It also names the open button for
  // screen readers.
  const label = shown.label ?? t('interaction.planMode.label')
  // Built once so that both forms look the same.
  const face = (
    <>
      {shown.icon ?? <ListChecks size={iconSize.sm} strokeWidth={iconStroke.regular} color={colors.textPrimary} />}
      <Text numberOfLines={1} style={styles.label}>
        {label}
      </Text>
    </>
  )
  // The open button's touch area is not widened on the right, where the exit button begins.
  return (
    <View style={styles.chip} testID={testID}>
      {onPress ? (
        <Touchable
          accessibilityLabel={label}
          disabled={disabled}
          hitSlop={{ top: 5, bottom: 5, left: 4 }}
          onPress={onPress}
          pressedStyle={styles.pressed}
          style={[styles.face, styles.button]}
          testID={testID && `${testID}.open`}
        >
          {face}
        </Touchable>
      ) : (
        <View style={styles.face}>{face}</View>
      )}
      <Touchable
        accessibilityLabel={shown.exitAccessibilityLabel ?? t('interaction.planMode.exit')}
        disabled={disabled}
        hitSlop={8}
        onPress={onExit}
        pressedStyle={styles.pressed}
        testID={testID && `${testID}.exit`}
      >
        <X size={iconSize.sm} strokeWidth={iconStroke.bold} color={colors.textSecondary} />
      </Touchable>
    </View>
  )
}

/**
 * The label shrinks before the exit icon does, so a long mode name is cut and the way out stays
 * visible.
 */
const createStyles = (colors: Palette) =>
  ({
    chip: {
      height: 28,
      flexDirection: 'row',
      alignItems: 'center',
      gap: 6,
      flexShrink: 1,
      paddingHorizontal: spacing.sm,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    face: { flexDirection: 'row', alignItems: 'center', gap: 6, flexShrink: 1 },
    button: { height: MOBILE_COMPOSER_CONTROL_SIZE },
    label: { ...textStyles.caption, fontWeight: fontWeight.medium, color: colors.textPrimary, flexShrink: 1 },
    pressed: { opacity: 0.6 },
  }) as const
