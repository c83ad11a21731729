import { useWindowDimensions } from 'react-native'

/** Text follows the system's size up to here; layouts are made to hold it. */
export const MAX_FONT_SIZE_MULTIPLIER = 1.2

/** How many times its written size text has on screen now, for what is measured in lines of it. */
export const useTextScale = (): number => Math.min(useWindowDimensions().fontScale, MAX_FONT_SIZE_MULTIPLIER)
