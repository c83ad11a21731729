/*
 * Moves the app between saved accounts, updates what the vault knows of them, and starts, resumes
 * or cancels the adding of one more. A switch waits in a queue, obtains a token pair from the
 * account's own refresh token or else through its passport, and hands it to commitSession, which
 * makes the account the signed-in one. Work that was overtaken is noticed by the generations in
 * the core, so the checks after a wait belong to the logic. While an account is being added, the
 * present user stays in the state, and a cancel returns to that user.
 */
import type { OwnerToken } from '@/lib/owner-guard'
import { accountVaultKey } from '../account-key'
import {
  commitMobileSavedAccountActivation,
  rememberMobileResourceSession,
  removeMobileResourceSessionIfCurrent,
  replaceMobilePassportSessionIfCurrent,
} from '../accounts/vault/account-vault'
import type {
  MobileAccountVault,
  MobilePassportSession,
  MobileResourceSession,
} from '../accounts/vault/account-vault-record'
import { readMobileAccountVault } from '../accounts/vault/account-vault-store'
import { reloadSavedAccounts } from '../accounts/vault/saved-accounts'
import { getMobileAuthOwner, invalidateMobileAuthOwnerForSwitch, setMobileAuthOwner } from '../auth-owner'
import { clearPendingOAuth, readPendingOAuth } from '../login/flow/pending-oauth'
import { authCodeError, authErrorCode } from '../service/auth-api-error'
import type { TokenPair } from '../service/auth-schemas'
import { isDefinitivePassportSessionError, isDeviceMismatch, isRejectedRefresh } from '../service/refusal-codes'
import { activateMobileSessionRealm } from '../session-realm'
import { commitSession } from './session-commit'
import type { SessionCore } from './session-core'
import { refreshSession } from './session-refresh'
import { keepRotatedToken, refreshAccountToken, refreshMobilePassportSingleFlight } from './token-refresh'

/** Brings the saved accounts up to date with the service, one person after the other. */
export async function syncSavedAccounts(core: SessionCore): Promise<void> {
  // The session is only captured, so a sync gives way to a new session but does not end the
  // present one. The sync generation is advanced, so that of two overlapping syncs the later one
  // ends the loading state.
  const session = core.captureSession()
  const sync = core.syncs.next()
  core.update({ accountsLoading: true, accountsError: null })
  try {
    await refreshSession(core).catch(() => undefined)
    const vault = await readMobileAccountVault()
    let firstError: string | null = null
    for (const passport of Object.values(vault.passports)) {
      try {
        await syncPassport(core, passport, session)
      } catch (error) {
        if (!session.isCurrent()) return
        // One failing passport does not stop the others. If the first is definitively refused, the
        // second fails with NETWORK_ERROR and the third with REQUEST_TIMEOUT, NETWORK_ERROR is
        // reported.
        if (!isDefinitivePassportSessionError(error)) firstError ??= authErrorCode(error)
      }
      if (!session.isCurrent()) return
    }
    await reloadSavedAccounts(core)
    core.update({ accountsError: firstError })
  } catch (error) {
    if (session.isCurrent()) core.update({ accountsError: authErrorCode(error) })
  } finally {
    // Also when another session took over: nobody else ends the progress that this call began.
    if (sync.isCurrent()) core.update({ accountsLoading: false })
  }
}

async function syncPassport(
  core: SessionCore,
  { realm, passportId }: MobilePassportSession,
  session: OwnerToken,
): Promise<void> {
  const client = await core.clientFor(realm)
  const { accountToken, accountRefreshToken } = await refreshMobilePassportSingleFlight(client, realm, passportId)
  session.check()
  const memberships = await client.getAccountMemberships(accountToken)
  session.check()
  // Expected and new refresh token are the same value, so this call brings new memberships and no
  // new credential.
  await replaceMobilePassportSessionIfCurrent({
    realm,
    passportId,
    expectedAccountRefreshToken: accountRefreshToken,
    accountRefreshToken,
    memberships,
  })
}

/** Signs a saved account in. Of several calls the last one decides; the earlier ones fail with "AUTH_FLOW_SUPERSEDED". */
export function switchAccount(core: SessionCore, accountKey: string): Promise<void> {
  // The turn is taken at the call, not when the queue reaches it. With calls for A, B and C in
  // quick succession, A fails at its next check, B at its first, and C goes through.
  const turn = core.switches.next(() => authCodeError('AUTH_FLOW_SUPERSEDED'))
  return core.queueSwitch(async () => {
    turn.check()
    // An account counts as held only with a user, a token and a settled owner. Choosing the same
    // account after a half-finished switch therefore does the full work again.
    const isHeld = core.current.user && core.current.accessToken && !getMobileAuthOwner().switching
    if (isHeld && core.accountKey === accountKey) return
    await performSwitch(core, accountKey, turn)
  })
}

async function performSwitch(core: SessionCore, accountKey: string, turn: OwnerToken): Promise<void> {
  const flow = core.captureFlow()
  // A switch can be overtaken by a later switch or by a new sign-in flow, such as the one
  // beginAddAccount starts, so both are tested.
  const guard = {
    ...turn,
    isCurrent: () => turn.isCurrent() && flow.isCurrent(),
    check: () => {
      turn.check()
      flow.check()
    },
  }
  const vault = await readMobileAccountVault()
  const resource = vault.resources[accountKey]
  const listed = findPassport(vault, accountKey)
  const realm = resource?.realm ?? listed?.passport.realm
  if (!realm) throw authCodeError('SAVED_ACCOUNT_NOT_FOUND')
  // A missing or refused credential of the account gives null and leads to the passport. Other
  // failures are thrown and end the switch.
  const pair =
    (resource && (await refreshSavedAccount(core, accountKey, resource))) ??
    (await openPassportAccount(core, listed, guard))
  guard.check()
  await commitSession(core, {
    realm,
    pair,
    passportId: pair.membership.passportId || (resource?.metadata ?? listed?.passport)?.passportId || '',
    flow: guard,
    writeVault: (afterPersist) => commitMobileSavedAccountActivation(accountKey, afterPersist),
  })
}

/** A new session of a saved account; null when the service refuses its credential, which then goes. */
async function refreshSavedAccount(
  core: SessionCore,
  accountKey: string,
  resource: MobileResourceSession,
): Promise<TokenPair | null> {
  const { realm, refreshToken } = resource
  const client = await core.clientFor(realm)
  try {
    const pair = await refreshAccountToken(client, realm, refreshToken)
    // Stored before the caller checks its guard: the service may no longer accept the old refresh
    // token, so an abandoned switch must not lose the new one.
    await keepRotatedToken(realm, refreshToken, pair)
    return pair
  } catch (error) {
    // A network failure or a device mismatch says nothing final about the credential, which
    // therefore stays.
    if (!isRejectedRefresh(error) || isDeviceMismatch(error)) throw error
    // The expected token protects a newer credential that another refresh may have stored
    // meanwhile.
    await removeMobileResourceSessionIfCurrent({ accountKey, expectedRefreshToken: refreshToken })
    void reloadSavedAccounts(core)
    return null
  }
}

function findPassport(vault: MobileAccountVault, accountKey: string) {
  for (const passport of Object.values(vault.passports)) {
    const entry = passport.memberships.find((each) => accountVaultKey(passport.realm, each.membershipId) === accountKey)
    if (entry) return { passport, membershipId: entry.membershipId }
  }
  return null
}

/** Opens an account through the person's own sign-in, and saves it. */
async function openPassportAccount(
  core: SessionCore,
  listed: ReturnType<typeof findPassport>,
  guard: OwnerToken,
): Promise<TokenPair> {
  if (!listed) throw authCodeError('SAVED_ACCOUNT_REAUTH_REQUIRED')
  const { realm, passportId } = listed.passport
  const client = await core.clientFor(realm)
  const { accountToken } = await refreshMobilePassportSingleFlight(client, realm, passportId)
  // Checked before the exchange, so that an overtaken switch opens no further session at the
  // service.
  guard.check()
  const pair = await client.exchangeAccountMembership(accountToken, listed.membershipId)
  await rememberMobileResourceSession(pair, realm, passportId, false, guard.check)
  return pair
}

/** The sign-in that follows adds an account; nothing of the present one runs on meanwhile. */
export function beginAddAccount(core: SessionCore): void {
  // A repeated call must not reset a sign-in that is already under way.
  if (core.current.addingAccount) return
  // Advancing both generations makes running refreshes, commits and sign-in steps of the present
  // account give up.
  core.nextSession()
  core.nextFlow()
  core.login = {}
  core.update({ addingAccount: true, loginState: null, authError: null, isBusy: false })
  invalidateMobileAuthOwnerForSwitch()
}

/** Takes up the adding of an account whose browser sign-in comes back to a new run of the app. */
export async function resumeAddingAccount(core: SessionCore): Promise<void> {
  // A pending sign-in that cannot be read counts as none. Without a signed-in user there is no
  // account to add to, so it is left to the ordinary sign-in.
  const pending = await readPendingOAuth(core.ports.clock.now()).catch(() => null)
  if (pending?.additionalAccount && core.current.user) beginAddAccount(core)
}

/** Back to the present account, unless the new one has taken its place. Callers that come while a cancel runs share it. */
export function cancelAddAccount(core: SessionCore): Promise<void> {
  if (!core.current.addingAccount && !core.cancelInFlight) return Promise.resolve()
  core.cancelInFlight ??= runCancel(core).finally(() => {
    core.cancelInFlight = null
  })
  return core.cancelInFlight
}

async function runCancel(core: SessionCore): Promise<void> {
  // Set before the first wait, so that no browser answer can complete the sign-in while the cancel
  // runs.
  core.browserAbandoned = true
  core.currentAction = null
  const flow = core.nextFlow()
  core.update({ isBusy: true })
  try {
    // This record has to go first: if it stayed, resumeAddingAccount would take up the cancelled
    // sign-in at the next run. When clearing fails, the app therefore stays in the adding state
    // and shows the error.
    await clearPendingOAuth()
  } catch (error) {
    const code = authErrorCode(error)
    if (flow.isCurrent())
      core.update({ loginState: { step: 'error', code, recoverTo: 'identifier' }, authError: code, isBusy: false })
    throw error
  }
  // A flow that began during the wait now owns the state, so nothing is put back.
  if (!flow.isCurrent()) return
  core.login = {}
  const { user } = core.current
  if (user) activateMobileSessionRealm(core.realm)
  core.update({ addingAccount: false, loginState: null, authError: null, isBusy: false })
  // Ends the open owner that beginAddAccount left, once the realm and the state are those of the
  // present account again.
  setMobileAuthOwner(user?.id ?? null, core.realm)
}
