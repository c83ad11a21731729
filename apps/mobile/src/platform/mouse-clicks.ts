/** A finger has no second button; a long press stands for it. */
export const onSecondaryClick = (_open: (() => void) | undefined): object => ({})
/** Until the returned function is called, the view takes no clicks. Here the system tells a drag from a press. */
export const withholdClicks =
  (_view: unknown): (() => void) =>
  () =>
    undefined
