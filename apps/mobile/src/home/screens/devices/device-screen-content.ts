import { spacing } from '@/theme/tokens'

/** The column of cards on the screens about computers: no wider than the eye follows from a label to its value. */
export const deviceScreenContent = {
  width: '100%',
  maxWidth: 760,
  alignSelf: 'center',
  gap: spacing.xl,
  padding: spacing.lg,
} as const
