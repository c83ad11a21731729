import { bytesToHex } from '@noble/hashes/utils.js'
import { utf8Bytes } from 'tamber-shared/base64url'
import type { PluginOauthPeerIdentity } from 'tamber-shared/plugin-channel/greeting'
import { CodedError } from '@/lib/coded-error'
import { sha256 } from '@/platform/device/crypto'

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
  const owner = utf8Bytes(JSON.stringify([realm, membershipId, phoneId, deviceId]))
  const key = `zephyn.pluginOauthIdentity.v1.${bytesToHex(sha256(owner))}`
  const pin = async () => {
    check()
    const known = await store.get(key)
    check()
    if (known === publicKey) return
    if (known !== null) throw new CodedError('PLUGIN_AUTHORIZATION_IDENTITY_CHANGED')
    await store.set(key, publicKey)
    check()
  }
  const turn = (working.get(key) ?? Promise.resolve()).catch(() => undefined).then(pin)
  working.set(key, turn)
  try {
    await turn
  } finally {
    if (working.get(key) === turn) working.delete(key)
  }
}
