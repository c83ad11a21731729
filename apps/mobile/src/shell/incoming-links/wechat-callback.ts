/*
 * Recognises the links with which WeChat hands control back, either as a bare callback path under
 * an app scheme or below the configured universal link.
 */
import { withoutScheme } from '@/invitations/link-paths'
import { parseUrl } from '@/lib/parse-url'

const isCallbackPath = (path: string) => /^(?:oauth|refreshToken)\/?$/.test(path)

/** A link by which the WeChat app returns to ours; its module reads it, the router must not. */
export function isWechatSdkCallback(link: string, options: { appId: string; universalLink: string }): boolean {
  const isWebLink = /^https?:\/\//i.test(link)
  // This form is accepted before the options are looked at, so it works without an app id or
  // universal link.
  if (!isWebLink && isCallbackPath((withoutScheme(link).split(/[?#]/)[0] as string).replace(/^\/+/, ''))) return true
  const { appId, universalLink } = options
  const home = universalLink ? parseUrl(universalLink) : null
  // The base only makes a path without a scheme parseable; its host is never compared, as the
  // origin check is for web links.
  const url = isWebLink ? parseUrl(link) : parseUrl(withoutScheme(link), 'https://app.invalid')
  if (!appId || !home || !url || url.username || url.password) return false
  if (isWebLink && url.origin !== home.origin) return false
  // The closing slash keeps "/wechat" from matching "/wechat-other".
  const prefix = `${home.pathname.replace(/\/+$/, '')}/`
  if (!url.pathname.startsWith(prefix)) return false
  const rest = url.pathname.slice(prefix.length)
  if (rest.replace(/\/$/, '') === appId && url.searchParams.has('_wechat_sdk_biz_data')) return true
  // With the app id "wx1", the rest "wx1/oauth" is cut after four characters and leaves "oauth".
  return isCallbackPath(rest) || (rest.startsWith(`${appId}/`) && isCallbackPath(rest.slice(appId.length + 1)))
}
