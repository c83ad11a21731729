import { findNativeModule } from './native-module'

/** Keeps the passwords by which a phone unlocks computers; null in builds without it. */
export interface RemoteCredentials {
  /** Forgets whose passwords they are. */
  reset(): Promise<void>
  configure(realm: string, accountId: string, phoneId: string, accessToken: string): Promise<void>
}
export const remoteCredentials = findNativeModule<RemoteCredentials>('ZephynRemoteCredentials')
