import type { OwnerToken } from '@/lib/owner-guard'
import type { AuthRealm } from '../account-key'
import { reloadSavedAccounts } from '../accounts/vault/saved-accounts'
import { getMobileAuthOwner, invalidateMobileAuthOwnerForSwitch, setMobileAuthOwner } from '../auth-owner'
import { mergeMembershipWithExisting } from '../mobile-user'
import type { TokenPair } from '../service/auth-schemas'
import { activateMobileSessionRealm, loadMobileEndpointsForRealm } from '../session-realm'
import {
  readPersistedAuthSessionRaw,
  restorePersistedAuthSessionRaw,
  writePersistedAuthSession,
} from './persisted-session'
import type { SessionCore, SessionState } from './session-core'

interface SessionCommit {
  realm: AuthRealm
  pair: TokenPair
  passportId: string
  /** The sign-in or switch that this belongs to; fails when it was given up. */
  flow: OwnerToken
  /** Writes the vault, then calls `afterPersist`; a failure of either leaves the vault as it was. */
  writeVault(afterPersist: () => Promise<void>): Promise<unknown>
  /** What else changes in the same moment as the user. */
  patch?: Partial<SessionState>
}

/**
 * Makes an account the signed-in one: credentials first, then everything that the app sees, in one step. When anything
 * fails, the earlier account is back with its credentials.
 */
export async function commitSession(core: SessionCore, commit: SessionCommit): Promise<void> {
  const { realm, pair, flow } = commit
  await loadMobileEndpointsForRealm(realm)
  flow.check()
  const { user } = core.current
  const isSwitch = user !== null && (core.realm !== realm || user.id !== pair.membership.id)
  const session = core.nextSession()
  const check = () => {
    session.check()
    flow.check()
  }

  await core.lockStorage(async () => {
    check()
    const earlierSession = await readPersistedAuthSessionRaw()
    check()
    if (isSwitch) invalidateMobileAuthOwnerForSwitch()
    try {
      await commit.writeVault(async () => {
        await writePersistedAuthSession(pair.refreshToken, realm)
        check()
        applySession(core, commit)
      })
    } catch (error) {
      await restorePersistedAuthSessionRaw(earlierSession).catch(() => undefined)
      // An earlier switch may have left the owner open too. While another account is being added, it stays so.
      if (session.isCurrent() && !core.current.addingAccount && getMobileAuthOwner().switching) restoreOwner(core)
      throw error
    }
  })

  void reloadSavedAccounts(core)
  const { deviceId, user: signedIn } = core.current
  if (deviceId && signedIn && session.isCurrent()) {
    const { accessToken } = pair
    core.ports.afterSignIn({ accessToken, deviceId, user: signedIn, isCurrent: session.isCurrent })
  }
}

function applySession(core: SessionCore, { realm, pair, passportId, patch }: SessionCommit): void {
  activateMobileSessionRealm(realm)
  core.realm = realm
  core.login = {}
  core.holdUser(mergeMembershipWithExisting(pair.membership, core.current.user, passportId || null), {
    ...patch,
    accessToken: pair.accessToken,
    addingAccount: false,
    restorePending: false,
    accountGeneration: core.current.accountGeneration + 1,
  })
}

function restoreOwner(core: SessionCore): void {
  activateMobileSessionRealm(core.realm)
  setMobileAuthOwner(core.current.user?.id ?? null, core.realm)
  core.update({ accountGeneration: core.current.accountGeneration + 1 })
}
