/*
 * Holds the styles shared by the plugin detail and its permission card, built from the current
 * theme's palette. Components call `useDetailStyles`, which passes `createStyles` to the theme
 * hook; sizes and text styles come from the tokens, colours from the palette.
 */
import { StyleSheet } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, radius, spacing, textStyles } from '@/theme/tokens'
import { centredColumn } from '@/ui/window/centred-column'

export const useDetailStyles = () => useThemedStyles(createStyles)

/**
 * Stands outside the hook, so it is the same function on every render. `as const` keeps values
 * such as 'row' as literal types, where plain inference would widen them to `string` and the style
 * props would refuse them. Spread styles come first in their entries, so the fields after them
 * win: `barActions` keeps its own padding and direction whatever `centredColumn` sets.
 */
const createStyles = (colors: Palette) =>
  ({
    scroll: { flex: 1 },
    content: { ...centredColumn, gap: spacing.xl, padding: spacing.lg },
    identity: { flexDirection: 'row', alignItems: 'center', gap: spacing.lg },
    names: { flex: 1, minWidth: 0 },
    name: { ...textStyles.title, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    note: { ...textStyles.footnote, color: colors.textSecondary },
    text: { ...textStyles.bodySmall, color: colors.textPrimary },
    section: { gap: spacing.sm },
    headingRow: { flexDirection: 'row', alignItems: 'center', justifyContent: 'space-between', minHeight: 44 },
    heading: { ...textStyles.footnote, fontWeight: fontWeight.semibold, color: colors.textSecondary },
    card: {
      overflow: 'hidden',
      paddingHorizontal: spacing.lg,
      borderRadius: radius.container,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surfaceElevated,
    },
    permission: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.md,
      minHeight: 48,
      paddingVertical: spacing.sm,
    },
    permissionText: { ...textStyles.bodySmall, flex: 1, color: colors.textPrimary },
    chips: { flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm },
    chip: {
      flexDirection: 'row',
      alignItems: 'center',
      gap: spacing.xs,
      maxWidth: '100%',
      paddingHorizontal: spacing.md,
      borderRadius: radius.pill,
      backgroundColor: colors.surfaceChip,
    },
    chipText: { ...textStyles.footnote, flexShrink: 1, color: colors.textPrimary },
    bar: {
      borderTopWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      backgroundColor: colors.surface,
    },
    barActions: { ...centredColumn, flexDirection: 'row', flexWrap: 'wrap', gap: spacing.md, padding: spacing.lg },
  }) as const
