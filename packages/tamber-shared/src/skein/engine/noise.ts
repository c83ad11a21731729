import { chacha20poly1305 } from '@noble/ciphers/chacha.js'
import { x25519 } from '@noble/curves/ed25519.js'
import { expand, extract } from '@noble/hashes/hkdf.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { concatBytes, utf8 } from '../encodings.ts'

// The Noise Protocol Framework, revision 34 (noiseprotocol.org): X25519, ChaCha20-Poly1305, SHA-256.

type Token = 'e' | 's' | 'ee' | 'es' | 'se' | 'ss'
const PATTERNS = {
  /** Both sides prove their keys; the caller knows whom it calls, and names itself to nobody else. */
  IK: [
    ['e', 'es', 's', 'ss'],
    ['e', 'ee', 'se'],
  ],
  /** One message to whoever holds a key. */
  N: [['e', 'es']],
} satisfies Record<string, Token[][]>

const KEY_BYTES = 32
const TAG_BYTES = 16
const EMPTY = new Uint8Array()

export interface KeyPair {
  secret: Uint8Array
  public: Uint8Array
}
export const keyPairOf = (secret: Uint8Array): KeyPair => ({ secret, public: x25519.getPublicKey(secret) })

function nonceOf(count: number): Uint8Array {
  const nonce = new Uint8Array(12)
  const view = new DataView(nonce.buffer)
  view.setUint32(4, count % 2 ** 32, true)
  view.setUint32(8, Math.floor(count / 2 ** 32), true)
  return nonce
}
/** No packet ever gets so far. */
const LAST_NONCE = new Uint8Array(12).fill(0xff, 4)
export const seal = (key: Uint8Array, count: number, beside: Uint8Array, text: Uint8Array): Uint8Array =>
  chacha20poly1305(key, nonceOf(count), beside).encrypt(text)
/** Throws when a single bit differs. */
export const unseal = (key: Uint8Array, count: number, beside: Uint8Array, sealed: Uint8Array): Uint8Array =>
  chacha20poly1305(key, nonceOf(count), beside).decrypt(sealed)
/** The key after this one, from which this one can't be found. */
export const nextKey = (key: Uint8Array): Uint8Array =>
  chacha20poly1305(key, LAST_NONCE).encrypt(new Uint8Array(KEY_BYTES)).subarray(0, KEY_BYTES)

export interface NoiseOptions {
  pattern: keyof typeof PATTERNS
  isCaller: boolean
  /** What both sides must have agreed on already. */
  prologue: Uint8Array
  own?: KeyPair
  /** The other side's key, where it is known beforehand. */
  peer?: Uint8Array
  /** Fresh for each handshake; whoever only reads needs none. */
  ephemeral?: KeyPair
}

export class NoiseHandshake {
  /** The other side's key; proven once its message was read. */
  peer: Uint8Array | undefined
  private peerEphemeral: Uint8Array | undefined
  private chainingKey: Uint8Array
  private hash: Uint8Array
  private key: Uint8Array | null = null
  private count = 0
  private step = 0
  private readonly options: NoiseOptions

  constructor(options: NoiseOptions) {
    const { pattern, prologue, isCaller, own, peer } = options
    const name = utf8(`Noise_${pattern}_25519_ChaChaPoly_SHA256`)
    this.options = options
    this.peer = peer
    this.hash = name.length > 32 ? sha256(name) : concatBytes([name, new Uint8Array(32 - name.length)])
    this.chainingKey = this.hash
    this.mixHash(prologue)
    this.mixHash((isCaller ? peer : own?.public) ?? EMPTY)
  }

  write(payload: Uint8Array = EMPTY): Uint8Array {
    const parts: Uint8Array[] = []
    for (const token of this.nextTokens()) {
      if (token === 'e') {
        const { public: key } = this.options.ephemeral as KeyPair
        this.mixHash(key)
        parts.push(key)
      } else if (token === 's') parts.push(this.encryptAndHash((this.options.own as KeyPair).public))
      else this.agree(token)
    }
    return concatBytes([...parts, this.encryptAndHash(payload)])
  }

  /** The payload, or null when the message is not from whom it should be; the right one may still come. */
  tryRead(message: Uint8Array): Uint8Array | null {
    const before = { ...this }
    try {
      return this.read(message)
    } catch {
      Object.assign(this, before)
      return null
    }
  }
  /** The payload. Throws when the message is not from whom it should be. */
  read(message: Uint8Array): Uint8Array {
    let at = 0
    const take = (length: number) => {
      at += length
      if (at > message.length) throw new Error('message too short')
      return message.slice(at - length, at)
    }
    for (const token of this.nextTokens()) {
      if (token === 'e') {
        this.peerEphemeral = take(KEY_BYTES)
        this.mixHash(this.peerEphemeral)
      } else if (token === 's') this.peer = this.decryptAndHash(take(KEY_BYTES + TAG_BYTES))
      else this.agree(token)
    }
    return this.decryptAndHash(message.subarray(at))
  }

  /** The keys for what follows, one for each direction. */
  split(): { send: Uint8Array; receive: Uint8Array } {
    const [first, second] = this.derive(EMPTY)
    return this.options.isCaller ? { send: first, receive: second } : { send: second, receive: first }
  }

  private nextTokens(): Token[] {
    const tokens = PATTERNS[this.options.pattern][this.step++]
    if (!tokens) throw new Error('handshake is over')
    return tokens as Token[]
  }

  private agree(token: Token): void {
    const { isCaller, own, ephemeral } = this.options
    // The first letter names the caller's key, the second the other side's.
    const [ours, theirs] = isCaller ? token : [token[1], token[0]]
    const secret = (ours === 'e' ? ephemeral : own)?.secret
    const key = theirs === 'e' ? this.peerEphemeral : this.peer
    if (!secret || !key) throw new Error('key missing')
    const [chainingKey, next] = this.derive(x25519.getSharedSecret(secret, key))
    this.chainingKey = chainingKey
    this.key = next
    this.count = 0
  }

  private derive(input: Uint8Array): [Uint8Array, Uint8Array] {
    const keys = expand(sha256, extract(sha256, input, this.chainingKey), EMPTY, 2 * KEY_BYTES)
    return [keys.slice(0, KEY_BYTES), keys.slice(KEY_BYTES)]
  }
  private mixHash(data: Uint8Array): void {
    this.hash = sha256(concatBytes([this.hash, data]))
  }
  private encryptAndHash(text: Uint8Array): Uint8Array {
    const sealed = this.key ? seal(this.key, this.count++, this.hash, text) : text
    this.mixHash(sealed)
    return sealed
  }
  private decryptAndHash(sealed: Uint8Array): Uint8Array {
    const text = this.key ? unseal(this.key, this.count++, this.hash, sealed) : sealed
    this.mixHash(sealed)
    return text
  }
}
