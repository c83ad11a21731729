/** The address with what stands behind "#", which is then taken from the address bar and the history. */
export function takePageAddress(): string | null {
  const { href, pathname, search, hash } = window.location
  if (hash) {
    window.history.replaceState(window.history.state, '', pathname + search)
    taken = { bare: href.slice(0, -hash.length), href }
  }
  return taken?.bare === window.location.href ? taken.href : href
}
/** Pages are drawn anew once it is known who is signed in, and ask again. */
let taken: { bare: string; href: string } | null = null

/** On Android the app may be there, too; no page can find that out. */
export const mayHaveInstalledApp = (): boolean =>
  /Android/i.test(navigator.userAgent) && !window.matchMedia('(display-mode: standalone)').matches

export function openInstalledApp(link: string): void {
  window.location.href = link
}
