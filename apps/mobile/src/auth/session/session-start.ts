import { log } from '@/lib/log'
import { accountVaultKey } from '../account-key'
import { type AuthSessionRecord, listMobileSavedAccounts } from '../accounts/vault/account-vault-record'
import { readMobileAccountVault } from '../accounts/vault/account-vault-store'
import { migrateExistingLoginAsConsented } from '../analytics/analytics-consent'
import { setMobileAuthOwner } from '../auth-owner'
import { ensureDeviceId } from '../device-id'
import type { MobileUser } from '../mobile-user'
import { activateMobileSessionRealm, loadMobileEndpointsForRealm } from '../session-realm'
import {
  adoptLegacyAuthSession,
  deleteCachedUserProfile,
  deleteLegacyRefreshToken,
  deletePersistedAuthSession,
  deleteRetiredItems,
  readAccountDeletionReceipt,
  readCachedUserProfile,
  readPersistedAuthSession,
  writeCachedUserProfile,
} from './persisted-session'
import type { SessionCore } from './session-core'
import { refreshSession } from './session-refresh'
import { awaitAuthStartupGate } from './startup-gate'

/** The longest that a slow network keeps the first screen back. */
const STARTUP_REFRESH_LIMIT_MS = 4_000

/** Brings back the session of the last run: first the user as known then, then a token to work with. */
export async function restoreSession(core: SessionCore): Promise<void> {
  core.update({ isBusy: true })
  try {
    await restore(core)
    core.update({ isBusy: false, initialized: true })
  } catch (error) {
    log('warn', 'auth', '[auth] initialize failed; normalized to signed-out', { error })
    core.update({ isBusy: false, initialized: true })
    if (core.disposed) return
    setMobileAuthOwner(null)
    core.update({ user: null })
  }
}

async function restore(core: SessionCore): Promise<void> {
  const [deviceId, vault, cached, receipt] = await Promise.all([
    ensureDeviceId(),
    readMobileAccountVault().catch(() => null),
    readCachedUserProfile(),
    readAccountDeletionReceipt(),
  ])
  if (core.current.addingAccount) return
  core.update({ deviceId, ...(vault && { savedAccounts: listMobileSavedAccounts(vault) }) })
  const session = await readSession(core, vault?.signedOutAt !== undefined)
  if (core.disposed) return
  if (receipt) {
    core.deletionReceiptRealm = receipt.realm
    core.update({ accountDeletionReceipt: receipt.receiptToken })
  }

  if (session && cached) {
    const accountKey = accountVaultKey(session.realm, cached.user.id)
    const belongs = vault?.activeAccountKey === accountKey && (cached.accountKey ?? accountKey) === accountKey
    if (belongs) await showCachedUser(core, session, cached.user, accountKey, cached.accountKey === null)
  }
  if (!session) await deleteCachedUserProfile().catch(() => undefined)
  // Behind the user's name, for which everything waits.
  await deleteRetiredItems()
  if (core.disposed) return
  await awaitAuthStartupGate(refreshSession(core), STARTUP_REFRESH_LIMIT_MS, core.ports.clock).catch(() => null)
  if (core.disposed) return
  // A stored session is not given up because its user could not be shown from the store and the network was away.
  if (session && !core.current.user) core.update({ restorePending: true })
  if (core.current.user) await migrateExistingLoginAsConsented().catch(() => false)
}

/** The stored session. After signing out there is none, whatever is left in the store. */
async function readSession(core: SessionCore, isSignedOut: boolean): Promise<AuthSessionRecord | null> {
  if (!isSignedOut) return (await readPersistedAuthSession()) ?? (await adoptLegacyAuthSession())
  await core.lockStorage(deletePersistedAuthSession).catch(() => undefined)
  await deleteLegacyRefreshToken()
  return null
}

async function showCachedUser(
  core: SessionCore,
  { realm }: AuthSessionRecord,
  user: MobileUser,
  accountKey: string,
  isUnkeyed: boolean,
): Promise<void> {
  try {
    await loadMobileEndpointsForRealm(realm)
    if (core.disposed) return
    activateMobileSessionRealm(realm)
    core.realm = realm
    setMobileAuthOwner(user.id, realm)
    core.update({ user })
    if (isUnkeyed) await writeCachedUserProfile(user, accountKey)
  } catch {
    core.update({ restorePending: true })
  }
}
