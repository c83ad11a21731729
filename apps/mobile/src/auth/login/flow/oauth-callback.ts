/*
 * Makes the one-time values of a browser sign-in and reads the link that ends it. The verifier and
 * the state have to be kept until then, since neither can be worked out again. The parser accepts
 * a link to any address and only requires that a state is there, so checking the address and
 * comparing the state are left to its caller.
 */
import { sha256 } from '@noble/hashes/sha2.js'
import { encodeBase64Url, utf8Bytes } from 'tamber-shared/base64url'
import { CodedError } from '@/lib/coded-error'
import { parseUrl } from '@/lib/parse-url'
import { randomBytes, randomUuid } from '@/platform/device/crypto'

/** Proof that the app which finishes a browser sign-in is the one that began it. */
export interface PkcePair {
  codeVerifier: string
  codeChallenge: string
}

export async function createPkcePair(): Promise<PkcePair> {
  const codeVerifier = encodeBase64Url(randomBytes(32))
  // The hash covers the characters of the encoded verifier, not the 32 random bytes, as the S256
  // method of PKCE requires.
  return { codeVerifier, codeChallenge: encodeBase64Url(sha256(utf8Bytes(codeVerifier))) }
}

export function createState(): string {
  return randomUuid()
}

/** Whether a link comes back to the expected address; what it carries is not compared. */
export function matchesOAuthCallbackUrl(url: string, expectedUrl: string): boolean {
  const actual = parseUrl(url)
  const expected = parseUrl(expectedUrl)
  if (!actual || !expected) return false
  // A bare address may parse with an empty path or with "/", and both count as the same.
  const path = ({ pathname }: URL) => (pathname === '/' ? '' : pathname)
  return (
    (['protocol', 'username', 'password', 'hostname', 'port'] as const).every(
      (part) => actual[part] === expected[part],
    ) && path(actual) === path(expected)
  )
}

export function parseOAuthCallbackUrl(url: string): { code: string; state: string } {
  const query = parseUrl(url.trim())?.searchParams
  if (!query) throw new CodedError('INVALID_CALLBACK_URL')
  const refusal = query.get('error')
  // A refusal wins over a code in the same link, and its own text becomes the error code.
  if (refusal) throw new CodedError(refusal)
  const code = query.get('code')
  if (!code) throw new CodedError('INVALID_AUTH_CODE')
  const state = query.get('state')
  if (!state) throw new CodedError('STATE_MISMATCH')
  return { code, state }
}
