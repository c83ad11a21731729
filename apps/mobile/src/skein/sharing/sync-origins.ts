/*
 * Publishes a signed record of the services where this account is a guest, then fetches the
 * records of the account's devices and merges their origins. Only records of the same network and
 * subject with a valid certificate and signature count. The caller passes in the checks and the
 * keys, and nothing is stored here.
 */
import { isRecord } from 'tamber-shared/is-record'
import type { SkeinCertificate } from 'tamber-shared/skein/certificates'
import type { PortableSkeinClient, SkeinSigner } from 'tamber-shared/skein/client/signed-client'
import {
  MAX_PUBLISHED_ORIGINS,
  type SkeinSharingOrigin,
  sharingOriginsPayload,
  sharingOriginsPolicyValid,
  sharingOriginValid,
} from 'tamber-shared/skein/sharing/origins'
import { abortAfter } from '@/lib/abort'
import { CodedError } from '@/lib/coded-error'
import { distinctOrigins } from './sharing-records'

const DEADLINE_MS = 5_000
const MAX_RECORDS = 256

export interface OriginSync {
  client: Pick<PortableSkeinClient, 'certificate' | 'rootPublicKey' | 'request'>
  signer: SkeinSigner
  origins: readonly SkeinSharingOrigin[]
  assertCurrent(): void
  verifyCertificate(rootPublicKey: string, certificate: SkeinCertificate, at: number): boolean
  verifySignature(publicKey: string, text: string, signature: string): boolean
}

/** Tells the account's other devices where it is a guest, and learns where they say that it is. */
export async function syncSkeinSharingOrigins(sync: OriginSync): Promise<SkeinSharingOrigin[]> {
  const { client, signer, assertCurrent, verifyCertificate, verifySignature } = sync
  const { certificate, rootPublicKey } = client
  assertCurrent()
  const { deviceId, signingKey, networkId, subject } = certificate
  // Readers check a record's signature against the signing key in its certificate, so a signer
  // with another key would publish something they all drop.
  if (deviceId !== signer.identity.deviceId || signingKey !== signer.identity.signingKey)
    throw new CodedError('SKEIN_ORIGIN_IDENTITY_MISMATCH')
  const origins = sync.origins.filter(sharingOriginValid)
  // Counted after the filter: invalid entries are left out and don't use up the limit.
  if (origins.length > MAX_PUBLISHED_ORIGINS) throw new CodedError('SKEIN_ORIGIN_LIMIT')
  const record = { v: 2, networkId, certificate, issuedAt: Date.now(), origins }
  const signature = await signer.sign(sharingOriginsPayload(record))
  assertCurrent()

  // One limit of five seconds covers both requests together.
  const limit = abortAfter(DEADLINE_MS)
  const { signal } = limit
  let answer: unknown
  try {
    await client.request('POST', '/sharing-origins', { ...record, signature }, { signal })
    assertCurrent()
    answer = await client.request('GET', '/sharing-origins', undefined, { signal })
    assertCurrent()
  } finally {
    limit.done()
  }
  const records = isRecord(answer) ? answer.origins : null
  if (!Array.isArray(records) || records.length > MAX_RECORDS) throw new CodedError('INVALID_SKEIN_ORIGINS')
  // A record that fails is left out without spoiling the others. The policy check stands first
  // because the later ones read the certificate's fields.
  const ofThisAccount = records.filter(
    (other) =>
      sharingOriginsPolicyValid(other) &&
      other.networkId === networkId &&
      other.certificate.subject === subject &&
      verifyCertificate(rootPublicKey, other.certificate, other.issuedAt) &&
      verifySignature(other.certificate.signingKey, sharingOriginsPayload(other), other.signature),
  )
  return distinctOrigins(ofThisAccount.flatMap(({ origins }) => origins))
}
