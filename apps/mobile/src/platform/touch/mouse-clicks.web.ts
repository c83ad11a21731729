/** The props with which an element answers a right click itself, in place of the browser's menu. */
export const onSecondaryClick = (open: (() => void) | undefined): object =>
  open
    ? {
        onContextMenu(event: { preventDefault(): void }) {
          event.preventDefault()
          open()
        },
      }
    : {}

/** The props with which an element leaves the focus where it is when the mouse presses it. */
export const keepFocusElsewhere: object = {
  onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
}
