import { isLoopbackUrl } from 'tamber-shared/secure-url'

class PlainHttpError extends Error {
  readonly code = 'PLAIN_HTTP_REFUSED'
}

const hostOf = (url: string) => /^(?:http|ws):\/\/([^/?#]+)/i.exec(url)?.[1]?.toLowerCase()

let relayHost: string | undefined

/** A relay at home rarely has a certificate: the user may reach the one that they have joined without encryption. */
export function allowPlainHttpTo(relay: string | null): void {
  relayHost = relay === null ? undefined : hostOf(relay)
}

/** Throws before anything leaves the device in the clear for somebody else. */
export function refusePlainHttp(url: string): void {
  const host = hostOf(url)
  if (host === undefined || host === relayHost || isLoopbackUrl(url)) return
  throw new PlainHttpError('Only an encrypted connection may lead there')
}
