/*
 * Checks that a request was signed by the key it names, recently and for the first time, and finds
 * the network's device behind it. The authorization header holds a scheme and a base64url token of
 * JSON; what can't be read becomes an empty record, which then fails the checks like a missing
 * signature. The proof check remembers used nonces in memory, so callers have to share one
 * instance for a proof to count once among them.
 */
import { createHash } from 'node:crypto'
import type { IncomingHttpHeaders } from 'node:http'
import type { Clock } from 'tamber-shared/clock'
import { isRecord } from 'tamber-shared/is-record'
import { requestPayload } from 'tamber-shared/skein'
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import { isSignedBy } from 'tamber-shared/skein/signatures'
import { Refusal } from '../../server/reply.ts'
import type { SkeinNetworkMembers } from './network.ts'

const MAX_AGE_MS = 90_000

export interface SignedRequest {
  method: string
  /** With its query. */
  path: string
  headers: Pick<IncomingHttpHeaders, 'authorization'>
  body?: Uint8Array
}
interface Signer {
  deviceId: string
  signingKey: string
}

/** Whether a key signed this very request: its signature covers method, path and body, and counts once. */
export function createProofCheck(clock: Clock) {
  const used = new Map<string, number>()
  const isNew = (nonce: string) => {
    const now = clock.now()
    for (const [known, at] of used) {
      // Entries are added in order of time, so the first young one ends the search. They stay for
      // 180 seconds, twice the allowed age, because a proof dated 90 seconds ahead remains fresh
      // that long.
      if (at > now - 2 * MAX_AGE_MS) break
      used.delete(known)
    }
    if (used.has(nonce)) return false
    used.set(nonce, now)
    return true
  }
  return (
    { deviceId, signingKey }: Signer,
    { method, path, body = new Uint8Array() }: Omit<SignedRequest, 'headers'>,
    proof: unknown,
  ): boolean => {
    const { at, nonce, signature } = isRecord(proof) ? proof : {}
    if (typeof at !== 'number' || Math.abs(clock.now() - at) > MAX_AGE_MS || typeof nonce !== 'string') return false
    const digest = createHash('sha256').update(body).digest('base64url')
    const text = requestPayload(method, path, digest, { at, nonce })
    // The signature comes first: otherwise a forged request could use up a nonce before the real
    // one arrives.
    return isSignedBy(signingKey, text, signature) && isNew(`${deviceId} ${signingKey} ${nonce}`)
  }
}
export type CheckProof = ReturnType<typeof createProofCheck>

/** Finds out which device of the network sent a request. */
export const createRequestChecks =
  (network: SkeinNetworkMembers, isProven: CheckProof) =>
  (request: SignedRequest): SkeinCertificate => {
    const { certificate, proof } = readAuthorization(request.headers.authorization, 'Skein')
    // Membership comes first, since the proof is checked against the key in that certificate.
    if (!network.isMember(certificate) || !isProven(certificate, request, proof)) throw unsigned()
    return certificate
  }
export type CheckRequest = ReturnType<typeof createRequestChecks>

/** What follows the scheme; nothing for another scheme. */
export function readAuthorization(authorization: string | undefined, scheme: string): Record<string, unknown> {
  // `Skein abc` gives the scheme `Skein` and the token `abc`. Without a header, `given` is
  // undefined and matches no scheme.
  const [given, token = ''] = authorization?.split(' ') ?? []
  return given === scheme ? parseToken(token) : {}
}
export function parseToken(token: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(Buffer.from(token, 'base64url').toString())
    return isRecord(value) ? value : {}
  } catch {
    // A broken token is no error of its own, so the caller answers it with the same 401 as a bad
    // signature.
    return {}
  }
}
export const unsigned = () =>
  new Refusal(401, 'SKEIN_UNAUTHORIZED', 'This request is not signed by anybody whom the network knows')
