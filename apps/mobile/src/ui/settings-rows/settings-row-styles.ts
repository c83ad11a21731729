import { StyleSheet } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, lineHeight, radius, spacing, textStyles, typeScale } from '@/theme/tokens'
import { mobileInteractionStyles } from '../buttons/interaction-styles'

const ROW_HEIGHT = 52

const createStyles = (colors: Palette) => {
  const row = {
    minHeight: ROW_HEIGHT,
    justifyContent: 'center',
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.sm,
  } as const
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
    rowLabel: { ...textStyles.body, flex: 1, minWidth: 0, fontWeight: fontWeight.medium, color: colors.textPrimary },
    rowValue: {
      ...textStyles.body,
      flexShrink: 0,
      maxWidth: '60%',
      fontWeight: fontWeight.regular,
      textAlign: 'right',
      color: colors.textSecondary,
    },
    rowDetail: { ...small, color: colors.textSecondary },
    pressed: mobileInteractionStyles.pressed,
  } as const
}

/** Shared by the rows below and by screens that draw rows of their own, so that all line up. */
export function useSettingsRowStyles() {
  return useThemedStyles(createStyles)
}
