/*
 * Registers public keys for the devices of an account and lets a client prove that it holds the
 * private half. Registration checks the key and stores it once per account under its thumbprint. A
 * proof then takes two calls: the challenge call hands out random bytes, and the answer call
 * verifies a signature over them with the stored key. Between those two calls the bytes wait in
 * `challenges`, not in the database table.
 */
import { createHash, createPublicKey, randomBytes, randomUUID, verify } from 'node:crypto'
import { KEY_PATTERN } from 'tamber-shared/identifiers'
import { invalidParams, notFound, Refusal } from '../../server/reply.ts'
import { type Routes, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import type { Identity } from '../sign-in/identity.ts'
import { createTickets } from '../sign-in/tickets.ts'

/**
 * Two minutes. It sets both the lifetime given to the tickets and the `expiresAt` told to the
 * client, so the two agree.
 */
const CHALLENGE_MS = 120_000

/**
 * `x` and `y` are the coordinates of the public point as they stand in a JWK. `revoked_at` is null
 * while the key is valid.
 */
interface IdentityRow {
  id: string
  account_id: string
  device_id: string
  thumbprint: string
  x: string
  y: string
  created_at: string
  revoked_at: string | null
}

/**
 * The unique pair lets the same key be registered under two accounts, but once within each.
 */
const MIGRATIONS = [
  `CREATE TABLE device_identities (
     id TEXT PRIMARY KEY, account_id TEXT NOT NULL, device_id TEXT NOT NULL, thumbprint TEXT NOT NULL, x TEXT NOT NULL,
     y TEXT NOT NULL, created_at TEXT NOT NULL, revoked_at TEXT, UNIQUE (account_id, thumbprint)) STRICT`,
]

/** Keys that devices register and prove, P-256 throughout. */
export function deviceIdentityRoutes(state: State, identity: Identity): Routes {
  state.migrate('device-identities', MIGRATIONS)
  const { clock } = identity
  const challenges = createTickets<{ identityId: string; message: Buffer }>(clock, CHALLENGE_MS)

  // Puts the stored coordinates back into a JWK; `kty` and `crv` can be constants because
  // registration accepts nothing else.
  const record = (row: IdentityRow) => ({
    id: row.id,
    userId: row.account_id,
    thumbprint: row.thumbprint,
    publicKey: { kty: 'EC', crv: 'P-256', x: row.x, y: row.y },
    createdAt: row.created_at,
    revokedAt: row.revoked_at,
  })
  // The account is part of the query, so an identity of another account looks just like one that
  // does not exist. A revoked one gets the same 404.
  const known = (accountId: string, id = '') => {
    const row = state.get<IdentityRow>('SELECT * FROM device_identities WHERE id = ? AND account_id = ?', id, accountId)
    if (!row || row.revoked_at) throw notFound('This identity is not known')
    return row
  }

  return {
    'POST /api/device-link/identities': (request) => {
      const { account, deviceId } = identity.caller(request)
      // `Object()` turns a missing or null `publicKey` into an empty object. Destructuring then
      // does not throw, and the check below answers with invalid parameters.
      const { kty, crv, x, y } = Object(request.body.publicKey) as Record<string, unknown>
      const sound = kty === 'EC' && crv === 'P-256' && KEY_PATTERN.test(String(x)) && KEY_PATTERN.test(String(y))
      // The pattern looks only at the text of the coordinates; whether they name a point of the
      // curve is tried afterwards.
      if (!sound || !isOnCurve(String(x), String(y))) throw invalidParams('"publicKey" must be a P-256 key')
      // This is the JWK thumbprint of RFC 7638: the required members in alphabetical order,
      // without spaces, hashed with SHA-256. The order crv, kty, x, y must stay, because another
      // order gives another hash and the unique pair would no longer recognise a key registered
      // before.
      const thumbprint = createHash('sha256').update(JSON.stringify({ crv, kty, x, y })).digest('base64url')
      // Registering a known key again is not an error: the unique pair makes the insert do
      // nothing, and the old id, device and creation time stay.
      state.run(
        'INSERT OR IGNORE INTO device_identities VALUES (?, ?, ?, ?, ?, ?, ?, NULL)',
        randomUUID(),
        account.id,
        deviceId,
        thumbprint,
        String(x),
        String(y),
        new Date(clock.now()).toISOString(),
      )
      // Reads the row back by thumbprint, since after an ignored insert the valid id is the older
      // one and not the UUID just made.
      const sql = 'SELECT * FROM device_identities WHERE account_id = ? AND thumbprint = ?'
      return record(state.get<IdentityRow>(sql, account.id, thumbprint) as IdentityRow)
    },

    'POST /api/device-link/identities/:id/challenge': (request) => {
      const { account } = identity.caller(request)
      const { id, thumbprint } = known(account.id, request.params.id)
      const message = randomBytes(64)
      return {
        version: 1,
        challengeId: challenges.issue({ identityId: id, message }, randomUUID()),
        membershipId: account.id,
        thumbprint,
        expiresAt: clock.now() + CHALLENGE_MS,
        message: message.toString('base64url'),
      }
    },

    'POST /api/device-link/identities/:id/answer': (request) => {
      const { account } = identity.caller(request)
      const { id, x, y } = known(account.id, request.params.id)
      const challenge = challenges.take(request.body.challengeId)
      // For P-256 the signature is 64 bytes, or 86 characters in base64url without padding, well
      // within the limit of 256.
      const signature = Buffer.from(textField(request.body, 'signature', 256), 'base64url')
      const key = createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y }, format: 'jwk' })
      // A challenge issued for one identity cannot be answered through another. If the challenge
      // is missing, the comparison is with undefined and fails, so `verify` is not reached.
      // 'ieee-p1363' means the plain r and s side by side, as Web Crypto signs; Node would
      // otherwise expect DER.
      const accepted =
        challenge?.identityId === id &&
        verify('sha256', challenge.message, { key, dsaEncoding: 'ieee-p1363' }, signature)
      if (!accepted) throw new Refusal(403, 'PERMISSION_DENIED', 'The answer does not fit the challenge')
      return { accepted: true }
    },
  }
}

/**
 * Node refuses to import a JWK whose point is not on the curve, so a thrown error is the answer
 * here. Without this test such a key would be stored and then throw in each later answer call.
 */
function isOnCurve(x: string, y: string): boolean {
  try {
    createPublicKey({ key: { kty: 'EC', crv: 'P-256', x, y }, format: 'jwk' })
    return true
  } catch {
    return false
  }
}
