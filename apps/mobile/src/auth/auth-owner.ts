import { createStore, type ReadableStore } from '@/lib/store'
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

const owner = createStore<MobileAuthOwner>(Object.freeze({ accountId: '', accountKey: '', generation: 0 }))

/** For `useStore`. */
export const mobileAuthOwner: ReadableStore<MobileAuthOwner> = owner

export const getMobileAuthOwner = owner.get

export function isMobileAuthOwnerCurrent(captured: Pick<MobileAuthOwner, 'accountKey' | 'generation'>): boolean {
  const current = owner.get()
  return captured.generation === current.generation && captured.accountKey === current.accountKey
}

/** Keeps in memory what belongs to the account that is signed in: with another owner it begins anew. */
export function keptForOwner<Value>(create: () => Value): () => Value {
  let kept: { owner: MobileAuthOwner; value: Value } | null = null
  return () => {
    if (!kept || !isMobileAuthOwnerCurrent(kept.owner)) kept = { owner: owner.get(), value: create() }
    return kept.value
  }
}

/** The listener is called after each change, before the publishing call returns. Returns its own unsubscribe. */
export const subscribeMobileAuthOwner = owner.subscribe

export function setMobileAuthOwner(accountId: string | null, realm: AuthRealm = 'global'): void {
  publish(accountId, realm, false)
}

export function invalidateMobileAuthOwnerForSwitch(): void {
  publish(null, 'global', true)
}

function publish(id: string | null, realm: AuthRealm, switching: boolean): void {
  const accountId = id?.trim() ?? ''
  const accountKey = accountId && accountVaultKey(realm, accountId)
  const current = owner.get()
  if (accountKey === current.accountKey && switching === (current.switching ?? false)) return
  const generation = current.generation + 1
  owner.set(Object.freeze({ accountId, accountKey, generation, ...(switching && { switching: true as const }) }))
}
