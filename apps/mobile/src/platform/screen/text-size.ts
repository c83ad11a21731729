/** Text follows the system's size up to here; layouts are made to hold it. */
export const MAX_FONT_SIZE_MULTIPLIER = 1.2
