import { type AuthRealm, isAuthRealm } from '@/auth/account-key'
import { asRecord, parseJson, readText } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { keyValueStore } from '@/platform/storage/key-value-store'

/** Each realm with the account that it is about; empty where an earlier version has not noted whose it was. */
type Realms = Partial<Record<AuthRealm, string>>

/** In which realms something is to be remembered, across restarts. */
export interface RealmSet {
  has(realm: AuthRealm): Promise<boolean>
  accountOf(realm: AuthRealm): Promise<string | null>
  add(realm: AuthRealm, accountKey: string): Promise<void>
  remove(realm: AuthRealm): Promise<void>
}

function createRealmSet(key: string): RealmSet {
  const inOrder = createSerialQueue()
  const read = async (asked: AuthRealm): Promise<Realms> => {
    const text = await keyValueStore.getItem(key).catch(() => null)
    if (text === '1') return { [asked]: '' }
    const record = asRecord(parseJson(text ?? ''))
    if (record?.version !== 1 || !Array.isArray(record.realms)) return {}
    const accounts = asRecord(record.accounts)
    return Object.fromEntries(
      record.realms.filter(isAuthRealm).map((realm) => [realm, readText(accounts?.[realm]) ?? '']),
    )
  }
  const change = (realm: AuthRealm, accountKey: string | undefined) =>
    inOrder(async () => {
      const { [realm]: _before, ...others } = await read(realm)
      const accounts: Realms = accountKey === undefined ? others : { ...others, [realm]: accountKey }
      const realms = (['cn', 'global'] as const).filter((candidate) => candidate in accounts)
      if (realms.length === 0) await keyValueStore.removeItem(key)
      else await keyValueStore.setItem(key, JSON.stringify({ version: 1, realms, accounts }))
    })
  return {
    has: async (realm) => realm in (await read(realm)),
    accountOf: async (realm) => (await read(realm))[realm] || null,
    add: change,
    remove: (realm) => change(realm, undefined),
  }
}

/** Where a registration of this device may stand. */
export const registeredRealms = createRealmSet('zephyn.push.registered')
/** Where one still has to be taken away. */
export const pendingRemovals = createRealmSet('zephyn.push.pendingUnregister')
