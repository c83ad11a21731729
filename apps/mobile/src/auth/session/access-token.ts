import { asRecord, parseJson } from '@/lib/read-record'

/** A token counts as expiring this long before it does, so that a request sent now still arrives with a valid one. */
export const ACCESS_TOKEN_EXPIRY_SKEW_MS = 30_000

export function decodeJwtExpMs(token: string): number | null {
  const exp = claim(token, 'exp')
  return typeof exp === 'number' && Number.isFinite(exp) ? exp * 1000 : null
}

export function decodeJwtOrgSlug(token: string): string | null {
  const slug = claim(token, 'orgSlug')
  return typeof slug === 'string' && slug !== '' ? slug : null
}

/** A token whose expiry cannot be read never counts as expiring. */
export function isAccessTokenExpiring(token: string, nowMs: number = Date.now()): boolean {
  const expiry = decodeJwtExpMs(token)
  return expiry !== null && expiry <= nowMs + ACCESS_TOKEN_EXPIRY_SKEW_MS
}

/** The service checks the signature; the phone only reads. */
function claim(token: string, name: string): unknown {
  const payload = token.split('.')[1]
  if (payload === undefined) return undefined
  const base64 = payload.replaceAll('-', '+').replaceAll('_', '/')
  try {
    return asRecord(parseJson(atob(base64.padEnd(Math.ceil(base64.length / 4) * 4, '='))))?.[name]
  } catch {
    return undefined
  }
}
