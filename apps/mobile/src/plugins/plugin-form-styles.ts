/*
 * Derives the styles of plugin forms from the current palette and the shared design tokens, and
 * offers them through a hook. Most text entries spread a token preset first and then set weight,
 * font or colour, so the later properties win.
 */
import { StyleSheet } from 'react-native'
import type { Palette } from '@/theme/palettes'
import { useThemedStyles } from '@/theme/theme-provider'
import { fontWeight, monoFont, radius, spacing, textStyles } from '@/theme/tokens'

/** What people fill in for a plugin. */
export const usePluginFormStyles = () => useThemedStyles(createStyles)

/**
 * Stays at module level, so `useThemedStyles` is given the same function on each render. `as
 * const` keeps values such as `'row'` and `'flex-start'` as literal types, where a plain object
 * would widen them to `string`.
 */
const createStyles = (colors: Palette) =>
  ({
    card: { gap: spacing.lg },
    title: { ...textStyles.body, fontWeight: fontWeight.semibold, color: colors.textPrimary },
    text: { ...textStyles.bodySmall, color: colors.textPrimary },
    hint: { ...textStyles.footnote, color: colors.textSecondary },
    warning: { ...textStyles.footnote, color: colors.warningFg },
    error: { ...textStyles.footnote, color: colors.errorText },
    mono: { ...textStyles.footnote, fontFamily: monoFont, color: colors.textPrimary },
    code: { gap: spacing.xs, alignItems: 'flex-start' },
    codeText: { ...textStyles.body, fontFamily: monoFont, color: colors.textPrimary },
    input: {
      ...textStyles.body,
      minHeight: 44,
      paddingHorizontal: spacing.lg,
      borderRadius: radius.control,
      borderWidth: StyleSheet.hairlineWidth,
      borderColor: colors.border,
      color: colors.textPrimary,
    },
    link: { ...textStyles.footnote, color: colors.cta },
    question: {
      gap: spacing.sm,
      padding: spacing.md,
      borderRadius: radius.control,
      backgroundColor: colors.surfaceChip,
    },
    actions: { flexDirection: 'row', gap: spacing.sm },
  }) as const
