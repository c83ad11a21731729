/*
 * Stretches one 32-byte seed and a context string into a device's separate secrets with
 * HKDF-SHA256, one label for each purpose. The same seed, context and label give the same key
 * again, so changing any of them changes the device's identity for its peers.
 */
import { ed25519 } from '@noble/curves/ed25519.js'
import { hkdf } from '@noble/hashes/hkdf.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { SKEIN_LABELS } from '../../skein.ts'
import { fromBase64Url, utf8 } from '../encodings.ts'
import { SkeinError } from '../skein-error.ts'
import type { SkeinEngineConfig } from './engine-types.ts'
import { type KeyPair, keyPairOf } from './noise.ts'

const KEY_BYTES = 32
/**
 * A label separates keys that share a seed: editing it replaces the key pair derived under it.
 */
const TRANSPORT_LABEL = 'zephyn-skein-device-transport-v2'
const NOTIFICATION_LABEL = 'zephyn-skein-device-notifications-v2'

type KeySource = Pick<SkeinEngineConfig, 'seed' | 'context' | 'legacySigning'>

function derive({ seed, context }: KeySource, label: string): Uint8Array {
  const bytes = fromBase64Url(seed)
  if (bytes.length !== KEY_BYTES) throw new SkeinError('INVALID_SEED')
  return hkdf(sha256, bytes, utf8(context), utf8(label), KEY_BYTES)
}

/** The Ed25519 seed by which a device signs. */
export function deviceSigningSeed(source: KeySource): Uint8Array {
  // Derived even where the legacy branch discards it, because derive is what rejects a seed that
  // isn't 32 bytes long.
  const derived = derive(source, SKEIN_LABELS.deviceSigning)
  return source.legacySigning ? fromBase64Url(source.seed) : derived
}
export const deviceTransportKeys = (source: KeySource): KeyPair => keyPairOf(derive(source, TRANSPORT_LABEL))
/** A key of its own: whoever opens notifications need not hold the others. */
export const deviceNotificationKeys = (source: KeySource): KeyPair => keyPairOf(derive(source, NOTIFICATION_LABEL))
export const signingKeyOf = (seed: Uint8Array): Uint8Array => ed25519.getPublicKey(seed)
