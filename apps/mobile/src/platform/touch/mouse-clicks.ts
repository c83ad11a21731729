/** A finger has no second button; a long press stands for it. */
export const onSecondaryClick = (_open: (() => void) | undefined): object => ({})
/** Until the returned function is called, the view takes no clicks. Here the system tells a drag from a press. */
export const withholdClicks =
  (_view: unknown): (() => void) =>
  () =>
    undefined

/** The props with which an element leaves the focus where it is. A finger never takes it. */
export const keepFocusElsewhere: object = {}
