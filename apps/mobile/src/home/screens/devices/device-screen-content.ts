import { spacing } from '@/theme/tokens'
import { homeColumn } from '../home-column'

/** The column of cards on the screens about computers. */
export const deviceScreenContent = {
  ...homeColumn,
  gap: spacing.xl,
  padding: spacing.lg,
} as const
