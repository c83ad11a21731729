/*
 * Turns the stored refresh token into a new access token and ends the session once the service has
 * refused what was stored. refreshSession hands callers one shared promise and keeps the pause
 * after failures on the core. Behind it, a run reconciles the stores under the storage lock, tries
 * the candidates in order, commits the new pair and only then shows the user and token. The
 * session captured at the start is checked again after waits, because a sign-in or sign-out can
 * take over at any of them.
 */
import { errorCode } from '@/lib/coded-error'
import type { OwnerToken } from '@/lib/owner-guard'
import { type AuthRealm, accountVaultKey } from '../account-key'
import {
  type ActiveSessionReconcile,
  commitMobileRuntimeResourceSession,
  reconcileMobileActiveAuthSession,
  removeMobileResourceSessionIfCurrent,
} from '../accounts/vault/account-vault'
import type { AuthSessionRecord, MobileAccountVault } from '../accounts/vault/account-vault-record'
import { reloadSavedAccounts } from '../accounts/vault/saved-accounts'
import { mergeMembershipWithExisting } from '../mobile-user'
import type { TokenPair } from '../service/auth-schemas'
import { isDeviceMismatch, isRejectedRefresh } from '../service/refusal-codes'
import { activateMobileSessionRealm } from '../session-realm'
import { isAccessTokenExpiring } from './access-token'
import {
  deletePersistedAuthSession,
  readPersistedAuthSessionStrict,
  writePersistedAuthSession,
} from './persisted-session'
import type { SessionCore } from './session-core'
import { loseSession } from './session-end'
import { keepRotatedToken, refreshAccountToken } from './token-refresh'

/**
 * Failures count from 1: the third gives 10_000 * 2 ** 2 = 40_000, and the fourth would give
 * 80_000 but is capped at 60_000.
 */
const FIRST_PAUSE_MS = 10_000
const LONGEST_PAUSE_MS = 60_000

/** The pause after so many failures in a row: 10, 20, 40 and from then on 60 seconds. */
export const refreshPauseMs = (failures: number): number =>
  Math.min(FIRST_PAUSE_MS * 2 ** (failures - 1), LONGEST_PAUSE_MS)

/**
 * A new access token from the stored credentials; all callers share one refresh. Null when there is no session or
 * another one took over; a failure that says nothing about the session reaches the caller, and for a while all others.
 */
export function refreshSession(core: SessionCore): Promise<string | null> {
  // While another account is being added, the present one rests.
  if (core.current.addingAccount) return Promise.resolve(null)
  if (core.refreshInFlight) return core.refreshInFlight
  const { clock } = core.ports
  const pause = core.refreshPause
  // A pause that has run out stays on the core until a refresh succeeds, so the next failure
  // continues its count instead of starting again at 10 seconds.
  if (pause && clock.monotonic() < pause.until) return Promise.reject(pause.error)
  const flight = runRefresh(core).then(
    (token) => {
      // Only the flight still registered may change the pause. A null outcome also counts as
      // success here and clears it.
      if (core.refreshInFlight === flight) core.refreshPause = null
      return token
    },
    (error) => {
      const failures = (pause?.failures ?? 0) + 1
      const until = clock.monotonic() + refreshPauseMs(failures)
      if (core.refreshInFlight === flight) core.refreshPause = { until, failures, error }
      throw error
    },
  )
  core.refreshInFlight = flight
  const forget = () => {
    if (core.refreshInFlight === flight) core.refreshInFlight = null
  }
  // Runs after the handlers above, which still need to find this flight registered. Passing it for
  // both outcomes keeps this side promise from rejecting with nobody to handle it.
  flight.then(forget, forget)
  return flight
}

/** The held token, or a new one when it ends within half a minute. */
export async function getSessionAccessToken(core: SessionCore): Promise<string | null> {
  const { accessToken, user, addingAccount } = core.current
  // A user without an access token still goes on to a refresh, as after a start from the cached
  // profile.
  if (addingAccount || (!accessToken && !user)) return null
  if (accessToken && !isAccessTokenExpiring(accessToken, core.ports.clock.now())) return accessToken
  return refreshSession(core)
}

async function runRefresh(core: SessionCore): Promise<string | null> {
  // Captured before the first wait, so that a change during the device id or storage read is
  // noticed too.
  const session = core.captureSession()
  const deviceId = await core.requireDeviceId()
  const stored = await core
    .lockStorage(() =>
      reconcileMobileActiveAuthSession({
        readPersistedSession: readPersistedAuthSessionStrict,
        writePersistedSession: writePersistedAuthSession,
        clearPersistedSession: deletePersistedAuthSession,
      }),
    )
    .catch(() => null)
  // A failed reconcile arrives here as null and ends like a missing session, without starting a
  // pause.
  if (!stored || !session.isCurrent()) return null

  const { vault, refreshCandidates } = stored
  const rejected: string[] = []
  try {
    // With candidates A and B, a refusal of A leads to B, and a refusal of B as well ends the
    // session. If B fails for another reason, that error goes to the caller and nothing is
    // removed.
    for (const [index, candidate] of refreshCandidates.entries()) {
      const isLast = index === refreshCandidates.length - 1
      let pair: TokenPair
      try {
        const client = await core.clientFor(candidate.realm, deviceId)
        if (!session.isCurrent()) return null
        pair = await refreshAccountToken(client, candidate.realm, candidate.refreshToken)
      } catch (error) {
        if (!isRejectedRefresh(error) || isDeviceMismatch(error)) throw error
        rejected.push(candidate.refreshToken)
        if (isLast) throw error
        continue
      }
      // The service has already issued a successor by now, so a session that was left skips the
      // commit but still has its pair kept below.
      const result = session.isCurrent() ? await commitRefresh(core, session, stored, candidate, pair) : 'stale'
      if (result === 'active') return await takeRefreshedSession(core, session, vault, candidate, pair, deviceId)
      if (result === 'stale')
        await keepRotatedToken(candidate.realm, candidate.refreshToken, pair).catch(() => undefined)
      // A run that ended in the middle of a switch leaves an outdated session beside the account that was to follow it.
      if (!session.isCurrent()) return null
      void reloadSavedAccounts(core)
    }
    return null
  } catch (error) {
    if (!session.isCurrent()) return null
    if (!isRejectedRefresh(error)) throw error
    // After a device mismatch the list is empty: the session ends, but no credential is taken from
    // the vault.
    return endRefusedSession(core, session, vault, isDeviceMismatch(error) ? [] : rejected)
  }
}

function passportIdOf(core: SessionCore, vault: MobileAccountVault, realm: AuthRealm, pair: TokenPair) {
  const { membership } = pair
  const { user } = core.current
  // The service's answer comes first, then the vault's entry, then the shown user, though only if
  // it is the same member.
  return (
    membership.passportId ||
    vault.resources[accountVaultKey(realm, membership.id)]?.metadata.passportId ||
    (user?.id === membership.id ? user.passportId : '')
  )
}

async function commitRefresh(
  core: SessionCore,
  session: OwnerToken,
  { vault, refreshCandidates }: ActiveSessionReconcile,
  candidate: AuthSessionRecord,
  pair: TokenPair,
): Promise<'active' | 'inactive' | 'stale'> {
  const { realm, refreshToken } = candidate
  const passportId = passportIdOf(core, vault, realm, pair)
  const persist = async () => {
    // Checked on both sides of the write, so that a change while it runs also keeps the commit
    // from counting as done.
    session.check()
    await writePersistedAuthSession(pair.refreshToken, realm)
    session.check()
  }
  return core.lockStorage(async () => {
    // Waiting for the lock takes time, in which the session may have changed.
    if (!session.isCurrent()) return 'stale'
    try {
      if (passportId) {
        return await commitMobileRuntimeResourceSession({
          realm,
          pair,
          passportId,
          expectedRefreshToken: refreshToken,
          compatibilityRefreshTokens: refreshCandidates
            .filter((entry) => entry.realm === realm)
            .map((entry) => entry.refreshToken),
          validateBeforeWrite: session.check,
          afterPersist: persist,
        })
      }
      // Without a passport id only the persisted session is written, and only if the vault names
      // no active account or this very one.
      const isOther =
        vault.activeAccountKey !== null && vault.activeAccountKey !== accountVaultKey(realm, pair.membership.id)
      if (isOther) return 'inactive'
      await persist()
      return 'active'
    } catch (error) {
      // Being overtaken is an outcome rather than a failure: as 'stale' it lets the caller keep
      // the rotated token.
      if (errorCode(error) === 'AUTH_FLOW_SUPERSEDED') return 'stale'
      throw error
    }
  })
}

async function takeRefreshedSession(
  core: SessionCore,
  session: OwnerToken,
  vault: MobileAccountVault,
  { realm }: AuthSessionRecord,
  pair: TokenPair,
  deviceId: string,
): Promise<string | null> {
  // Nothing below is awaited, so this one check covers the whole handover.
  if (!session.isCurrent()) return null
  activateMobileSessionRealm(realm)
  core.realm = realm
  const { accessToken, membership } = pair
  const user = mergeMembershipWithExisting(
    membership,
    core.current.user,
    passportIdOf(core, vault, realm, pair) || null,
  )
  const { user: before, accountGeneration } = core.current
  // Another window has changed the account: nothing of the last one may stay on the screens of this one.
  const isOther = before !== null && before.id !== user.id
  // A different user raises the generation, say from 4 to 5; the same user, or the first one
  // shown, leaves it at 4.
  core.holdUser(user, {
    ...{ accessToken, restorePending: false },
    accountGeneration: isOther ? accountGeneration + 1 : accountGeneration,
  })
  void reloadSavedAccounts(core)
  core.ports.afterSignIn({ accessToken, deviceId, user, isCurrent: session.isCurrent })
  return accessToken
}

/** The service refused what was stored: the account's credential goes, and the session with it. */
async function endRefusedSession(
  core: SessionCore,
  session: OwnerToken,
  vault: MobileAccountVault,
  rejected: readonly string[],
): Promise<null> {
  const active = vault.activeAccountKey === null ? undefined : vault.resources[vault.activeAccountKey]
  // A refusal of some other candidate does not cost the active account its saved credential.
  if (vault.activeAccountKey !== null && active && rejected.includes(active.refreshToken)) {
    try {
      const removal = await removeMobileResourceSessionIfCurrent({
        accountKey: vault.activeAccountKey,
        expectedRefreshToken: active.refreshToken,
        validateBeforeWrite: session.check,
      })
      // The vault no longer held the refused token as expected, so the session is not ended on the
      // strength of that refusal.
      if (removal !== 'removed') return null
    } catch (error) {
      if (!session.isCurrent()) return null
      throw error
    }
    void reloadSavedAccounts(core)
  }
  if (session.isCurrent()) await loseSession(core)
  return null
}
