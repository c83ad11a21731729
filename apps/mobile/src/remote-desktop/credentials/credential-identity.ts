import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { CodedError } from '@/lib/coded-error'
import { type RemoteCredentials, remoteCredentials } from '@/platform/device/remote-credentials'

/** Binds what the phone keeps for its computers to one account, so that no other one finds it. */
export function createCredentialIdentity(store: RemoteCredentials | null) {
  let reset: Promise<void> = Promise.resolve()
  return {
    reset(): void {
      reset = store?.reset() ?? Promise.resolve()
      // Whoever configures next hears of it.
      reset.catch(() => undefined)
    },
    async configureCredentialIdentity(accessToken: string, phoneId: string): Promise<void> {
      if (!store) return
      const owner = getMobileAuthOwner()
      const requireCurrent = () => {
        if (!isMobileAuthOwnerCurrent(owner)) throw new CodedError('CREDENTIAL_CANCELLED')
      }
      if (!owner.accountId) throw new CodedError('CREDENTIAL_INVALID_IDENTITY')
      await reset
      requireCurrent()
      await store.configure(getActiveMobileSessionRealm(), owner.accountId, phoneId, accessToken)
      requireCurrent()
    },
  }
}

export const credentialIdentity = createCredentialIdentity(remoteCredentials)
