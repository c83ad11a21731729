/** The browser's own controls of these roles answer to the space key; ours are no such elements. */
const PRESSED_BY_SPACE = '[role="checkbox"], [role="radio"], [role="switch"], [role="tab"], [role^="menuitem"]'

export function pressWithSpaceKey(): () => void {
  const onKeyDown = (event: KeyboardEvent) => {
    const { target } = event
    if (event.key !== ' ' || event.defaultPrevented) return
    if (!(target instanceof HTMLElement) || target instanceof HTMLInputElement || !target.matches(PRESSED_BY_SPACE))
      return
    // The page would scroll.
    event.preventDefault()
    if (!event.repeat) target.click()
  }
  window.addEventListener('keydown', onKeyDown)
  return () => window.removeEventListener('keydown', onKeyDown)
}
