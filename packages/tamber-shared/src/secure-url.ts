export function isLoopbackUrl(url: string): boolean {
  return /^(https?|wss?):\/\/(localhost|127\.0\.0\.1|\[::1\])(:\d{1,5})?([/?#]|$)/i.test(url)
}

/** Null for an address that says more than where a service is, or on whose way others could read along. */
export function parseSecureBase(text: string, mayBePlain = false): URL | null {
  const url = URL.canParse(text) ? new URL(text) : null
  if (!url || url.username || url.password || url.search || url.hash) return null
  const isSecure = url.protocol === 'https:' || (url.protocol === 'http:' && (mayBePlain || isLoopbackUrl(url.href)))
  return isSecure ? url : null
}

/** `home` is the manifest's `authApiBaseUrl`. */
export function isServiceUrl(url: string, home: string): boolean {
  return /^(https|wss):\/\//i.test(url) || (isLoopbackUrl(url) && isLoopbackUrl(home))
}

export const SANDBOX_ORIGIN = 'http://localhost:4780'

/** Every service address of the edition's manifest is this one origin, without a trailing "/". */
export function manifestEndpoints(origin: string) {
  return {
    authApiBaseUrl: origin,
    deviceLinkApiBaseUrl: origin,
    chatApiBaseUrl: origin,
    ossApiBaseUrl: origin,
    modelAccessApiBaseUrl: origin,
    voiceApiBaseUrl: origin,
    pluginApiBaseUrl: origin,
    zephynSkillHubApiBaseUrl: origin,
    shareBaseUrl: origin,
    websiteUrl: origin,
    cdnBaseUrl: origin,
  }
}
