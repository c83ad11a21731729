/*
 * Issues and checks signed bearer tokens, with one secret and one epoch kept in the database.
 * `issue` writes the claims, an expiry and the current epoch into a token signed with
 * HMAC-SHA-256, and `read` accepts it while signature, use, expiry and epoch all hold. Raising the
 * epoch ends all earlier tokens at once, without a list of them.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { Clock } from 'tamber-shared/clock'
import { Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'

/** `account` tokens open the person's list of accounts, `access` tokens one account. */
export type TokenUse = 'access' | 'account'
export interface TokenClaims {
  /** Account id, or the person's id in an account token. */
  sub: string
  use: TokenUse
  sessionId: string
  deviceId: string
  orgSlug?: string
  /**
   * In whole seconds, while the clock counts milliseconds.
   */
  exp: number
}

export interface AccessTokens {
  issue(claims: Omit<TokenClaims, 'exp'>): string
  /** Throws the 401 that makes a client refresh. */
  read(authorization: string | undefined, use: TokenUse): TokenClaims
  /** Every token handed out so far counts as expired from now on. */
  expireAll(): void
  /**
   * Counts for tokens issued afterwards, as those handed out carry their own `exp`.
   */
  setLifetime(seconds: number): void
  /** A secret that follows from a text and that only this sandbox can make. */
  deriveSecret(text: string): string
}

const ACCESS_TOKEN_SECONDS = 3_600

const MIGRATIONS = [
  'CREATE TABLE token_keys (id INTEGER PRIMARY KEY, secret BLOB NOT NULL, epoch INTEGER NOT NULL) STRICT',
]

export function createAccessTokens(state: State, clock: Clock): AccessTokens {
  state.migrate('access-tokens', MIGRATIONS)
  // The row has a fixed id, so a random secret is stored the first time and ignored later. Tokens
  // thus stay valid across a restart that keeps the database.
  state.run('INSERT OR IGNORE INTO token_keys (id, secret, epoch) VALUES (1, ?, 0)', randomBytes(32))
  const key = state.get<{ secret: Uint8Array; epoch: number }>('SELECT secret, epoch FROM token_keys WHERE id = 1')
  if (!key) throw new Error('The signing key is missing')
  let { epoch } = key
  let lifetime = ACCESS_TOKEN_SECONDS

  const encode = (value: unknown) => Buffer.from(JSON.stringify(value)).toString('base64url')
  const sign = (text: string) => createHmac('sha256', key.secret).update(text).digest('base64url')
  const header = encode({ alg: 'HS256', typ: 'JWT' })

  return {
    issue(claims) {
      // Rounded down to a second: at 10 900 ms with the usual lifetime, `exp` is 10 + 3600 = 3610.
      const exp = Math.floor(clock.now() / 1000) + lifetime
      const text = `${header}.${encode({ ...claims, exp, epoch })}`
      return `${text}.${sign(text)}`
    },
    read(authorization, use) {
      const token = /^Bearer (\S+)$/i.exec(authorization ?? '')?.[1]
      if (!token) throw new Refusal(401, 'UNAUTHENTICATED', 'Sign in first')
      const [head, body, signature = ''] = token.split('.')
      const expected = Buffer.from(sign(`${head}.${body}`))
      const given = Buffer.from(signature)
      // `timingSafeEqual` throws on buffers of different length, so the lengths are compared
      // first.
      if (given.length !== expected.length || !timingSafeEqual(given, expected))
        throw new Refusal(401, 'INVALID_TOKEN', 'The token is not valid')
      // Parsed only after the signature has matched, so the content is what `issue` wrote.
      const claims = JSON.parse(Buffer.from(body ?? '', 'base64url').toString()) as TokenClaims & { epoch: number }
      if (claims.use !== use) throw new Refusal(401, 'INVALID_TOKEN', 'The token is for something else')
      // A token from an earlier epoch gets the same answer as one past its time.
      if (claims.exp * 1000 <= clock.now() || claims.epoch !== epoch)
        throw new Refusal(401, 'TOKEN_EXPIRED', 'The token has expired')
      return claims
    },
    expireAll() {
      // Memory and row change together: `read` compares with the variable, and the row carries the
      // number over a restart.
      epoch += 1
      state.run('UPDATE token_keys SET epoch = ? WHERE id = 1', epoch)
    },
    setLifetime(seconds) {
      lifetime = seconds
    },
    // The same text gives the same secret for as long as the key stays. The prefix keeps these
    // values apart from token signatures, whose text starts with the encoded header.
    deriveSecret: (text) => createHmac('sha256', key.secret).update(`derived:${text}`).digest('base64url'),
  }
}
