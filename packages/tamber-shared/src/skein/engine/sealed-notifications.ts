import { ed25519 } from '@noble/curves/ed25519.js'
import { decodeUtf8, toBase64Url, utf8 } from '../encodings.ts'
import { SkeinError } from '../skein-error.ts'
import { keyPairOf } from './noise.ts'
import { sealFor, unsealWith } from './sealed-message.ts'

const PURPOSE = 'zephyn-skein-notification-v2'
/** What push services pass on, less what they add themselves. */
const MAX_BYTES = 3_000

/** Signed inside the seal: whoever carries it learns neither what it says nor who says it. */
export function sealNotification(
  signingSeed: Uint8Array,
  recipient: Uint8Array,
  text: string,
  randomBytes: (length: number) => Uint8Array,
): Uint8Array {
  const signature = toBase64Url(ed25519.sign(utf8(text), signingSeed))
  const bytes = utf8(JSON.stringify([text, signature]))
  if (bytes.length > MAX_BYTES) throw new SkeinError('NOTIFICATION_TOO_LARGE')
  return sealFor(recipient, PURPOSE, bytes, randomBytes)
}

/** Null for what was sealed for somebody else. The signature is still to be checked. */
export function openSealedNotification(
  secret: Uint8Array,
  sealed: Uint8Array,
): { text: string; signature: string } | null {
  const bytes = unsealWith(keyPairOf(secret), PURPOSE, sealed)
  if (!bytes) return null
  const [text, signature] = JSON.parse(decodeUtf8(bytes))
  return { text, signature }
}
