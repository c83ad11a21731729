import { withDeadline } from '@/lib/abort'
import { systemClock } from '@/lib/clock'
import { SingleFlight } from '@/lib/single-flight'
import { type AuthRealm, accountVaultKey, passportVaultKey } from '../account-key'
import {
  removeMobilePassportSessionIfCurrent,
  replaceMobilePassportSessionIfCurrent,
  replaceMobileResourceSessionIfCurrent,
} from '../accounts/vault/account-vault'
import { readMobileAccountVault } from '../accounts/vault/account-vault-store'
import type { ZephynAuthClient } from '../service/auth-api'
import { authCodeError } from '../service/auth-api-error'
import type { AccountTokenPair, TokenPair } from '../service/auth-schemas'
import { isDefinitivePassportSessionError } from '../service/refusal-codes'

/**
 * A connection that died without a word would otherwise hold up every later refresh. The service still takes the token
 * whose answer was lost.
 */
const ANSWER_LIMIT_MS = 120_000

/** Each refresh token is used once at a time: two uses side by side would leave the phone with the one that lost. */
const accountRefreshes = new SingleFlight<string, TokenPair>()
const passportRefreshes = new SingleFlight<string, AccountTokenPair>()

function inTime<Result>(answer: Promise<Result>): Promise<Result> {
  return withDeadline(answer, ANSWER_LIMIT_MS, systemClock, () => authCodeError('REQUEST_TIMEOUT'))
}

export function refreshAccountToken(
  client: ZephynAuthClient,
  realm: AuthRealm,
  refreshToken: string,
): Promise<TokenPair> {
  return accountRefreshes.run(`${realm}:${refreshToken}`, () => inTime(client.refresh(refreshToken)))
}

/**
 * Keeps a successor whose session was left meanwhile. The service refuses the old token once the new one was used, so
 * dropping the answer would sign a saved account out. A token that someone else changed stays as it is.
 */
export async function keepRotatedToken(realm: AuthRealm, usedToken: string, pair: TokenPair): Promise<void> {
  const accountKey = accountVaultKey(realm, pair.membership.id)
  const vault = await readMobileAccountVault()
  const passportId = pair.membership.passportId || vault.resources[accountKey]?.metadata.passportId
  if (vault.signedOutAt !== undefined || !passportId) return
  await replaceMobileResourceSessionIfCurrent({ accountKey, expectedRefreshToken: usedToken, realm, pair, passportId })
}

/** A new account token of a saved person; a refusal for good removes that person's sign-in from the vault. */
export function refreshMobilePassportSingleFlight(
  client: ZephynAuthClient,
  realm: AuthRealm,
  passportId: string,
): Promise<AccountTokenPair> {
  const key = passportVaultKey(realm, passportId)
  return passportRefreshes.run(key, async () => {
    const passport = (await readMobileAccountVault()).passports[key]
    if (!passport) throw authCodeError('SAVED_ACCOUNT_REAUTH_REQUIRED')
    const used = passport.accountRefreshToken
    let pair: AccountTokenPair
    try {
      pair = await inTime(client.refreshAccount(used))
    } catch (error) {
      if (isDefinitivePassportSessionError(error)) await removeMobilePassportSessionIfCurrent(realm, passportId, used)
      throw error
    }
    const stored = await replaceMobilePassportSessionIfCurrent({
      realm,
      passportId,
      expectedAccountRefreshToken: used,
      accountRefreshToken: pair.accountRefreshToken,
      memberships: passport.memberships,
    })
    if (!stored) throw authCodeError('AUTH_FLOW_SUPERSEDED')
    return pair
  })
}
