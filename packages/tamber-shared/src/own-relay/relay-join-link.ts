/*
 * Builds and reads the link that carries a relay's address and pairing data to a phone. Both
 * directions apply the same patterns and the same address normalisation, so a field the builder
 * refuses the parser refuses as well. They differ in how they fail: building throws, while parsing
 * returns null. A link needs either a pairing code or, without one, a short Skein code together
 * with a relay id.
 */
import { KEY_PATTERN } from '../identifiers.ts'

export const RELAY_JOIN_HOST = 'relay'
export const RELAY_JOIN_PATH = '/join'

/** What joins a phone to somebody's own relay. */
export interface RelayJoinLink {
  baseUrl: string
  /** Pairs with the relay; absent on links that lead into its peer network only. */
  code?: string
  ownerPublicKey: string
  pairSecret: string
  skeinCode?: string
  tenantCode?: string
  ownerAccountTag?: string
  ownerName?: string
  relayId?: string
}

const MAX_CHARACTERS = 2_048
const APPS = ['zephyn', 'zirarivo', 'rorazazev']
/**
 * Accepts the app schemes and the bare path form, in either letter case. The one captured group is
 * the query, which the parser reads.
 */
const SHAPE = /^(?:(?:zephyn|zirarivo|rorazazev):\/\/relay\/join|\/relay\/join)\/?\?(.+)$/i
const CODE = /^[A-Za-z0-9_-]{16,256}$/
const SHORT_CODE = /^[A-Za-z0-9_-]{32}$/
const SECRET = /^[A-Za-z0-9_-]{43}$/
const ACCOUNT_TAG = /^[A-Za-z0-9_-]{22}$/
export const RELAY_ID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/

/** The relay's address in its one form: no credentials, query or trailing "/". */
export function normalizeRelayBaseUrl(text: string): string | null {
  let url: URL
  try {
    url = new URL(text.trim())
  } catch {
    return null
  }
  if (!/^https?:$/.test(url.protocol) || url.username || url.password || url.search || url.hash || !url.host)
    return null
  // A root path "/" becomes empty, so an address with or without the final slash gives the same
  // text.
  const path = url.pathname.replace(/\/+$/, '')
  // Rebuilt from the parsed parts, so a lone "?" or "#", which URL reports as empty search or
  // hash, disappears here.
  return path.startsWith('/api/device-link') ? null : `${url.protocol}//${url.host}${path}`
}

export type RelayJoinLinkFields = RelayJoinLink & { app: string }

export function buildRelayJoinLink(fields: RelayJoinLinkFields): string {
  const { app, code, ownerPublicKey, pairSecret, skeinCode, tenantCode, ownerAccountTag, relayId } = fields
  const baseUrl = normalizeRelayBaseUrl(fields.baseUrl)
  // A given code decides alone, even when malformed; the Skein route is considered only when code
  // is undefined. The form of skeinCode is checked further down.
  const leadsSomewhere = code !== undefined ? CODE.test(code) : skeinCode !== undefined && RELAY_ID.test(relayId ?? '')
  if (!baseUrl || !APPS.includes(app) || !KEY_PATTERN.test(ownerPublicKey) || !SECRET.test(pairSecret))
    throw new Error('Invalid relay join link')
  if (!leadsSomewhere) throw new Error('Invalid relay join link')
  const query = new URLSearchParams({ u: baseUrl, ...(code && { c: code }), o: ownerPublicKey, s: pairSecret })
  if (skeinCode !== undefined) {
    if (!SHORT_CODE.test(skeinCode)) throw new Error('Invalid Skein join code')
    query.set('a', skeinCode)
  }
  // Both or neither: a missing half becomes "", which cannot match its fixed-length pattern and so
  // throws.
  if (tenantCode !== undefined || ownerAccountTag !== undefined) {
    if (!SHORT_CODE.test(tenantCode ?? '') || !ACCOUNT_TAG.test(ownerAccountTag ?? ''))
      throw new Error('Invalid relay share code')
    query.set('g', tenantCode as string)
    query.set('h', ownerAccountTag as string)
  }
  // The relay id travels only without a code; one passed beside a code is left out silently.
  if (code === undefined) query.set('r', relayId as string)
  const ownerName = fields.ownerName?.trim()
  // A name over 64 characters is dropped instead of failing the link, since it is optional.
  if (ownerName && ownerName.length <= 64) query.set('n', ownerName)
  return `${app}://${RELAY_JOIN_HOST}${RELAY_JOIN_PATH}?${query}`
}

export function parseRelayJoinLink(text: string): RelayJoinLink | null {
  const trimmed = text.trim()
  if (trimmed.length > MAX_CHARACTERS) return null
  // Text of the wrong shape yields an empty query, so the address check below fails and the result
  // is null.
  const query = new URLSearchParams(SHAPE.exec(trimmed)?.[1] ?? '')
  // Three outcomes: undefined for an absent key, null for a malformed value, otherwise the text.
  // The checks below depend on telling the first two apart.
  const value = (key: string, form: RegExp) => {
    const given = query.get(key)
    return given === null ? undefined : form.test(given) ? given : null
  }
  const baseUrl = normalizeRelayBaseUrl(query.get('u') ?? '')
  const code = value('c', CODE)
  const ownerPublicKey = value('o', KEY_PATTERN)
  const pairSecret = value('s', SECRET)
  const skeinCode = value('a', SHORT_CODE)
  const tenantCode = value('g', SHORT_CODE)
  const ownerAccountTag = value('h', ACCOUNT_TAG)
  if (!baseUrl || !ownerPublicKey || !pairSecret) return null
  // A malformed optional field refuses the whole link; it is not treated as absent.
  if (code === null || skeinCode === null || tenantCode === null || ownerAccountTag === null) return null
  if ((tenantCode === undefined) !== (ownerAccountTag === undefined)) return null
  // With a code present, "r" is not even read, so its content cannot affect the result.
  const relayId = code === undefined ? value('r', RELAY_ID) : undefined
  if (code === undefined && (!skeinCode || !relayId)) return null
  const ownerName = query.get('n')?.trim()
  return {
    baseUrl,
    ...(code && { code }),
    ownerPublicKey,
    pairSecret,
    ...(skeinCode && { skeinCode }),
    ...(tenantCode && ownerAccountTag && { tenantCode, ownerAccountTag }),
    ...(ownerName && ownerName.length <= 64 && { ownerName }),
    ...(relayId && { relayId }),
  }
}
