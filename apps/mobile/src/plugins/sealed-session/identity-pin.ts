/*
 * Stores the first public key seen for a computer and refuses a different one later. Calls for the
 * same computer wait for one another, so two of them cannot both find nothing stored and each
 * write a key.
 */
import { digestOf } from 'tamber-shared/digest'
import type { PluginOauthPeerIdentity } from 'tamber-shared/plugin-channel/greeting'
import { CodedError } from '@/lib/coded-error'

export interface IdentityStore {
  get(key: string): Promise<string | null>
  set(key: string, value: string): Promise<void>
}
const working = new Map<string, Promise<void>>()

/** The first key under which a computer shows itself is the one that it must keep. */
export async function pinMobilePluginIdentity(
  store: IdentityStore,
  { realm, membershipId, deviceId, publicKey }: PluginOauthPeerIdentity,
  phoneId: string,
  check: () => void,
): Promise<void> {
  // As a JSON array the parts stay apart: `ab`, `c` and `a`, `bc` give different keys.
  const owner = JSON.stringify([realm, membershipId, phoneId, deviceId])
  const key = `zephyn.pluginOauthIdentity.v1.${digestOf(owner)}`
  const pin = async () => {
    check()
    const known = await store.get(key)
    check()
    if (known === publicKey) return
    if (known !== null) throw new CodedError('PLUGIN_AUTHORIZATION_IDENTITY_CHANGED')
    await store.set(key, publicKey)
    check()
  }
  // A failed turn still fails for its own caller, but does not stop the next in line.
  const turn = (working.get(key) ?? Promise.resolve()).catch(() => undefined).then(pin)
  working.set(key, turn)
  try {
    await turn
  } finally {
    // Only the last in line clears the entry; an earlier one would cut off those who wait behind
    // it.
    if (working.get(key) === turn) working.delete(key)
  }
}
