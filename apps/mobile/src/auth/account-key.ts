/** The two deployments of the auth service. Every account, credential and endpoint record belongs to one of them. */
export type AuthRealm = 'cn' | 'global'

export function isAuthRealm(value: unknown): value is AuthRealm {
  return value === 'cn' || value === 'global'
}

/** Names a signed-in account in the vault, in the auth owner and in every per-account storage key. */
export function accountVaultKey(realm: AuthRealm, accountId: string): string {
  return JSON.stringify([realm, accountId])
}

export function passportVaultKey(realm: AuthRealm, passportId: string): string {
  return JSON.stringify([realm, passportId])
}
