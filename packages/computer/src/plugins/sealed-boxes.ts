import {
  createCipheriv,
  createDecipheriv,
  createPublicKey,
  diffieHellman,
  generateKeyPairSync,
  hkdfSync,
  randomBytes,
} from 'node:crypto'
import { PLUGIN_OAUTH_PROTOCOL_LABEL } from 'tamber-shared/plugins'

const CIPHER = 'aes-256-gcm'
const NONCE_BYTES = 12
const TAG_BYTES = 16

export const keyText = (key: ReturnType<typeof createPublicKey>): string =>
  key.export({ type: 'spki', format: 'der' }).toString('base64url')

/** The computer's half of what only it and one phone can read. "callback" comes from the phone, "offer" goes there. */
export class SealedBoxes {
  private readonly pair = generateKeyPairSync('x25519')
  private readonly peer: ReturnType<typeof createPublicKey>
  private readonly label: string
  private readonly keys = new Map<string, Buffer>()
  readonly publicKey = keyText(this.pair.publicKey)

  constructor(peerKey: string, label: string) {
    this.peer = createPublicKey({ key: Buffer.from(peerKey, 'base64url'), type: 'spki', format: 'der' })
    this.label = label
  }

  seal(value: unknown): string {
    const nonce = randomBytes(NONCE_BYTES)
    const cipher = createCipheriv(CIPHER, this.keyFor('offer'), nonce).setAAD(this.contextOf('offer'))
    const text = Buffer.concat([cipher.update(JSON.stringify(value), 'utf8'), cipher.final()])
    return Buffer.concat([nonce, text, cipher.getAuthTag()]).toString('base64url')
  }

  /** Throws for whatever was not sealed to this half. */
  open(box: string): unknown {
    const bytes = Buffer.from(box, 'base64url')
    const decipher = createDecipheriv(CIPHER, this.keyFor('callback'), bytes.subarray(0, NONCE_BYTES))
    decipher.setAAD(this.contextOf('callback')).setAuthTag(bytes.subarray(-TAG_BYTES))
    const text = Buffer.concat([decipher.update(bytes.subarray(NONCE_BYTES, -TAG_BYTES)), decipher.final()])
    return JSON.parse(text.toString('utf8'))
  }

  private keyFor(kind: string): Buffer {
    const known = this.keys.get(kind)
    if (known) return known
    const shared = diffieHellman({ privateKey: this.pair.privateKey, publicKey: this.peer })
    const key = Buffer.from(hkdfSync('sha256', shared, this.label, `${PLUGIN_OAUTH_PROTOCOL_LABEL}:${kind}`, 32))
    this.keys.set(kind, key)
    return key
  }
  private contextOf(kind: string): Buffer {
    return Buffer.from(`${PLUGIN_OAUTH_PROTOCOL_LABEL}:${this.label}:${kind}`)
  }
}
