/*
 * Ties the credential identity to the account: configured when it begins, reset when it is
 * forgotten.
 */
import type { AccountFeature } from '@/auth/account-features'
import { credentialIdentity } from './credentials/credential-identity'

export const remoteDesktopOfAccount: AccountFeature = {
  begin: ({ accessToken, deviceId }) => credentialIdentity.configureCredentialIdentity(accessToken, deviceId),
  forget: [credentialIdentity.reset],
}
