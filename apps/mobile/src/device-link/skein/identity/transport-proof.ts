import { ed25519 } from '@noble/curves/ed25519.js'
import { transportModePayload } from 'tamber-shared/skein'
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import { fromBase64Url, toBase64Url, utf8 } from 'tamber-shared/skein/encodings'
import { deviceSigningSeed } from 'tamber-shared/skein/engine/keys'
import { isSignedBy } from 'tamber-shared/skein/signatures'
import { getActiveSelfHostedRelay } from '@/auth/self-hosted-relay'
import { getOfficialSkeinApiBaseUrl } from '@/auth/session-realm'
import { asRecord } from '@/lib/read-record'
import { MobileSkeinEngine } from '../skein-engine'
import { getMobileSkeinPreferences } from '../skein-preferences'
import { currentMobileSkeinIdentity, currentMobileSkeinModeIdentity } from './identity'

const VERSION = 2
const MAX_AGE_MS = 90_000

/** A device's word, for one link request, on whether it uses the peer network. */
export interface SkeinTransportProof {
  v: 2
  deviceId: string
  /** The device that is asked for the link. */
  to: string
  requestId: string
  enabled: boolean
  at: number
  signature: string
}

function signingKey(): { seed: Uint8Array; deviceId: string } | null {
  const relay = getActiveSelfHostedRelay()
  if (relay) {
    const { signing } = relay
    return signing?.skein ? { seed: fromBase64Url(signing.seed), deviceId: signing.deviceId } : null
  }
  const identity = currentMobileSkeinIdentity()
  if (identity) return { seed: deviceSigningSeed(identity), deviceId: identity.api.identity.deviceId }
  const mode = currentMobileSkeinModeIdentity()
  return mode && { seed: deviceSigningSeed(mode), deviceId: mode.deviceId }
}

function isEnabled(): boolean {
  const { ready, enabled } = getMobileSkeinPreferences()
  const relay = getActiveSelfHostedRelay()
  // While the relay's owner hasn't let the phone in, computers must go on answering over the plain relay.
  const hasNetwork = relay ? !!relay.signing?.skein?.certificate : getOfficialSkeinApiBaseUrl() !== ''
  return ready && enabled && MobileSkeinEngine.available() && hasNetwork
}

/** Signed at once: the envelope that carries it is being written. Nothing when the phone has no such identity. */
export function mobileSkeinTransportProof(to: string, requestId: string): SkeinTransportProof | undefined {
  let seed: Uint8Array | undefined
  try {
    const key = signingKey()
    if (!key) return
    seed = key.seed
    const proof = { v: VERSION, deviceId: key.deviceId, to, requestId, enabled: isEnabled(), at: Date.now() } as const
    return { ...proof, signature: toBase64Url(ed25519.sign(utf8(transportModePayload(proof)), seed)) }
  } catch {
    return
  } finally {
    seed?.fill(0)
  }
}

/** Whether the proof is the word of the certificate's device for this request, and new. */
export function verifyMobileSkeinModeProof(
  { deviceId, signingKey }: SkeinCertificate,
  to: string,
  requestId: string,
  value: unknown,
): value is SkeinTransportProof {
  const proof = asRecord(value)
  if (!proof || Object.keys(proof).length !== 7 || proof.v !== VERSION) return false
  const { at, enabled } = proof
  if (proof.deviceId !== deviceId || proof.to !== to || proof.requestId !== requestId) return false
  if (typeof enabled !== 'boolean' || !Number.isSafeInteger(at)) return false
  if (Math.abs(Date.now() - (at as number)) > MAX_AGE_MS) return false
  return isSignedBy(signingKey, transportModePayload(proof as unknown as SkeinTransportProof), proof.signature)
}
