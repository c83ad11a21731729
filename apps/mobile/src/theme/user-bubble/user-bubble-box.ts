import { StyleSheet } from 'react-native'
import type { Palette } from '../palettes'
import { radius, spacing } from '../tokens'

/** The user's own words stand in the same bubble in every conversation. */
export const userBubbleBox = (colors: Palette) =>
  ({
    alignSelf: 'flex-end',
    maxWidth: '86%',
    minWidth: 0,
    paddingHorizontal: spacing.lg,
    paddingVertical: spacing.md,
    borderRadius: radius.container,
    borderWidth: StyleSheet.hairlineWidth,
    borderColor: colors.border,
    backgroundColor: colors.ownUserBubble,
  }) as const
