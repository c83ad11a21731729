/** Here a gesture that has begun takes the touch from the list by itself. */
export const holdScroll = (): (() => void) => () => undefined
