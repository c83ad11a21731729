const handlers: (() => boolean)[] = []

function onKeyDown(event: KeyboardEvent): void {
  if (event.key !== 'Escape' || event.isComposing) return
  for (const handler of [...handlers].reverse()) {
    if (!handler()) continue
    event.preventDefault()
    return
  }
}

/** Escape plays the part of the device's back button for overlays. The handler added last is asked first. */
export function subscribeBackButton(handler: () => boolean): () => void {
  // On its way down: text fields keep their keys to themselves.
  if (handlers.length === 0) window.addEventListener('keydown', onKeyDown, true)
  handlers.push(handler)
  return () => {
    const at = handlers.lastIndexOf(handler)
    if (at >= 0) handlers.splice(at, 1)
    if (handlers.length === 0) window.removeEventListener('keydown', onKeyDown, true)
  }
}

/** A browser has a Back of its own, and Escape leads nowhere. */
export const subscribeWayOut =
  (_handler: () => boolean): (() => void) =>
  () =>
    undefined
