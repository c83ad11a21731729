import { isLoopbackUrl } from 'tamber-shared/secure-url'

class PlainHttpError extends Error {
  readonly code = 'PLAIN_HTTP_REFUSED'
}

const hostOf = (url: string) => /^(?:http|ws):\/\/([^/?#]+)/i.exec(url)?.[1]?.toLowerCase()
/** Whatever loads an address forgives blanks before it and within the scheme, and a missing slash. */
const isPlain = (url: string) => /^(?:http|ws):/i.test(url.replace(/[^!-~]/g, ''))

let relayHost: string | undefined

/** A relay at home rarely has a certificate: the user may reach the one that they have joined without encryption. */
export function allowPlainHttpTo(relay: string | null): void {
  relayHost = relay === null ? undefined : hostOf(relay)
}

function mayLeadTo(url: string): boolean {
  const host = hostOf(url)
  return !isPlain(url) || (host !== undefined && host === relayHost) || isLoopbackUrl(url)
}

/** Throws before anything leaves the device in the clear for somebody else. */
export function refusePlainHttp(url: string): void {
  if (!mayLeadTo(url)) throw new PlainHttpError('Only an encrypted connection may lead there')
}

/** For pictures and films, which the system loads by itself: in place of a refused address one that fails at once. */
export const addressForView = (url: string): string => (mayLeadTo(url) ? url : 'data:,')
