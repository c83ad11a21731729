import { isRecord } from 'tamber-shared/is-record'
import { isSignedBy } from 'tamber-shared/skein/signatures'
import { relayCrypto } from '../../self-hosted/relay-crypto.ts'
import { invalidParams } from '../../server/reply.ts'
import type { Routes } from '../../server/router.ts'
import type { Identity } from './identity.ts'

const LIFETIME_MS = 300_000
/** Accounts of this cloud belong to it. */
export const CLOUD_REGION = 'cn'
const NONCE = /^[0-9a-f]{64}$/
const USE = { audience: 'zephyn-skein-sharing', purpose: 'network-session' }
export const IDENTITY_CARD_KEY_PATH = '/api/identity-cards/key'

/** Whom the cloud vouches for; the nonce binds it to one network and one key. */
export interface IdentityClaims {
  accountId: string
  region: 'cn' | 'global'
  nonce: string
  expiresAt: number
}

/** By a card, people prove to somebody else's network who they are, without a token of the cloud's. */
export function identityCardRoutes({ caller, clock, tokens }: Identity): Routes {
  const seed = Buffer.from(tokens.deriveSecret('identity cards'), 'base64url')
  const publicKey = Buffer.from(relayCrypto.ed25519PublicKey(seed)).toString('base64url')
  return {
    'POST /api/me/identity-card': (request) => {
      const { account } = caller(request)
      const { nonce, audience, purpose } = request.body
      const isKnownUse = audience === USE.audience && purpose === USE.purpose
      if (!isKnownUse || typeof nonce !== 'string' || !NONCE.test(nonce)) throw invalidParams('No card for this use')
      const expiresAt = clock.now() + LIFETIME_MS
      const claims: IdentityClaims & typeof USE = {
        ...USE,
        accountId: account.id,
        region: CLOUD_REGION,
        nonce,
        expiresAt,
      }
      const text = Buffer.from(JSON.stringify(claims)).toString('base64url')
      const signature = Buffer.from(relayCrypto.ed25519Sign(seed, Buffer.from(text))).toString('base64url')
      return { card: `${text}.${signature}`, expiresAt: new Date(expiresAt).toISOString() }
    },
    [`GET ${IDENTITY_CARD_KEY_PATH}`]: () => ({ publicKey }),
  }
}

/** Null for a card that has lapsed, that nobody signed, or that was made for something else. */
export function readIdentityCard(publicKey: string, card: unknown, now: number): IdentityClaims | null {
  if (typeof card !== 'string') return null
  const [text = '', signature] = card.split('.')
  if (!isSignedBy(publicKey, text, signature)) return null
  const claims: unknown = JSON.parse(Buffer.from(text, 'base64url').toString())
  const isGood =
    isRecord(claims) &&
    claims.audience === USE.audience &&
    claims.purpose === USE.purpose &&
    Number(claims.expiresAt) > now
  return isGood ? (claims as unknown as IdentityClaims) : null
}
