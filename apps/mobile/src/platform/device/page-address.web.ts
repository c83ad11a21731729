/** The address with what stands behind "#", which is then taken from the address bar and the history. */
export function takePageAddress(): string | null {
  const { href, pathname, search, hash } = window.location
  if (hash) window.history.replaceState(window.history.state, '', pathname + search)
  return href
}

/** On Android the app may be there, too; no page can find that out. */
export const mayHaveInstalledApp = (): boolean =>
  /Android/i.test(navigator.userAgent) && !window.matchMedia('(display-mode: standalone)').matches

export function openInstalledApp(link: string): void {
  window.location.href = link
}
