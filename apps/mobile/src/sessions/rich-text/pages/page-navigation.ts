import { parseUrl } from '@/lib/parse-url'

/** Whether a page that the app built may load an address: itself, once, and its own anchors. */
export function interceptHtmlNavigation({ url = '' }: { url?: string }, isLoaded: boolean): boolean {
  if (/^about:blank#/i.test(url)) return true
  return !isLoaded && (url === '' || url === 'about:blank')
}

/** Whether a page out of a snapshot of files may follow a link. `isBrowsing`: to its other pages and folders too. */
export function interceptSnapshotNavigation(
  target: string,
  document: string,
  allowedPaths: readonly string[],
  isBrowsing = false,
): boolean {
  const to = parseUrl(target)
  const from = parseUrl(document)
  if (!to || !from || originOf(to) !== originOf(from) || to.username || to.password) return false
  try {
    const path = decodeURIComponent(to.pathname)
    if (!isBrowsing) {
      return to.pathname === from.pathname || allowedPaths.some((allowed) => decodeURIComponent(allowed) === path)
    }
    const relative = path.replace(/^\//, '')
    if (/[\\:\0\r\n]/.test(relative)) return false
    if (
      relative
        .replace(/\/$/, '')
        .split('/')
        .some((segment) => segment.startsWith('.'))
    )
      return false
    return to.pathname === from.pathname || path.endsWith('/') || /\.html?$/i.test(path)
  } catch {
    return false
  }
}

/** `origin` is "null" for the app's own schemes, which would make them all one. */
const originOf = ({ protocol, host }: URL) => `${protocol}//${host}`
