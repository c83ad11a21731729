/*
 * Holds the rules for a challenge page in an embedded view: how its messages are read, how it gets
 * the theme and where it may navigate. The top frame has to stay on the challenge page, while
 * inner frames may be blank or come from the provider. The functions keep no state and answer odd
 * input with null, false or the unchanged address.
 */
import { CAPTCHA_CHALLENGE_PAGE_PATH } from 'tamber-shared/auth'
import { parseUrl } from '@/lib/parse-url'
import { asRecord, parseJson } from '@/lib/read-record'
import type { EmbeddedPageRequest } from '@/platform/views/embedded-page-types'
import type { ThemeMode } from '@/theme/palettes'

export type CaptchaWebViewMessage = { ok: true; token: string } | { ok: false; code: string }

const MAX_TOKEN_LENGTH = 2048
/** The frames of the captcha's provider inside the page; none where the page draws its own. */
const PROVIDER_ORIGIN = process.env.EXPO_PUBLIC_CAPTCHA_PROVIDER_ORIGIN ?? ''

/** What the page says of the outcome; null for anything else that it posts. */
export function parseCaptchaWebViewMessage(text: string): CaptchaWebViewMessage | null {
  const message = asRecord(parseJson(text))
  if (message?.type !== 'zephyn-captcha') return null
  const { ok, token, code } = message
  // A success without a usable token falls through to null, not to a failure.
  if (ok === true && typeof token === 'string' && token.length > 0 && token.length <= MAX_TOKEN_LENGTH)
    return { ok, token }
  return ok === false ? { ok, code: typeof code === 'string' ? code : 'unknown' } : null
}

export function withLoginCaptchaTheme(url: string, mode: ThemeMode): string {
  const parsed = parseUrl(url)
  if (!parsed) return url
  // Replaces a theme that the address already has, so there is only one.
  parsed.searchParams.set('theme', mode)
  return parsed.toString()
}

const isTrustedTransport = ({ protocol, hostname }: URL) =>
  protocol === 'https:' || (protocol === 'http:' && (hostname === 'localhost' || hostname === '127.0.0.1'))

/** The challenge page itself, whatever its query. */
export function isAllowedLoginCaptchaPageUrl(url: string, pageUrl: string): boolean {
  // The page's own address has to pass the same checks, so a match between the two is not enough.
  const [requested, page] = [parseUrl(url), parseUrl(pageUrl)]
  return (
    !!requested &&
    !!page &&
    isTrustedTransport(requested) &&
    isTrustedTransport(page) &&
    requested.origin === page.origin &&
    requested.pathname === CAPTCHA_CHALLENGE_PAGE_PATH &&
    page.pathname === CAPTCHA_CHALLENGE_PAGE_PATH
  )
}

export function isAllowedLoginCaptchaNavigation(request: EmbeddedPageRequest, pageUrl: string): boolean {
  if (request.isTopFrame) return isAllowedLoginCaptchaPageUrl(request.url, pageUrl)
  if (request.url === 'about:blank' || request.url === 'about:srcdoc') return true
  const frame = parseUrl(request.url)
  // The origin has to match exactly; a subdomain of the provider or another port is refused.
  return frame?.protocol === 'https:' && frame.origin === PROVIDER_ORIGIN
}
