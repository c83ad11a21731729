import type { Palette } from '@/theme/palettes'

const TINT = '1A'

/** The backgrounds of what went and what came: a tenth of the colour. */
export const createDiffColors = (colors: Palette) =>
  ({
    deleted: { backgroundColor: `${colors.statusError}${TINT}` },
    added: { backgroundColor: `${colors.statusDone}${TINT}` },
  }) as const
