import { hmac } from '@noble/hashes/hmac.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { concatBytes, utf8 } from '../encodings.ts'
import { ByteReader, ByteWriter } from './bytes.ts'
import { type KeyPair, keyPairOf, NoiseHandshake } from './noise.ts'
import { PacketCipher } from './packet-cipher.ts'

const PROLOGUE = utf8('zephyn-skein-connection-v2')
export const CALL = 1
export const ANSWER = 2
export const RESET = 4
const NUMBER_BYTES = 6
export const RESET_TOKEN_BYTES = 16

export interface HandshakeKeys {
  own: KeyPair
  randomBytes: (length: number) => Uint8Array
}
/** What both sides hold at the end. */
export interface Agreement {
  cipher: PacketCipher
  /** By which the other side knows the connection. */
  peerNumber: number
  /** With it the other side says that it no longer knows the connection. */
  peerResetToken: Uint8Array
}

export const randomNumber = (randomBytes: HandshakeKeys['randomBytes']): number =>
  new ByteReader(randomBytes(NUMBER_BYTES)).u48()

/** A device that started anew finds the tokens of its former connections again, and nobody else does. */
export function resetTokenOf({ own }: HandshakeKeys, number: number): Uint8Array {
  const text = new ByteWriter(NUMBER_BYTES).u48(number).written()
  const key = hmac(sha256, own.secret, utf8('zephyn-skein-reset-v2'))
  return hmac(sha256, key, text).slice(0, RESET_TOKEN_BYTES)
}

const start = ({ own, randomBytes }: HandshakeKeys, number: number, isCaller: boolean, peer?: Uint8Array) =>
  new NoiseHandshake({
    pattern: 'IK',
    isCaller,
    prologue: concatBytes([PROLOGUE, new ByteWriter(NUMBER_BYTES).u48(number).written()]),
    own,
    ...(peer && { peer }),
    ephemeral: keyPairOf(randomBytes(32)),
  })
/** Null when the other side, though it is the right one, says nothing sensible. */
const agree = (handshake: NoiseHandshake, payload: Uint8Array): Agreement | null => {
  if (payload.length !== NUMBER_BYTES + RESET_TOKEN_BYTES) return null
  const reader = new ByteReader(payload)
  return {
    cipher: new PacketCipher(handshake.split()),
    peerNumber: reader.u48(),
    peerResetToken: reader.bytes(RESET_TOKEN_BYTES),
  }
}
const introduce = (keys: HandshakeKeys, number: number) =>
  concatBytes([new ByteWriter(NUMBER_BYTES).u48(number).written(), resetTokenOf(keys, number)])

/** Calls the holder of a key. `number` is the caller's own for the connection. */
export function call(keys: HandshakeKeys, number: number, peer: Uint8Array) {
  const handshake = start(keys, number, true, peer)
  const message = handshake.write(introduce(keys, number))
  return {
    datagram: new ByteWriter(7 + message.length).u8(CALL).u48(number).bytes(message).written(),
    /** Null for an answer that is not from the holder of that key. */
    complete(message: Uint8Array): Agreement | null {
      const payload = handshake.tryRead(message)
      return payload && agree(handshake, payload)
    },
  }
}

/** Answers a caller that may come in; null for any other. */
export function answer(
  keys: HandshakeKeys,
  number: number,
  { callerNumber, message }: { callerNumber: number; message: Uint8Array },
  isAdmitted: (key: Uint8Array) => boolean,
): (Agreement & { peer: Uint8Array; datagram: Uint8Array }) | null {
  const handshake = start(keys, callerNumber, false)
  const payload = handshake.tryRead(message)
  const { peer } = handshake
  if (!payload || !peer || !isAdmitted(peer)) return null
  const reply = handshake.write(introduce(keys, number))
  const agreement = agree(handshake, payload)
  const datagram = new ByteWriter(7 + reply.length).u8(ANSWER).u48(callerNumber).bytes(reply).written()
  return agreement && { ...agreement, peer, datagram }
}
