import { utf8 } from '../encodings.ts'
import { type KeyPair, keyPairOf, NoiseHandshake } from './noise.ts'

/** For the holder of a key alone. `purpose` keeps a message of one use from being read in another. */
export function sealFor(
  peer: Uint8Array,
  purpose: string,
  text: Uint8Array,
  randomBytes: (length: number) => Uint8Array,
): Uint8Array {
  const ephemeral = keyPairOf(randomBytes(32))
  return new NoiseHandshake({ pattern: 'N', isCaller: true, prologue: utf8(purpose), peer, ephemeral }).write(text)
}

/** Null when the message is not for this key and purpose, or was altered. */
export function unsealWith(own: KeyPair, purpose: string, sealed: Uint8Array): Uint8Array | null {
  return new NoiseHandshake({ pattern: 'N', isCaller: false, prologue: utf8(purpose), own }).tryRead(sealed)
}
