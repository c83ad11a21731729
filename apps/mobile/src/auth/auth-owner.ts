import { Listeners } from '@/lib/listeners'
import { type AuthRealm, accountVaultKey } from './account-key'

/**
 * Who is signed in, for all work that belongs to one account: capture the record when the work starts, and ask
 * `isMobileAuthOwnerCurrent` after each wait and before each request.
 */
export interface MobileAuthOwner {
  /** Empty when nobody is signed in. */
  readonly accountId: string
  readonly accountKey: string
  /** One more at every change, so that the same account signed in again is a new owner. */
  readonly generation: number
  /** Nobody is signed in because another account is about to be. */
  readonly switching?: true
}

let current: MobileAuthOwner = Object.freeze({ accountId: '', accountKey: '', generation: 0 })
const listeners = new Listeners()

export function getMobileAuthOwner(): MobileAuthOwner {
  return current
}

export function isMobileAuthOwnerCurrent(captured: Pick<MobileAuthOwner, 'accountKey' | 'generation'>): boolean {
  return captured.generation === current.generation && captured.accountKey === current.accountKey
}

/** The listener is called after each change, before the publishing call returns. Returns its own unsubscribe. */
export function subscribeMobileAuthOwner(listener: () => void): () => void {
  return listeners.add(listener)
}

export function setMobileAuthOwner(accountId: string | null, realm: AuthRealm = 'global'): void {
  publish(accountId, realm, false)
}

export function invalidateMobileAuthOwnerForSwitch(): void {
  publish(null, 'global', true)
}

function publish(id: string | null, realm: AuthRealm, switching: boolean): void {
  const accountId = id?.trim() ?? ''
  const accountKey = accountId && accountVaultKey(realm, accountId)
  if (accountKey === current.accountKey && switching === (current.switching ?? false)) return
  const generation = current.generation + 1
  current = Object.freeze({ accountId, accountKey, generation, ...(switching && { switching: true as const }) })
  listeners.emit()
}
