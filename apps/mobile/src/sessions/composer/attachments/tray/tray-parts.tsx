/*
 * Holds the pieces and the style sheet that the attachment rows and the pending rows share, so
 * that both look alike in the tray. The components only draw and pass on what they are given;
 * labels, test ids and callbacks come from the caller. createTrayStyles goes through
 * useThemedStyles, here and in the rows, which supplies the palette.
 */
import { X } from 'lucide-react-native'
import type { ReactNode } from 'react'
import { StyleSheet, View } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useTheme, useThemedStyles } from '@/theme/theme-provider'
import { iconSize, iconStroke, radius, spacing, textStyles } from '@/theme/tokens'
import { Touchable } from '@/ui/buttons/touchable'
import { Spinner } from '@/ui/notices/spinner'

/**
 * Sets the card and the image inside it alike; they must stay equal for the picture to fill its
 * card.
 */
export const CARD_SIDE = 72
/**
 * Caps the label of a chip, so that a long file name is cut instead of pushing the remove button
 * away.
 */
const CHIP_LABEL_WIDTH = 220

interface RemoveButtonProps {
  label: string
  onPress: () => void
  disabled?: boolean
  disabledReason?: string
  /** On a picture: a disc of its own, so that it can be seen on any. */
  onImage?: boolean
  testID: string
}

/**
 * The reason becomes an accessibility hint only while the button is disabled. Both forms are 20 by
 * 20, and hitSlop extends that on every side: to 32 on a picture, to 36 elsewhere.
 */
export function RemoveButton({ label, onPress, disabled, disabledReason, onImage, testID }: RemoveButtonProps) {
  const { colors } = useTheme()
  const styles = useThemedStyles(createTrayStyles)
  return (
    <Touchable
      accessibilityLabel={label}
      accessibilityHint={disabled ? disabledReason : undefined}
      disabled={disabled}
      hitSlop={onImage ? 6 : 8}
      onPress={onPress}
      style={onImage ? styles.removeDisc : styles.remove}
      testID={testID}
    >
      <X
        size={onImage ? iconSize.xs : iconSize.sm}
        strokeWidth={iconStroke.bold}
        color={onImage ? colors.surface : colors.textSecondary}
      />
    </Touchable>
  )
}

export function TrayChip({ children, testID }: { children: ReactNode; testID: string }) {
  return (
    <View style={useThemedStyles(createTrayStyles).chip} testID={testID}>
      {children}
    </View>
  )
}

/**
 * Takes the same 72 by 72 space as a picture card, so the row keeps its layout when a real card
 * follows.
 */
export function PastePlaceholderCard({ testID }: { testID: string }) {
  const styles = useThemedStyles(createTrayStyles)
  return (
    <View style={[styles.card, styles.waiting]} testID={testID}>
      <Spinner size={iconSize.md} />
    </View>
  )
}

/**
 * Most colours follow the palette, but the white of coverText is fixed, as it sits on the overlay.
 * The const assertion keeps values such as 'row' and 'absolute' as literal types, which React
 * Native's style types ask for.
 */
export const createTrayStyles = (colors: Palette) =>
  ({
    card: { width: CARD_SIDE, height: CARD_SIDE },
    waiting: {
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.control,
      backgroundColor: colors.surfaceChip,
    },
    image: {
      width: CARD_SIDE,
      height: CARD_SIDE,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceChip,
    },
    cover: {
      position: 'absolute',
      inset: 0,
      alignItems: 'center',
      justifyContent: 'center',
      gap: 2,
      borderRadius: radius.control,
      backgroundColor: colors.overlay,
    },
    coverText: { ...textStyles.caption, color: '#FFFFFF' },
    removeDisc: {
      position: 'absolute',
      top: 4,
      right: 4,
      width: 20,
      height: 20,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.textPrimary,
    },
    remove: { width: 20, height: 20, alignItems: 'center', justifyContent: 'center' },
    annotated: {
      position: 'absolute',
      left: 4,
      bottom: 4,
      width: 20,
      height: 20,
      alignItems: 'center',
      justifyContent: 'center',
      borderRadius: radius.pill,
      backgroundColor: colors.statusError,
    },
    chip: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.sm,
      minHeight: 48,
      maxWidth: '100%',
      paddingHorizontal: spacing.md,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceListRow,
    },
    chipFace: { flexDirection: 'row', alignItems: 'center', gap: spacing.sm, flexShrink: 1, minHeight: 44 },
    chipLabel: { ...textStyles.footnote, flexShrink: 1, maxWidth: CHIP_LABEL_WIDTH, color: colors.textPrimary },
    failed: { color: colors.errorText },
  }) as const
