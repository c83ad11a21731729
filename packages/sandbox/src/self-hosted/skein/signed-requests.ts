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

interface SignedRequest {
  method: string
  /** With its query. */
  path: string
  headers: Pick<IncomingHttpHeaders, 'authorization'>
  body?: Uint8Array
}

/** Finds out who sent a request: its signature covers method, path and body, and counts once. */
export function createRequestChecks(network: SkeinNetworkMembers, clock: Clock) {
  const used = new Map<string, number>()
  const isNew = (nonce: string) => {
    const now = clock.now()
    for (const [known, at] of used) {
      if (at > now - 2 * MAX_AGE_MS) break
      used.delete(known)
    }
    if (used.has(nonce)) return false
    used.set(nonce, now)
    return true
  }

  return ({ method, path, headers, body = new Uint8Array() }: SignedRequest): SkeinCertificate => {
    const [scheme, token = ''] = headers.authorization?.split(' ') ?? []
    const { certificate, proof } = scheme === 'Skein' ? parse(token) : {}
    const { at, nonce, signature } = isRecord(proof) ? proof : {}
    const isFresh = typeof at === 'number' && Math.abs(clock.now() - at) <= MAX_AGE_MS && typeof nonce === 'string'
    if (!isFresh || !network.isMember(certificate)) throw refused()
    const digest = createHash('sha256').update(body).digest('base64url')
    const text = requestPayload(method, path, digest, { at, nonce })
    if (!isSignedBy(certificate.signingKey, text, signature) || !isNew(`${certificate.deviceId} ${nonce}`))
      throw refused()
    return certificate
  }
}
export type CheckRequest = ReturnType<typeof createRequestChecks>

function parse(token: string): Record<string, unknown> {
  try {
    const value: unknown = JSON.parse(Buffer.from(token, 'base64url').toString())
    return isRecord(value) ? value : {}
  } catch {
    return {}
  }
}
const refused = () => new Refusal(401, 'SKEIN_UNAUTHORIZED', 'This request is not signed by a device of the network')
