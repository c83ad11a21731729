/*
 * Checks untyped messages about signing in for a plugin and returns them as narrow typed values.
 * Requests come in three kinds: a device page, a browser page, and a loopback flow whose page must
 * answer to a callback on this machine. Addresses go through a shared strict reader first and
 * leave in the normal form that URL gives them. Most of the readers throw, with one error for bad
 * authorization data and another for unusable pages or device offers; the notice that a device
 * page was opened yields null instead.
 */
import { isRecord } from '../is-record.ts'
import { matches, readName } from '../read-record.ts'
import { isServiceUrl } from '../secure-url.ts'
import { CONTROL_CHARACTER, exactRecord, oauthNonce, PluginChannelError, unavailable } from './records.ts'

const invalid = () => new PluginChannelError('PLUGIN_AUTHORIZATION_INVALID')
const OAUTH_STATE = /^[A-Za-z0-9._~-]{16,512}$/
const CHALLENGE = /^[A-Za-z0-9_-]{43}$/
/**
 * URL keeps the brackets around an IPv6 hostname, so the entry needs them too.
 */
const LOOPBACK_HOSTS = ['127.0.0.1', '[::1]', 'localhost']
const FIRST_OPEN_PORT = 1024

export type PluginAuthorizationRequest =
  | { kind: 'device'; url: string; userCode?: string; expiresAt?: number }
  | { kind: 'browser'; url: string; expiresAt?: number }
  | { kind: 'loopback'; url: string; callbackUrl: string; state: string }
export interface PluginAuthorizationOffer {
  kind: 'authorization'
  state: string
  request: PluginAuthorizationRequest
}
export type PluginAuthorizationResult =
  | { kind: 'opened' }
  | { kind: 'callback'; state: string; code: string }
  | { kind: 'callback'; state: string; error: string }
export interface PluginDeviceOffer {
  kind: 'device'
  authorizeUrl: string
  state: string
  userCode?: string
}

function parseAddress(text: unknown, longest: number): URL | null {
  // Tested on the raw text because URL would strip tabs and line breaks and turn backslashes into
  // slashes, hiding them from later checks.
  if (typeof text !== 'string' || text.length > longest || /[\s\\]/.test(text) || CONTROL_CHARACTER.test(text))
    return null
  return URL.canParse(text) ? new URL(text) : null
}

/**
 * A page on which people sign in, in its normal form: public and encrypted. While the app's own services (`home`) run
 * on this machine, so may the page.
 */
export function parseDeviceAuthorizationUrl(text: unknown, home = ''): string {
  const url = parseAddress(text, 8_192)
  // A bare trailing "#" leaves url.hash empty, so the raw text is searched as well.
  if (!url || url.username || url.password || url.hash || String(text).includes('#')) throw unavailable()
  const { hostname } = url
  const isNumeric = /^[\d.]+$/.test(hostname)
  // The name needs a dot and may not be digits and dots only. A bracketed IPv6 host fails the
  // character set.
  const isPublic = /^[A-Za-z0-9.-]+$/.test(hostname) && hostname.includes('.') && !isNumeric
  if (url.protocol === 'https:' && isPublic && !hostname.endsWith('.localhost')) return url.href
  if (url.protocol === 'http:' && isServiceUrl(url.href, home)) return url.href
  throw unavailable()
}

export function parseAuthorizationCallbackUrl(text: unknown): string {
  const url = parseAddress(text, 2_048)
  // Looks for "?" and "#" in the raw text, because URL reports empty search and hash when nothing
  // follows them.
  const isPlain = url && !url.username && !url.password && !/[?#]/.test(String(text))
  if (!isPlain || url.protocol !== 'http:' || !LOOPBACK_HOSTS.includes(url.hostname)) throw invalid()
  // An omitted port, or the default 80, reads as "" and becomes 0, so the callback has to name a
  // port of 1024 or above.
  if (Number(url.port) < FIRST_OPEN_PORT) throw invalid()
  return url.href
}

export function parseAuthorizationUserCode(text: unknown): string {
  // One to 32 characters; spaces and hyphens may stand inside but not at either end.
  if (matches(/^[A-Za-z0-9](?:[A-Za-z0-9 -]{0,30}[A-Za-z0-9])?$/, text)) return text
  throw invalid()
}

export function parsePluginAuthorizationRequest(value: unknown, home = ''): PluginAuthorizationRequest {
  if (!isRecord(value)) throw invalid()
  const url = parseDeviceAuthorizationUrl(value.url, home)
  const { kind, state, userCode, expiresAt } = value
  // URL drops an explicit 443 from an https address, so only other ports are refused here.
  if (url.startsWith('https:') && new URL(url).port) throw invalid()
  if (kind === 'loopback') {
    if (!exactRecord(value, ['kind', 'url', 'callbackUrl', 'state']) || !matches(OAUTH_STATE, state)) throw invalid()
    const callbackUrl = parseAuthorizationCallbackUrl(value.callbackUrl)
    // Compares with the normalised callback: one given without a path gains a final "/", and
    // redirect_uri must carry that slash too.
    if (!asksForCode(url, callbackUrl, state)) throw invalid()
    return { kind, url, callbackUrl, state }
  }
  if (kind !== 'device' && kind !== 'browser') throw invalid()
  // Optional keys join the expected list only when the record owns them, so a userCode on a
  // browser request is still an unexpected key.
  const optional = (kind === 'device' ? ['userCode', 'expiresAt'] : ['expiresAt']).filter((key) =>
    Object.hasOwn(value, key),
  )
  if (!exactRecord(value, ['kind', 'url', ...optional])) throw invalid()
  if (expiresAt !== undefined && !(Number.isSafeInteger(expiresAt) && (expiresAt as number) > 0)) throw invalid()
  const ends = expiresAt === undefined ? {} : { expiresAt: expiresAt as number }
  if (kind === 'browser') return { kind, url, ...ends }
  return { kind, url, ...(userCode !== undefined && { userCode: parseAuthorizationUserCode(userCode) }), ...ends }
}

/** The page must send its answer to this very callback, and to nobody who lacks the computer's half of the proof. */
function asksForCode(url: string, callbackUrl: string, state: string): boolean {
  const query = new URL(url).searchParams
  const names = ['state', 'redirect_uri', 'response_type', 'client_id', 'code_challenge', 'code_challenge_method']
  // Each name must occur exactly once. get() returns just the first of several, so a duplicate
  // could otherwise say something else than what is checked here.
  if (!names.every((name) => query.getAll(name).length === 1)) return false
  const isOwn = query.get('state') === state && query.get('redirect_uri') === callbackUrl
  const isCode = query.get('response_type') === 'code' && query.get('client_id') !== ''
  return (
    isOwn && isCode && query.get('code_challenge_method') === 'S256' && matches(CHALLENGE, query.get('code_challenge'))
  )
}

export function parsePluginAuthorizationOffer(value: unknown, home = ''): PluginAuthorizationOffer {
  const record = exactRecord(value, ['kind', 'state', 'request'])
  if (record?.kind !== 'authorization' || !oauthNonce(record.state)) throw invalid()
  return { kind: 'authorization', state: record.state, request: parsePluginAuthorizationRequest(record.request, home) }
}

export function parsePluginAuthorizationResult(value: unknown): PluginAuthorizationResult {
  if (!isRecord(value)) throw invalid()
  const { kind, state, code, error } = value
  if (kind === 'opened' && exactRecord(value, ['kind'])) return { kind }
  if (kind !== 'callback' || !matches(OAUTH_STATE, state)) throw invalid()
  // Owning a "code" key settles the branch: a bad code ends in the throw below and is never reread
  // as an error answer.
  if (Object.hasOwn(value, 'code')) {
    const text = readName(code, 8_192)
    const isCode = text !== null && !CONTROL_CHARACTER.test(text)
    if (isCode && exactRecord(value, ['kind', 'state', 'code'])) return { kind, state, code: text }
  } else if (matches(/^[A-Za-z0-9_.-]{1,128}$/, error) && exactRecord(value, ['kind', 'state', 'error'])) {
    return { kind, state, error }
  }
  throw invalid()
}

export function parsePluginDeviceOffer(value: unknown, home = ''): PluginDeviceOffer {
  const hasCode = isRecord(value) && Object.hasOwn(value, 'userCode')
  const record = exactRecord(value, ['kind', 'authorizeUrl', 'state', ...(hasCode ? ['userCode'] : [])])
  if (record?.kind !== 'device' || !oauthNonce(record.state)) throw unavailable()
  const { state, userCode } = record
  // Stricter than the code form in authorization requests: two groups of four capitals or digits
  // joined by a hyphen.
  if (hasCode && !matches(/^[A-Z0-9]{4}-[A-Z0-9]{4}$/, userCode)) throw unavailable()
  const authorizeUrl = parseDeviceAuthorizationUrl(record.authorizeUrl, home)
  return { kind: 'device', authorizeUrl, state, ...(hasCode && { userCode: userCode as string }) }
}

export function parsePluginDeviceOpened(value: unknown): { kind: 'device-opened'; state: string } | null {
  const record = exactRecord(value, ['kind', 'state'])
  return record?.kind === 'device-opened' && oauthNonce(record.state)
    ? { kind: record.kind, state: record.state }
    : null
}
