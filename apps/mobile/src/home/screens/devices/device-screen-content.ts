import { spacing } from '@/theme/tokens'
import { centredColumn } from '@/ui/window/centred-column'

/** The column of cards on the screens about computers. */
export const deviceScreenContent = {
  ...centredColumn,
  gap: spacing.xl,
  padding: spacing.lg,
} as const
