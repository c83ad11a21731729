import { encodeBase64Url, utf8Bytes } from 'tamber-shared/base64url'
import type { RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { joinPayload } from 'tamber-shared/skein'
import type { MobileAuthOwner } from '@/auth/auth-owner'
import { mobileRelayAuthCrypto } from '@/device-link/client/self-hosted/relay-auth-crypto'
import { askUnsigned } from '@/device-link/skein/identity/service-post'
import { MobileSkeinEngine, type MobileSkeinEngineInstance } from '@/device-link/skein/skein-engine'
import { asRecord } from '@/lib/read-record'
import { randomUuid } from '@/platform/device/crypto'

const MAX_NAME = 64

export interface Joining {
  owner: MobileAuthOwner
  link: RelayJoinLink
  deviceId: string
  /** Of the relay's signing key: in the relay's own network the phone signs with the same one. */
  seed: string
  /** The phone's. */
  name: string
  signal: AbortSignal
}

/** One question to the peer network's door at the relay; any answer counts. */
export async function postSkein(baseUrl: string, path: string, body: object, signal?: AbortSignal) {
  const url = `${baseUrl}/api/skein${path}`
  const { status, answer } = await askUnsigned(url, body, { signal, mayBePlain: true })
  return { status, value: asRecord(answer) }
}

/** Signed by the phone's key, and proven to come from whoever holds the link. */
export async function signJoinRequest(
  engine: MobileSkeinEngineInstance,
  { link, deviceId, name }: Joining,
  networkId: string,
  emptyName: string,
) {
  const { signingKey, transportKey } = engine.identity
  const request = {
    ...{ requestId: randomUuid(), joinCode: link.skeinCode as string, networkId, deviceId },
    ...{ name: name.trim().slice(0, MAX_NAME) || emptyName, signingKey, transportKey },
  }
  const text = joinPayload(request)
  const signature = await engine.sign(text)
  const proof = mobileRelayAuthCrypto.hmacSha256(utf8Bytes(link.pairSecret), utf8Bytes(text))
  return { ...request, signature, pairingProof: encodeBase64Url(proof) }
}

export const openEngine = ({ seed, deviceId }: Joining, relayId: string, guard: () => void) =>
  MobileSkeinEngine.create({ seed, context: relayId, deviceId, legacySigning: true, udp: false }, guard)
