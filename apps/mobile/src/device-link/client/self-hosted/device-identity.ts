/*
 * Turns unknown values into typed device keys, registrations and challenges, or throws. Each
 * parser tests the fields against patterns and against what the caller expects, then builds a new
 * object from the tested fields alone. The registration parser leaves its key to the key parser
 * and shares its error code, while a challenge with a wrong field has a code of its own.
 */
import { KEY_PATTERN } from 'tamber-shared/identifiers'
import { asRecord, readInteger } from '@/lib/read-record'

export const DEVICE_IDENTITY_PATH = '/api/device-link/identities'

const CHALLENGE_MS = 120_000
const UUID_V4 = /^[0-9a-f]{8}-[0-9a-f]{4}-4[0-9a-f]{3}-[89ab][0-9a-f]{3}-[0-9a-f]{12}$/
const MESSAGE = /^[A-Za-z0-9_-]{1,4096}$/

export interface DeviceIdentityPublicKey {
  kty: 'EC'
  crv: 'P-256'
  x: string
  y: string
}
export interface RegisteredDeviceIdentity {
  id: string
  userId: string
  thumbprint: string
  publicKey: DeviceIdentityPublicKey
  createdAt: string
  revokedAt: string | null
}
export interface DeviceIdentityChallenge {
  version: 1
  challengeId: string
  membershipId: string
  thumbprint: string
  expiresAt: number
  message: string
}

const invalid = () => new Error('INVALID_DEVICE_IDENTITY')
const matches = (pattern: RegExp, value: unknown): value is string => typeof value === 'string' && pattern.test(value)

/** Written exactly as the instant renders. */
function isTimeText(value: unknown): value is string {
  // An unreadable text gives a Date whose time is NaN, and toISOString would throw a RangeError on
  // it, so that is tested first. '2026-01-02T03:04:05Z' is readable but renders with .000 and is
  // refused.
  const time = typeof value === 'string' ? new Date(value) : null
  return time !== null && !Number.isNaN(time.getTime()) && time.toISOString() === value
}

export function parseDeviceIdentityPublicKey(value: unknown): DeviceIdentityPublicKey {
  const { kty, crv, x, y, ...others } = asRecord(value) ?? {}
  if (kty !== 'EC' || crv !== 'P-256' || !matches(KEY_PATTERN, x) || !matches(KEY_PATTERN, y)) throw invalid()
  // A key with further members is refused, not trimmed.
  if (Object.keys(others).length > 0) throw invalid()
  return { kty, crv, x, y }
}

export function parseRegisteredDeviceIdentity(
  value: unknown,
  userId: string,
  expectedId: string,
): RegisteredDeviceIdentity {
  const { id, thumbprint, createdAt, revokedAt, ...record } = asRecord(value) ?? {}
  // An empty `userId` never matches, not even a record that has an empty one too.
  if (!userId || record.userId !== userId || !matches(UUID_V4, id) || id !== expectedId) throw invalid()
  if (!matches(KEY_PATTERN, thumbprint) || !isTimeText(createdAt)) throw invalid()
  // The field has to be there: null means not revoked, undefined is refused.
  if (revokedAt !== null && !isTimeText(revokedAt)) throw invalid()
  const publicKey = parseDeviceIdentityPublicKey(record.publicKey)
  return { id, userId, thumbprint, publicKey, createdAt, revokedAt }
}

export function parseDeviceIdentityChallenge(
  value: unknown,
  membershipId: string,
  thumbprint: string,
  now: number,
): DeviceIdentityChallenge {
  const record = asRecord(value)
  if (!record) throw invalid()
  const { version, challengeId, message } = record
  const expiresAt = readInteger(record.expiresAt)
  const isForUs = membershipId !== '' && record.membershipId === membershipId && record.thumbprint === thumbprint
  // An expiry equal to `now` is already over; one at exactly `now` + 120_000 still passes.
  const isInTime = expiresAt !== null && expiresAt > now && expiresAt <= now + CHALLENGE_MS
  if (version !== 1 || !isForUs || !isInTime || !matches(KEY_PATTERN, thumbprint))
    throw new Error('INVALID_DEVICE_IDENTITY_CHALLENGE')
  if (!matches(UUID_V4, challengeId) || !matches(MESSAGE, message)) throw new Error('INVALID_DEVICE_IDENTITY_CHALLENGE')
  return { version, challengeId, membershipId, thumbprint, expiresAt, message }
}
