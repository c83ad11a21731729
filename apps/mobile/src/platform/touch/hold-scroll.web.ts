/** Until the returned function is called, a finger on the page scrolls nothing: it carries something. */
export function holdScroll(): () => void {
  const prevent = (event: Event) => event.preventDefault()
  document.addEventListener('touchmove', prevent, { passive: false })
  return () => document.removeEventListener('touchmove', prevent)
}
