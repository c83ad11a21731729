/** A finger has no second button; a long press stands for it. */
export const onSecondaryClick = (_open: (() => void) | undefined): object => ({})
/** The props with which an element leaves the focus where it is. A finger never takes it. */
export const keepFocusElsewhere: object = {}
