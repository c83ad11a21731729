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

/** Until the returned function is called, the view takes no clicks: letting go of what the mouse drags counts as one. */
export function withholdClicks(view: unknown): () => void {
  const stop = (event: Event) => event.stopPropagation()
  const element = view as HTMLElement | null
  element?.addEventListener('click', stop, true)
  return () => element?.removeEventListener('click', stop, true)
}

/** The props with which an element leaves the focus where it is when the mouse presses it. */
export const keepFocusElsewhere: object = {
  onMouseDown: (event: { preventDefault(): void }) => event.preventDefault(),
}
