import { gcm } from '@noble/ciphers/aes.js'
import { ed25519, x25519 } from '@noble/curves/ed25519.js'
import { hkdf } from '@noble/hashes/hkdf.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { concatBytes, hexToBytes, randomBytes } from '@noble/hashes/utils.js'
import { decodeBase64, encodeBase64 } from 'tamber-shared/base64'
import { decodeBase64Url, encodeBase64Url, utf8Bytes } from 'tamber-shared/base64url'
import { PLUGIN_OAUTH_PROTOCOL_LABEL } from 'tamber-shared/plugins'
import { utf8Text } from '../utf8-text.ts'

const NONCE_BYTES = 12
const KEY_BYTES = 32
/** What stands before the bare key in the forms that others read. */
const AGREEMENT_KEY_HEAD = hexToBytes('302a300506032b656e032100')
const SIGNATURE_KEY_HEAD = hexToBytes('302a300506032b6570032100')
const PRIVATE_KEY_HEAD = hexToBytes('302e020100300506032b657004220420')
const PEM = /-----BEGIN PRIVATE KEY-----([\s\S]+)-----END PRIVATE KEY-----/

/** The key with which a computer signs who it is, as it is stored. */
export const newSigningKey = (): string =>
  `-----BEGIN PRIVATE KEY-----\n${encodeBase64(concatBytes(PRIVATE_KEY_HEAD, randomBytes(KEY_BYTES)))}\n-----END PRIVATE KEY-----\n`

export function readSigningKey(stored: string) {
  const secret = decodeBase64(PEM.exec(stored)?.[1]?.replace(/\s/g, ''))?.slice(PRIVATE_KEY_HEAD.length)
  if (secret?.length !== KEY_BYTES) throw new Error('The stored key is none')
  return {
    publicKey: encodeBase64Url(concatBytes(SIGNATURE_KEY_HEAD, ed25519.getPublicKey(secret))),
    sign: (text: string) => encodeBase64Url(ed25519.sign(utf8Bytes(text), secret)),
  }
}

/** The computer's half of what only it and one phone can read. "callback" comes from the phone, "offer" goes there. */
export class SealedBoxes {
  private readonly secret = randomBytes(KEY_BYTES)
  private readonly shared: Uint8Array
  private readonly label: string
  readonly publicKey = encodeBase64Url(concatBytes(AGREEMENT_KEY_HEAD, x25519.getPublicKey(this.secret)))

  constructor(peerKey: string, label: string) {
    const key = decodeBase64Url(peerKey)
    if (
      key?.length !== AGREEMENT_KEY_HEAD.length + KEY_BYTES ||
      AGREEMENT_KEY_HEAD.some((byte, at) => key[at] !== byte)
    )
      throw new Error('The other side has no key')
    this.shared = x25519.getSharedSecret(this.secret, key.slice(AGREEMENT_KEY_HEAD.length))
    this.label = label
  }

  seal(value: unknown): string {
    const nonce = randomBytes(NONCE_BYTES)
    return encodeBase64Url(concatBytes(nonce, this.cipher('offer', nonce).encrypt(utf8Bytes(JSON.stringify(value)))))
  }

  /** Throws for whatever was not sealed to this half. */
  open(box: string): unknown {
    const bytes = decodeBase64Url(box) ?? new Uint8Array()
    const cipher = this.cipher('callback', bytes.slice(0, NONCE_BYTES))
    return JSON.parse(utf8Text(cipher.decrypt(bytes.slice(NONCE_BYTES))))
  }

  private cipher(kind: string, nonce: Uint8Array) {
    const key = hkdf(
      sha256,
      this.shared,
      utf8Bytes(this.label),
      utf8Bytes(`${PLUGIN_OAUTH_PROTOCOL_LABEL}:${kind}`),
      32,
    )
    return gcm(key, nonce, utf8Bytes(`${PLUGIN_OAUTH_PROTOCOL_LABEL}:${this.label}:${kind}`))
  }
}
