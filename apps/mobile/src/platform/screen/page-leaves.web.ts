let isLeaving = false
if (typeof window !== 'undefined') {
  window.addEventListener('pagehide', () => {
    isLeaving = true
  })
  // Back from the browser's own cache.
  window.addEventListener('pageshow', () => {
    isLeaving = false
  })
}

/** The page is being loaded anew or closed, and is hidden only for that. */
export const isPageLeaving = (): boolean => isLeaving
