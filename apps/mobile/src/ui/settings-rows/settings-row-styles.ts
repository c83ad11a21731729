/*
 * Builds the styles that settings groups and rows have in common. A few base objects are spread
 * into the named styles, so a change to one of them reaches every style made from it. The theme
 * hook supplies the palette, and components take the result through the exported hook.
 */
import { StyleSheet } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, lineHeight, radius, spacing, textStyles, typeScale } from '@/theme/tokens'
import { mobileInteractionStyles } from '../buttons/interaction-styles'

/**
 * Used as a minimum, so a row with wrapped text can grow.
 */
const ROW_HEIGHT = 52

const createStyles = (colors: Palette) => {
  const row = {
    minHeight: ROW_HEIGHT,
    justifyContent: 'center',
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.sm,
  } as const
  // The base for labels; how a label shares the line with its value is set in the styles that
  // spread it.
  const label = { ...textStyles.body, fontWeight: fontWeight.medium, color: colors.textPrimary }
  const value = {
    ...textStyles.body,
    fontWeight: fontWeight.regular,
    textAlign: 'right',
    color: colors.textSecondary,
  } as const
  // Spread first in the styles below, so that they can add weight and colour to it.
  const small = { fontSize: typeScale.footnote, lineHeight: lineHeight.caption }
  return {
    group: { gap: spacing.sm },
    groupTitleRow: { minHeight: spacing.xl, flexDirection: 'row', alignItems: 'center', paddingHorizontal: spacing.md },
    groupTitle: { ...small, flex: 1, fontWeight: fontWeight.semibold, color: colors.textTertiary },
    groupFooterStack: { gap: spacing.xs, paddingHorizontal: spacing.md },
    groupFooter: { ...small, color: colors.textSecondary },
    card: {
      overflow: 'hidden',
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    divider: { height: StyleSheet.hairlineWidth, marginLeft: spacing.lg, backgroundColor: colors.border },
    row,
    mediaRow: row,
    switchRow: { ...row, flexDirection: 'row', justifyContent: 'flex-start', alignItems: 'center', gap: spacing.md },
    rowLine: { flexDirection: 'row', alignItems: 'center', gap: spacing.md },
    rowLabel: { ...label, flex: 1, minWidth: 0 },
    rowValue: { ...value, flexShrink: 0, maxWidth: '60%' },
    // The value gives way first: a label must not break in the middle of a word.
    infoLabel: { ...label, flexShrink: 0, maxWidth: '65%' },
    infoValue: { ...value, flexGrow: 1, flexShrink: 1, minWidth: 0 },
    rowDetail: { ...small, color: colors.textSecondary },
    pressed: mobileInteractionStyles.pressed,
  } as const
}

/** Shared by the rows below and by screens that draw rows of their own, so that all line up. */
export function useSettingsRowStyles() {
  return useThemedStyles(createStyles)
}
