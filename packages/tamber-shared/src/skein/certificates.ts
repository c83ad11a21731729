import { KEY_PATTERN } from '../identifiers.ts'
import { isRecord } from '../is-record.ts'
import { CERT_LIFETIME_MS, ID_PATTERN } from '../skein.ts'

/** How far the clocks of two devices may lie apart. */
export const MAX_CLOCK_AHEAD_MS = 30_000
export const PRIVATE_NETWORK_PREFIX = 'private:'

/** The network's word that these keys belong to a device of an account. */
export interface SkeinCertificate {
  v: number
  networkId: string
  /** The account. */
  subject: string
  deviceId: string
  serial: string
  signingKey: string
  transportKey: string
  role: 'owner' | 'member'
  issuedAt: number
  expiresAt: number
  signature: string
}

/** A device as the service lists it. Only its certificate is proven; the rest is hearsay. */
export interface SkeinDirectoryDevice {
  certificate: SkeinCertificate
  name: string
  selfName?: string
  platform?: string
  appVersion?: string
  lastSeenAt?: number
  online: boolean
  busy?: boolean
  remoteControlEnabled: boolean
  capabilities: string[]
  notificationKey?: SkeinNotificationKey
}
export interface SkeinNotificationKey {
  v: number
  networkId: string
  deviceId: string
  encryptionKey: string
  signature: string
}

export const isIdentifier = (value: unknown): value is string => typeof value === 'string' && ID_PATTERN.test(value)
export const isPublicKey = (value: unknown): value is string => typeof value === 'string' && KEY_PATTERN.test(value)
export const isTime = (value: unknown): value is number => Number.isSafeInteger(value) && (value as number) >= 0

/** Shape and time alone. A time of the past asks whether the certificate was good then. */
export function certificatePolicyValid(certificate: unknown, at = Date.now()): certificate is SkeinCertificate {
  if (!isRecord(certificate) || Object.keys(certificate).length !== 11 || certificate.v !== 2) return false
  const { networkId, subject, deviceId, serial, signingKey, transportKey, role } = certificate
  const { issuedAt, expiresAt, signature } = certificate
  if (![networkId, subject, deviceId, serial].every(isIdentifier)) return false
  if (!isPublicKey(signingKey) || !isPublicKey(transportKey) || (role !== 'owner' && role !== 'member')) return false
  if (!isTime(issuedAt) || !isTime(expiresAt) || typeof signature !== 'string') return false
  if (issuedAt > at + MAX_CLOCK_AHEAD_MS || expiresAt <= at || expiresAt <= issuedAt) return false
  return (networkId as string).startsWith(PRIVATE_NETWORK_PREFIX) || expiresAt - issuedAt <= CERT_LIFETIME_MS
}
