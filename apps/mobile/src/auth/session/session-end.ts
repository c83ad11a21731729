import { withDeadline } from '@/lib/abort'
import { log } from '@/lib/log'
import type { AuthRealm } from '../account-key'
import { deactivateMobileSavedAccount } from '../accounts/vault/account-vault'
import type { MobileAccountVault } from '../accounts/vault/account-vault-record'
import { clearMobileLoginCredentialsForLogout, readMobileAccountVault } from '../accounts/vault/account-vault-store'
import { reloadSavedAccounts } from '../accounts/vault/saved-accounts'
import { setMobileAuthOwner } from '../auth-owner'
import { BUILD_AUTH_REGION } from '../build-config'
import { clearPendingOAuth } from '../login/flow/pending-oauth'
import { resetMobileSessionRealm } from '../session-realm'
import {
  deleteAccountDeletionReceipt,
  deleteCachedUserProfile,
  deleteLegacyRefreshToken,
  deletePersistedAuthSession,
  deleteRetiredItems,
  readPersistedAuthSessionRaw,
  restorePersistedAuthSessionRaw,
} from './persisted-session'
import type { SessionCore } from './session-core'
import { refreshAccountToken } from './token-refresh'

/** How long the account's last signed requests may hold the sign-out up. */
const RELEASE_LIMIT_MS = 2_000

function abandonLoginFlow(core: SessionCore): void {
  core.browserAbandoned = true
  core.currentAction = null
  core.nextFlow()
  core.update({ isBusy: false })
}

interface SessionEnd {
  persistedAuthAlreadyCleared?: boolean
  /** The user leaves on purpose, with every saved account and all that was written and not sent. */
  isSignOut?: boolean
}

/**
 * Returns the phone to the signed-out state and clears what belonged to the account. The vault keeps its saved
 * accounts; whoever ends an account for good changes the vault first.
 */
export async function endLocalSession(
  core: SessionCore,
  { persistedAuthAlreadyCleared = false, isSignOut = false }: SessionEnd = {},
): Promise<void> {
  abandonLoginFlow(core)
  const { accountKey } = core
  const ending = { accessToken: core.current.accessToken, realm: core.realm }
  core.nextSession()
  // Only while the account is still the owner can its requests be signed.
  await withDeadline(core.ports.releaseAccount(ending), RELEASE_LIMIT_MS, core.ports.clock).catch(() => undefined)
  // Only a finished sign-in outlives the end: one that has just begun would leave a user without credentials.
  const hasSignedInAnew = core.current.user !== null && core.current.accessToken !== ending.accessToken
  if (hasSignedInAnew) return

  core.nextSession()
  core.login = {}
  core.providers = null
  core.realm = BUILD_AUTH_REGION
  resetMobileSessionRealm()
  setMobileAuthOwner(null)
  core.update({
    user: null,
    accessToken: null,
    loginState: null,
    accountDeletionRestored: false,
    addingAccount: false,
    restorePending: false,
    accountGeneration: core.current.accountGeneration + 1,
    ...(isSignOut && { savedAccounts: [] }),
  })

  // Started before anything is waited for, so that none of them can hit a sign-in that the user begins meanwhile.
  await Promise.allSettled([
    persistedAuthAlreadyCleared || core.lockStorage(deletePersistedAuthSession),
    clearPendingOAuth(),
    deleteCachedUserProfile(),
    deleteLegacyRefreshToken(),
    deleteRetiredItems(),
    core.ports.clearAccountData(accountKey),
    isSignOut && core.ports.clearDrafts?.(),
  ])
}

/** The service no longer accepts the account. It stays saved, but no start may sign it in again by itself. */
export async function loseSession(core: SessionCore, reason?: 'ACCOUNT_UNAVAILABLE'): Promise<void> {
  log('info', 'auth', 'session lost', { reason: reason ?? 'refused' })
  const deactivated = deactivateMobileSavedAccount().catch(() => undefined)
  await endLocalSession(core)
  await deactivated
  await reloadSavedAccounts(core)
  // Last, since the end of a session clears what the sign-in screen shows.
  if (!core.current.user) core.update({ authError: reason ?? 'UNAUTHENTICATED' })
}

/** Signs out of every saved account, here and at the service. */
export async function logout(core: SessionCore): Promise<void> {
  abandonLoginFlow(core)
  core.nextSession()
  const { accessToken, deviceId } = core.current
  const { realm } = core
  const vault = await readMobileAccountVault().catch(() => null)
  await core.lockStorage(() =>
    clearMobileLoginCredentialsForLogout({
      readSessionRaw: readPersistedAuthSessionRaw,
      clearSession: deletePersistedAuthSession,
      restoreSessionRaw: restorePersistedAuthSessionRaw,
      clearReceipt: async () => {
        await deleteAccountDeletionReceipt()
        core.update({ accountDeletionReceipt: null })
      },
    }),
  )
  await endLocalSession(core, { persistedAuthAlreadyCleared: true, isSignOut: true })
  if (deviceId) await logoutAtService(core, deviceId, vault, accessToken, realm)
}

async function logoutAtService(
  core: SessionCore,
  deviceId: string,
  vault: MobileAccountVault | null,
  accessToken: string | null,
  realm: AuthRealm,
): Promise<void> {
  const clientFor = (target: AuthRealm) => core.clientFor(target, deviceId)
  await Promise.allSettled([
    accessToken && clientFor(realm).then((client) => client.logout(accessToken)),
    ...Object.values(vault?.resources ?? {}).map(async (resource) => {
      const client = await clientFor(resource.realm)
      const pair = await refreshAccountToken(client, resource.realm, resource.refreshToken)
      await client.logout(pair.accessToken)
    }),
    ...Object.values(vault?.passports ?? {}).map(async (passport) => {
      const client = await clientFor(passport.realm)
      const pair = await client.refreshAccount(passport.accountRefreshToken)
      await client.logoutAccount(pair.accountToken)
    }),
  ])
}
