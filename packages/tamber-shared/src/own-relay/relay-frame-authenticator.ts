/*
 * Signs outgoing frames and judges incoming ones between devices that talk over a relay they do
 * not control. A frame is tied to its sender by a key from an owner's certificate, to its time by
 * the clock, to its place by a counter, and to the present run of both sides by their boot ids.
 * `setCertificates` must come before frames can pass, and a request and its response then teach
 * both sides the other's boot. `verify` answers with a verdict instead of throwing, and only an
 * accepted frame moves the counter window forward.
 */
import { decodeBase64Url, encodeBase64Url } from '../base64url.ts'
import type { DeviceLinkEnvelope } from '../envelope.ts'
import { isRecord } from '../is-record.ts'
import { RELAY_FRAME_LABEL, relayAuthHandshake } from '../relay-auth.ts'
import {
  decodeRelayKey,
  encodeText,
  isShortId,
  isSignatureText,
  type RelayAuthCrypto,
  type RelayDeviceCert,
  verifyRelayDeviceCert,
} from './relay-certificates.ts'

export const RELAY_FRAME_MAX_SKEW_MS = 600_000
/** Twice the skew: a frame whose window was forgotten is refused for its age. */
const WINDOW_MS = 2 * RELAY_FRAME_MAX_SKEW_MS
const SWEEP_EVERY = 1_000
const BOOT_ID = /^[A-Za-z0-9_-]{16,32}$/

export interface RelayFrameSignature {
  /** When it was signed. */
  t: number
  /** The signer's boot session. */
  b: string
  /** The receiver's, as far as the signer knows it. */
  r: string
  /** One more for each frame that the signer signs. */
  c: number
  s: string
}
export type RelayFrameVerdict =
  | 'ok'
  | 'malformed'
  | 'unsigned'
  | 'wrong-target'
  | 'unknown-signer'
  | 'stale'
  | 'replayed'
  | 'bad-signature'
  | 'wrong-session'

export interface RelayFrameAuthenticatorOptions {
  crypto: RelayAuthCrypto
  relayId: string
  deviceId: string
  seed: string
  ownerPublicKey: string
  now?: () => number
  /** A frame came from a device without a certificate: there may be a newer list. */
  onUnknownSigner?: (deviceId: string) => void
}

type Frame = Partial<DeviceLinkEnvelope>
interface Route {
  src: string
  dst: string
}

/** Proves on a relay that belongs to somebody else who sent a frame, and that it is new. */
export class RelayFrameAuthenticator {
  readonly bootId: string
  private readonly options: RelayFrameAuthenticatorOptions
  private readonly seed: Uint8Array
  private readonly now: () => number
  private counter = 0
  /**
   * Replaced whole by each list, never merged with the last one.
   */
  private signers = new Map<string, { key: Uint8Array; cert: RelayDeviceCert }>()
  /**
   * The boot last seen from each peer. It is `ready` once the peer has named this device's own
   * boot in a signed frame.
   */
  private readonly peerBoots = new Map<string, { boot: string; ready: boolean }>()
  /**
   * By sender, then by the sender's boot, because the counter starts over with each boot.
   */
  private readonly windows = new Map<string, Map<string, { lastCounter: number; lastSentAt: number }>>()
  private verifiedSinceSweep = 0

  constructor(options: RelayFrameAuthenticatorOptions) {
    const seed = decodeBase64Url(options.seed)
    if (seed?.length !== 32) throw new Error('invalid signing key')
    if (!decodeRelayKey(options.ownerPublicKey)) throw new Error('invalid owner public key')
    this.options = options
    this.seed = seed
    this.now = options.now ?? Date.now
    // Twelve random bytes give 16 characters, the shortest that `BOOT_ID` admits.
    this.bootId = encodeBase64Url(options.crypto.randomBytes(12))
  }

  setCertificates(list: readonly unknown[]): { accepted: number; rejected: number } {
    const { crypto, ownerPublicKey, relayId } = this.options
    const signers: typeof this.signers = new Map()
    let rejected = 0
    for (const entry of list) {
      const cert = verifyRelayDeviceCert(crypto, ownerPublicKey, relayId, entry)
      // Of several certificates for one device the last in the list wins, so `accepted` counts
      // devices and not entries.
      if (cert) signers.set(cert.deviceId, { key: decodeRelayKey(cert.publicKey) as Uint8Array, cert })
      else rejected++
    }
    // A device that is gone or has another key must run the handshake again, while a renewed
    // certificate for the same key keeps the session. The counter windows stay in either case, so
    // old frames remain refused if the device returns.
    for (const [deviceId, { cert }] of this.signers)
      if (signers.get(deviceId)?.cert.publicKey !== cert.publicKey) this.peerBoots.delete(deviceId)
    this.signers = signers
    return { accepted: signers.size, rejected }
  }

  hasSigner(deviceId: string): boolean {
    return this.signers.has(deviceId)
  }
  peerChallenge(deviceId: string): 'ready' | 'needed' | 'unknown' {
    if (!this.hasSigner(deviceId)) return 'unknown'
    return this.peerBoots.get(deviceId)?.ready ? 'ready' : 'needed'
  }

  sign(envelope: Frame): RelayFrameSignature {
    const dst = envelope.dst ?? ''
    // The receiver may have started anew: a request must reach it whatever boot it is in.
    const r = relayAuthHandshake(envelope) === 'request' ? '' : (this.peerBoots.get(dst)?.boot ?? '')
    // One counter serves all receivers, so each of them may see gaps. It grows before use and
    // starts at 1, since `parseSignature` refuses 0.
    const auth = { t: this.now(), b: this.bootId, r, c: ++this.counter }
    const digest = this.digest(envelope, { src: this.options.deviceId, dst }, auth)
    return { ...auth, s: encodeBase64Url(this.options.crypto.ed25519Sign(this.seed, digest)) }
  }

  /**
   * The cheap checks run first and the signature last. Nothing is stored before the signature
   * holds, so a frame with an invented sender or counter changes no state.
   */
  verify(frame: Frame): RelayFrameVerdict {
    const { src, dst, kind, id } = frame
    if (!isShortId(src) || typeof kind !== 'string' || (id !== undefined && typeof id !== 'string')) return 'malformed'
    // These two members are not covered by the digest, so a frame that has them cannot count as
    // signed.
    if ('sharedTask' in frame || 'providerShare' in frame || !isRecord(frame.auth)) return 'unsigned'
    const auth = parseSignature(frame.auth)
    if (!auth) return 'malformed'
    if (dst !== this.options.deviceId) return 'wrong-target'
    const signer = this.signers.get(src)
    if (!signer) {
      this.options.onUnknownSigner?.(src)
      return 'unknown-signer'
    }
    if (Math.abs(this.now() - auth.t) > RELAY_FRAME_MAX_SKEW_MS) return 'stale'
    const window = this.windows.get(src)?.get(auth.b)
    // The counter has to grow: after 7 a late 6 is refused even if it was never seen, whereas 9
    // may follow directly. The relay must therefore keep the order of a sender's frames.
    if (window && auth.c <= window.lastCounter) return 'replayed'
    const signature = decodeBase64Url(auth.s)
    if (!signature) return 'malformed'
    if (!this.isSignedBy(signer.key, frame, { src, dst }, auth, signature)) return 'bad-signature'

    const isRequest = relayAuthHandshake(frame) === 'request'
    // A request may come without this boot, as its sender cannot know it yet. Any other frame must
    // name it; otherwise the peer's boot is forgotten, so that `peerChallenge` asks for a new
    // handshake.
    if (!isRequest && auth.r !== this.bootId) {
      this.peerBoots.delete(src)
      return 'wrong-session'
    }
    const known = this.peerBoots.get(src)
    // A request alone does not make a peer `ready`, but one from the boot already known does not
    // take that away either. From a new boot it starts again at false.
    this.peerBoots.set(src, { boot: auth.b, ready: !isRequest || (known?.boot === auth.b && known.ready) })
    this.remember(src, auth, window?.lastSentAt ?? 0)
    return 'ok'
  }

  private isSignedBy(
    key: Uint8Array,
    frame: Frame,
    route: Route,
    auth: RelayFrameSignature,
    signature: Uint8Array,
  ): boolean {
    try {
      return this.options.crypto.ed25519Verify(key, this.digest(frame, route, auth), signature)
    } catch {
      return false
    }
  }

  /**
   * Both sides compute this separately. It covers the relay and the route, so a frame does not
   * hold for another receiver or on another relay.
   */
  private digest({ kind, id, payload }: Frame, { src, dst }: Route, auth: Omit<RelayFrameSignature, 's'>): Uint8Array {
    const { crypto, relayId } = this.options
    const { t, b, r, c } = auth
    // JSON escapes line breaks, so the one put after the header marks its end without doubt. A
    // missing id is written as null.
    const header = JSON.stringify([RELAY_FRAME_LABEL, relayId, src, dst, kind, id ?? null, t, b, r, c])
    // The receiver writes the parsed payload out again, so whatever lies between must keep the
    // order of its members. No payload gives an empty body, unlike a payload of null.
    const body = payload === undefined ? '' : JSON.stringify(payload)
    return crypto.sha256(encodeText(crypto, `${header}\n${body}`))
  }

  private remember(src: string, { b, c, t }: RelayFrameSignature, lastSentAt: number): void {
    const boots = this.windows.get(src) ?? new Map()
    this.windows.set(src, boots)
    // Takes the later time, because a sender's clock may step back while its counter still grows.
    boots.set(b, { lastCounter: c, lastSentAt: Math.max(lastSentAt, t) })
    if (++this.verifiedSinceSweep >= SWEEP_EVERY) this.sweep()
  }

  private sweep(): void {
    this.verifiedSinceSweep = 0
    // A window goes only when its newest frame is more than 1,200,000 ms old. `verify` calls such
    // frames stale after 600,000, so forgetting their counter lets none of them back in.
    const oldest = this.now() - WINDOW_MS
    for (const [src, boots] of this.windows) {
      for (const [boot, { lastSentAt }] of boots) if (lastSentAt < oldest) boots.delete(boot)
      if (boots.size === 0) this.windows.delete(src)
    }
  }
}

function parseSignature(value: Record<string, unknown>): RelayFrameSignature | null {
  const { t, b, r, c, s } = value
  const isBoot = (text: unknown): text is string => typeof text === 'string' && BOOT_ID.test(text)
  // `r` may be empty, as in a request or before the signer knows the receiver's boot; `b` may not.
  if (!Number.isSafeInteger(t) || !isBoot(b) || !(r === '' || isBoot(r))) return null
  if (!Number.isSafeInteger(c) || (c as number) <= 0 || !isSignatureText(s)) return null
  return { t: t as number, b, r, c: c as number, s }
}
