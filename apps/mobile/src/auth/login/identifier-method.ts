import type { AuthRealm } from '../account-key'

export type IdentifierMethod = 'phone' | 'email'

/** What the sign-in form asks for first: what is usual in the realm, if the service offers it. */
export function resolveIdentifierMethod(
  realm: AuthRealm,
  offered: Record<IdentifierMethod, boolean>,
): IdentifierMethod {
  const usual = realm === 'global' ? 'email' : 'phone'
  const other = usual === 'email' ? 'phone' : 'email'
  return offered[usual] || !offered[other] ? usual : other
}
