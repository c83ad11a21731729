import { parseUrl } from './parse-url'

const SCHEME = /^[a-z][a-z\d+.-]*:/i
/** "localhost:3000" names no scheme, whatever stands before its colon. */
const HOST_AND_PORT = /^(localhost|[^/?#:@]*\.[^/?#:@]*|\[[\da-f:]+\]):\d+([/?#]|$)/i

/** The web address that somebody means by a text; null when it is none, or names a user that could pass for its host. */
export function normalizeBrowserAddress(text: string): string | null {
  const address = text.trim()
  if (!address || /[\s\\]/.test(address)) return null
  const namesScheme = SCHEME.test(address) && !HOST_AND_PORT.test(address)
  const url = parseUrl(namesScheme ? address : `https://${address}`)
  if (!url || !/^https?:$/.test(url.protocol) || url.username || url.password) return null
  const isWholeHost = namesScheme || url.hostname.includes('.') || url.hostname === 'localhost'
  return isWholeHost ? url.href : null
}

/** Whether a page of somebody else may lead there. */
export const allowWebsiteNavigation = (address: string): boolean =>
  /^https?:\/\//i.test(address) && normalizeBrowserAddress(address) !== null
