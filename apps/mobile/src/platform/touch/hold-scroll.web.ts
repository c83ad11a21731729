let holds = 0

/** Until the returned function is called, a finger on the page scrolls nothing: it carries something. */
export function holdScroll(): () => void {
  const prevent = (event: Event) => event.preventDefault()
  document.addEventListener('touchmove', prevent, { passive: false })
  holds += 1
  let isHeld = true
  return () => {
    document.removeEventListener('touchmove', prevent)
    if (isHeld) holds -= 1
    isHeld = false
  }
}

export const isScrollHeld = (): boolean => holds > 0
