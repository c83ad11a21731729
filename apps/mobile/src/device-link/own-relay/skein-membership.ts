import {
  isIdentifier,
  isPublicKey,
  PRIVATE_NETWORK_PREFIX,
  type SkeinCertificate,
} from 'tamber-shared/skein/certificates'
import { verifyMobileSkeinCertificate } from 'tamber-shared/skein/signatures'
import { asRecord, matches } from '@/lib/read-record'

/** This phone's place in a relay's private peer network: asked for, or confirmed by the relay's owner. */
export interface MobileSkeinMembership {
  version: 2
  networkId: string
  rootPublicKey: string
  certificate?: SkeinCertificate
  pending?: { requestId: string; pollToken: string }
}

const POLL_TOKEN = /^[A-Za-z0-9_-]{32,128}$/
export const isPollToken = (value: unknown): value is string => matches(POLL_TOKEN, value)

export function parseMobileSkeinMembership(value: unknown): MobileSkeinMembership | undefined {
  const { version, networkId, rootPublicKey, ...record } = asRecord(value) ?? {}
  if (version !== 2 || !isIdentifier(networkId) || !networkId.startsWith(PRIVATE_NETWORK_PREFIX)) return
  if (!isPublicKey(rootPublicKey)) return
  const network = { version, networkId, rootPublicKey } as const
  if (record.certificate) {
    const certificate = record.certificate as SkeinCertificate
    const isValid = verifyMobileSkeinCertificate(rootPublicKey, certificate)
    const isMember = isValid && certificate.networkId === networkId && certificate.role === 'member'
    return isMember ? { ...network, certificate } : undefined
  }
  const { requestId, pollToken } = asRecord(record.pending) ?? {}
  if (!isIdentifier(requestId) || !isPollToken(pollToken)) return
  return { ...network, pending: { requestId, pollToken } }
}
