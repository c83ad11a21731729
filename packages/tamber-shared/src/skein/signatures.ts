import { ed25519 } from '@noble/curves/ed25519.js'
import { decodeBase64Url, utf8Bytes } from '../base64url.ts'
import { certificatePayload } from '../skein.ts'
import { certificatePolicyValid, type SkeinCertificate } from './certificates.ts'

const MAX_REMEMBERED = 1_024
/** Checks that passed. A directory repeats its certificates with every change, and each datagram's sender is looked up. */
const remembered = new Set<string>()

/** False for anything but the key's own signature over the text; never throws. */
export function isSignedBy(publicKey: unknown, text: string, signature: unknown): boolean {
  if (typeof publicKey !== 'string' || typeof signature !== 'string') return false
  // With its lengths, so that nothing of a text can pass for the end of a signature.
  const check = `${publicKey.length} ${signature.length} ${publicKey}${signature}${text}`
  if (remembered.has(check)) return true
  const key = decodeBase64Url(publicKey)
  const signed = decodeBase64Url(signature)
  if (key?.length !== 32 || signed?.length !== 64) return false
  try {
    // The lenient rules would take a second encoding of one key or signature.
    if (!ed25519.verify(signed, utf8Bytes(text), key, { zip215: false })) return false
  } catch {
    return false
  }
  if (remembered.size >= MAX_REMEMBERED) remembered.clear()
  remembered.add(check)
  return true
}

export function verifyMobileSkeinCertificate(
  rootPublicKey: string,
  certificate: unknown,
  at = Date.now(),
): certificate is SkeinCertificate {
  return (
    certificatePolicyValid(certificate, at) &&
    isSignedBy(rootPublicKey, certificatePayload(certificate), certificate.signature)
  )
}

export const verifyMobileSkeinSignature = isSignedBy
