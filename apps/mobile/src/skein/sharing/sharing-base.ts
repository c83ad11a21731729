import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { stripTrailingSlashes } from 'tamber-shared/skein/sharing/invitations'
import { CodedError } from '@/lib/coded-error'
import { parseUrl } from '@/lib/parse-url'

/** The address of a sharing service, unless others could read along on the way there. */
export function sharingBase(address: string, mayBePlain: boolean): string {
  const url = parseUrl(address)
  const isBare = url && !url.username && !url.password && !url.search && !url.hash
  const isSecure = url?.protocol === 'https:' || (url?.protocol === 'http:' && (mayBePlain || isLoopbackUrl(url.href)))
  if (!isBare || !isSecure) throw new CodedError('SECURE_SKEIN_URL_REQUIRED')
  return stripTrailingSlashes(address)
}
