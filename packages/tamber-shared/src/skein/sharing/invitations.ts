/*
 * Turns a sharing invitation into a link and finds the one invitation in a pasted text or app
 * link. Building checks the receipt, encodes it as a prefixed token and puts that in the fragment
 * of a web address below the server's base. Parsing goes the other way: one of two readers yields
 * kind, token and server, which are then decoded and compared. The building side throws a
 * SkeinError on bad input, while the decoding and parsing side answers null.
 */
import { INVITATION_TOKEN } from '../../identifiers.ts'
import { isRecord } from '../../is-record.ts'
import { parseSecureBase } from '../../secure-url.ts'
import { isIdentifier, isPublicKey } from '../certificates.ts'
import { decodeUtf8, encodeRecord, fromBase64Url } from '../encodings.ts'
import { SkeinError } from '../skein-error.ts'

export type SkeinSharingKind = 'shared-task' | 'provider-share'
export type SkeinSharingRegion = 'cn' | 'global'
/** Leads a guest to what somebody shares in a network of their own, and admits them there. */
export interface SkeinSharingInvitation {
  v: 2
  kind: SkeinSharingKind
  invitation: string
  networkId: string
  resourceId: string
  hostDeviceId: string
  rootPublicKey: string
  region: SkeinSharingRegion
}
export interface ReceivedSharingInvitation {
  server: string
  receipt: SkeinSharingInvitation
}

const TOKEN_PREFIX = 'sk2.'
const MAX_TOKEN_LENGTH = 4_096
const MAX_TEXT_LENGTH = 8_192
/**
 * Counts the fields of SkeinSharingInvitation; one added there must be counted here too, or every
 * complete receipt is refused.
 */
const FIELDS = 8
/**
 * APP_LINK spells these names out again, so a new app has to be added in both.
 */
const APPS = ['zephyn', 'zirarivo', 'rorazazev']
const APP_LINK = /^(?:zephyn|zirarivo|rorazazev):\/\//
const APP_PLACES: Readonly<Record<string, SkeinSharingKind>> = {
  'shared-task/join': 'shared-task',
  'shared-session': 'shared-task',
  'provider-share/join': 'provider-share',
}
/** A web address ends where the sentence around it goes on. */
const WEB_LINK = /https?:\/\/(?:\[[0-9a-fA-F:.]+\])?[^\s<>"'[\])，。！？、（）「」“”‘’]*/g
const WEB_PATH = /\/api\/skein\/(shared-task|provider-share)\/join$/

const isKind = (kind: unknown): kind is SkeinSharingKind => kind === 'shared-task' || kind === 'provider-share'

export function isSkeinSharingInvitation(value: unknown): value is SkeinSharingInvitation {
  // All eight named fields are checked below, so the count leaves no room for an extra key.
  if (!isRecord(value) || Object.keys(value).length !== FIELDS) return false
  const { v, kind, invitation, networkId, resourceId, hostDeviceId, rootPublicKey, region } = value
  return (
    v === 2 &&
    isKind(kind) &&
    typeof invitation === 'string' &&
    INVITATION_TOKEN.test(invitation) &&
    [networkId, resourceId, hostDeviceId].every(isIdentifier) &&
    isPublicKey(rootPublicKey) &&
    (region === 'cn' || region === 'global')
  )
}

export const stripTrailingSlashes = (text: string): string => {
  let end = text.length
  // Ends on an empty text too, since text[-1] is undefined: '/a//' gives '/a' and '//' gives ''.
  while (text[end - 1] === '/') end--
  return text.slice(0, end)
}

/** The service's address in one form. */
function canonicalServer(text: string): string | null {
  const url = parseSecureBase(text)
  return url && url.origin + stripTrailingSlashes(url.pathname)
}

export function encodeSkeinSharingInvitation(receipt: SkeinSharingInvitation): string {
  if (!isSkeinSharingInvitation(receipt)) throw new SkeinError('INVALID_SKEIN_SHARING_INVITATION')
  return TOKEN_PREFIX + encodeRecord(receipt)
}

export function decodeSkeinSharingInvitation(token: string): SkeinSharingInvitation | null {
  // The length is checked before decoding, so an oversized token costs no base64 or JSON work.
  if (typeof token !== 'string' || !token.startsWith(TOKEN_PREFIX) || token.length > MAX_TOKEN_LENGTH) return null
  try {
    const receipt: unknown = JSON.parse(decodeUtf8(fromBase64Url(token.slice(TOKEN_PREFIX.length))))
    return isSkeinSharingInvitation(receipt) ? receipt : null
  } catch {
    return null
  }
}

export function buildSkeinSharingInvitation(receipt: SkeinSharingInvitation, server: string, app = 'zephyn'): string {
  const base = canonicalServer(server)
  if (!base || !APPS.includes(app)) throw new SkeinError('SECURE_SHARING_INVITATION_REQUIRED')
  const token = encodeSkeinSharingInvitation(receipt)
  // Browsers keep what follows '#' to themselves, so the token isn't sent with the request. The
  // app's name goes behind it, and zephyn is left out as the default.
  return `${base}/api/skein/${receipt.kind}/join#${token}${app === 'zephyn' ? '' : `?app=${app}`}`
}

/** The one invitation in a text, or the link that opened the app. */
export function parseSkeinSharingInvitation(text: string, kind?: SkeinSharingKind): ReceivedSharingInvitation | null {
  if (typeof text !== 'string' || text.length > MAX_TEXT_LENGTH) return null
  const trimmed = text.trim()
  // An app link counts only at the very start of the trimmed text, whereas a web link may stand in
  // the middle of a sentence.
  const found = APP_LINK.test(trimmed) ? readAppLink(trimmed) : readWebLink(trimmed)
  const receipt = found && decodeSkeinSharingInvitation(found.token)
  const server = found && canonicalServer(found.server)
  // The link names the kind outside the token as well; the two must agree with each other and with
  // the kind the caller asks for, if any.
  if (!receipt || !server || receipt.kind !== found.kind || (kind && kind !== found.kind)) return null
  return { server, receipt }
}

interface FoundLink {
  kind: SkeinSharingKind
  token: string
  server: string
}

function readAppLink(link: string): FoundLink | null {
  const [, place = '', query = ''] = /^[a-z]+:\/\/([^?#]*)\?([^#]*)$/.exec(link) ?? []
  // hasOwn keeps a place such as 'constructor' from finding something inherited.
  const kind = Object.hasOwn(APP_PLACES, place) && APP_PLACES[place]
  const values = new URLSearchParams(query)
  // Exactly one of each: a repeated key would give 'invitation,invitation,server'.
  if (!kind || [...values.keys()].sort().join() !== 'invitation,server') return null
  return { kind, token: values.get('invitation') ?? '', server: values.get('server') ?? '' }
}

function readWebLink(text: string): FoundLink | null {
  const candidates = (text.match(WEB_LINK) ?? []).flatMap((candidate) => {
    // The full stop of a sentence clings to the match: 'join#sk2.abc.' loses its last dot here.
    const address = candidate.replace(/[.,;!?]+$/, '')
    const url = URL.canParse(address) ? new URL(address) : null
    return url && WEB_PATH.test(url.pathname) ? [url] : []
  })
  const [url, ...others] = candidates
  // Two invitations are refused like none, even if it is the same link twice, because the text
  // must hold exactly one.
  if (!url || others.length > 0 || url.username || url.password || url.search) return null
  // '#sk2.abc?app=zirarivo' splits into the token and 'app=zirarivo'; a second '?' fills `more`
  // and is refused.
  const [token = '', app, ...more] = url.hash.slice(1).split('?')
  if (more.length > 0 || (app !== undefined && !APPS.some((name) => app === `app=${name}`))) return null
  const kind = WEB_PATH.exec(url.pathname)?.[1] as SkeinSharingKind
  // Cutting off the path's tail leaves what stood before it, so a server below a sub-path is kept
  // whole.
  return { kind, token, server: url.origin + url.pathname.replace(WEB_PATH, '') }
}

/** Under this name the service of a region knows an account, also one of the other region. */
export const skeinSharingSubject = (
  accountId: string,
  localRegion: SkeinSharingRegion,
  hostRegion: SkeinSharingRegion,
): string => (localRegion === hostRegion ? accountId : `x:${localRegion}:${accountId}`)
