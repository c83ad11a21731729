/*
 * Seals and opens JSON values with AES-GCM keys agreed between a key pair made for this box and
 * the peer's public key. `seal` and `open` both take their key from `keyFor`, which has
 * `reckonKey` derive it once for each peer key, label and kind. Label and kind go into the key and
 * into the context given to the cipher, so sealing and opening must name the same ones. After
 * `dispose` both refuse.
 */
import { x25519 } from '@noble/curves/ed25519.js'
import { hkdf } from '@noble/hashes/hkdf.js'
import { sha256 } from '@noble/hashes/sha2.js'
import { decodeBase64Url, encodeBase64Url, utf8Bytes } from 'tamber-shared/base64url'
import {
  isPluginOauthBox,
  PLUGIN_OAUTH_SEALED_MAX_BYTES,
  type PluginOauthBoxKind,
} from 'tamber-shared/plugin-channel/records'
import { PLUGIN_OAUTH_PROTOCOL_LABEL } from 'tamber-shared/plugins'
import { CodedError } from '@/lib/coded-error'
import type { PluginOauthCrypto } from './platform-crypto'
import { publicKeyBytes, publicKeyText } from './public-keys'

const KEY_BYTES = 32
const NONCE_BYTES = 12
/**
 * One code for every refusal here, so a caller cannot tell a bad key from a bad box or a disposed
 * side.
 */
const invalid = () => new CodedError('OAUTH_BRIDGE_INVALID')

/** One side of a conversation that only the computer can read. Each direction has a key of its own. */
export class MobileOauthBox {
  readonly publicKey: string
  disposed = false
  private readonly crypto: PluginOauthCrypto
  private readonly privateKey: Uint8Array
  private readonly keys = new Map<string, Promise<unknown>>()

  constructor(crypto: PluginOauthCrypto) {
    this.crypto = crypto
    this.privateKey = crypto.random(KEY_BYTES)
    this.publicKey = publicKeyText('X25519', x25519.getPublicKey(this.privateKey))
  }

  async seal(peerKey: string, label: string, kind: PluginOauthBoxKind, value: unknown): Promise<string> {
    const key = await this.keyFor(peerKey, label, kind)
    const text = utf8Bytes(JSON.stringify(value))
    try {
      // Measured in UTF-8 bytes, not characters: `é` counts as two.
      if (text.length > PLUGIN_OAUTH_SEALED_MAX_BYTES[kind]) throw invalid()
      const nonce = this.crypto.random(NONCE_BYTES)
      // The `await` must stay: without it, `finally` could wipe `text` before the encryption has
      // read it.
      return encodeBase64Url(await this.crypto.encrypt(key, nonce, text, contextOf(label, kind)))
    } finally {
      text.fill(0)
    }
  }

  async open(peerKey: string, label: string, kind: PluginOauthBoxKind, box: unknown): Promise<unknown> {
    // `box` comes from outside and may be anything, so its shape is checked before it is decoded
    // or a key is derived for it.
    const sealed = isPluginOauthBox(kind, box) ? decodeBase64Url(box) : null
    if (!sealed) throw invalid()
    const key = await this.keyFor(peerKey, label, kind)
    let text: Uint8Array | null = null
    try {
      text = await this.crypto.decrypt(key, sealed, contextOf(label, kind))
      if (text.length > PLUGIN_OAUTH_SEALED_MAX_BYTES[kind]) throw invalid()
      // With `fatal`, broken UTF-8 throws instead of turning into replacement characters that
      // might still parse.
      return JSON.parse(new TextDecoder('utf-8', { fatal: true }).decode(text))
    } catch {
      // What failed would tell whoever sent it more than they should know.
      throw invalid()
    } finally {
      text?.fill(0)
    }
  }

  dispose(): void {
    this.disposed = true
    // Overwritten in place. `disposed` is set first, so no later call derives a key from the zeros
    // left here.
    this.privateKey.fill(0)
    this.keys.clear()
  }

  /** Reckoning a key takes far longer than using it: each is kept for as long as the conversation. */
  private async keyFor(peerKey: string, label: string, kind: PluginOauthBoxKind): Promise<unknown> {
    if (this.disposed) throw invalid()
    const name = JSON.stringify([peerKey, label, kind])
    // The promise is kept, not its result, so calls that overlap share one derivation.
    const key = this.keys.get(name) ?? this.reckonKey(peerKey, label, kind)
    this.keys.set(name, key)
    return key
  }

  private async reckonKey(peerKey: string, label: string, kind: PluginOauthBoxKind): Promise<unknown> {
    const peer = publicKeyBytes('X25519', peerKey)
    if (!peer) throw invalid()
    let shared: Uint8Array | null = null
    let bytes: Uint8Array | null = null
    try {
      shared = x25519.getSharedSecret(this.privateKey, peer)
      const info = utf8Bytes(`${PLUGIN_OAUTH_PROTOCOL_LABEL}:${kind}`)
      // The label serves as salt and the kind stands in `info`, so one shared secret gives
      // `callback` and `offer` different keys.
      bytes = hkdf(sha256, shared, utf8Bytes(label), info, KEY_BYTES)
      return await this.crypto.importKey(bytes)
    } catch {
      throw invalid()
    } finally {
      // Runs once the import has settled; both arrays would otherwise stay readable in memory
      // after their use.
      shared?.fill(0)
      bytes?.fill(0)
    }
  }
}

const contextOf = (label: string, kind: string) => utf8Bytes(`${PLUGIN_OAUTH_PROTOCOL_LABEL}:${label}:${kind}`)
