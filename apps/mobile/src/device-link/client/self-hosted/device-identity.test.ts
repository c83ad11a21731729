/*
 * Starts from records that parse, then changes one field at a time, so that a refusal points at
 * that field. What the parser has to expect, such as user, membership, key and time, goes in as
 * separate arguments.
 */
import { expect, test } from 'vitest'
import {
  parseDeviceIdentityChallenge,
  parseDeviceIdentityPublicKey,
  parseRegisteredDeviceIdentity,
} from './device-identity'

const KEY = 'A'.repeat(43)
const ID = '5f0c1b7e-2d7a-4c53-9a41-0e6b7d1f2a10'
const publicKey = { kty: 'EC', crv: 'P-256', x: KEY, y: KEY }
const identity = {
  id: ID,
  userId: 'ada',
  thumbprint: KEY,
  publicKey,
  createdAt: '2026-01-02T03:04:05.006Z',
  revokedAt: null,
}
const challenge = {
  version: 1,
  challengeId: ID,
  membershipId: 'm1',
  thumbprint: KEY,
  expiresAt: 120_001,
  message: 'abc',
}

test('a registered identity passes whole or not at all', () => {
  expect(parseRegisteredDeviceIdentity(identity, 'ada', ID)).toEqual(identity)
  // Both times are valid dates, but toISOString would write them differently; `kid` is a member
  // too many.
  const faults = [
    { userId: 'grace' },
    { createdAt: '2026-01-02T03:04:05Z' },
    { createdAt: '2026-01-02T03:04:05.006+00:00' },
    { revokedAt: undefined },
    { publicKey: { ...publicKey, kid: 'x' } },
  ]
  for (const fault of faults)
    expect(() => parseRegisteredDeviceIdentity({ ...identity, ...fault }, 'ada', ID)).toThrow('INVALID_DEVICE_IDENTITY')
  // 43 base64url characters carry two bits more than 32 bytes; the final B sets one of them, where
  // A leaves them clear.
  expect(() => parseDeviceIdentityPublicKey({ ...publicKey, x: `${'A'.repeat(42)}B` })).toThrow(
    'INVALID_DEVICE_IDENTITY',
  )
})

test('a challenge is for this membership, this key and the next two minutes', () => {
  const parse = (fault: object) => () => parseDeviceIdentityChallenge({ ...challenge, ...fault }, 'm1', KEY, 1)
  expect(parse({})()).toEqual(challenge)
  // With now at 1 the limit is 1 + 120_000 = 120_001, which the valid record just meets; 1 is
  // already over.
  for (const fault of [
    { expiresAt: 120_002 },
    { expiresAt: 1 },
    { membershipId: 'm2' },
    { thumbprint: 'x' },
    { message: '' },
  ])
    expect(parse(fault)).toThrow('INVALID_DEVICE_IDENTITY_CHALLENGE')
})
