import { onSecondaryClick } from './mouse-clicks.web'

/** A browser tells of a held finger as it tells of the other mouse button. */
export const textLongPress: (open: (() => void) | undefined) => object = onSecondaryClick
