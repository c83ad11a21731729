/*
 * Exchanges invitation tokens for web links and the other way round, through the share service of
 * the session's realm. Resolving a link uses a plain request without an account, while creating
 * and revoking go through the account's apiFetch. Answers are checked for shape before use, and
 * the account is checked again after each wait in create and resolve, so that a result doesn't
 * reach a different user.
 */
import { INVITATION_TOKEN } from 'tamber-shared/identifiers'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import type { AuthRealm } from '@/auth/account-key'
import type { ApiFetchOptions } from '@/auth/api-fetch'
import { getActiveMobileSessionRealm, getMobileEndpointForRealm } from '@/auth/session-realm'
import { abortAfter } from '@/lib/abort'
import { CodedError } from '@/lib/coded-error'
import { parseUrl } from '@/lib/parse-url'
import { asRecord, matches } from '@/lib/read-record'
import { httpRequest } from '@/platform/network/http'

const LIMIT_MS = 20_000
const MAX_ANSWER = 8_192
const SHARE_ID = /^[A-Za-z0-9_-]{32}$/
const REVOKE_ATTEMPTS = 2

/** The origin under which invitations have their pages. */
function shareOrigin(configured: string): string {
  const url = parseUrl(configured)
  const isPlain = url && !url.username && !url.password && !url.search && !url.hash && url.pathname === '/'
  // Only a bare origin passes, without credentials, path, query or fragment. Plain http is
  // accepted for loopback addresses alone.
  if (!isPlain || (url.protocol !== 'https:' && !isLoopbackUrl(configured)))
    throw new CodedError('CHAT_ENDPOINT_UNAVAILABLE')
  return url.origin
}
const configuredBase = () => getMobileEndpointForRealm(getActiveMobileSessionRealm(), 'shareBaseUrl')

/** The invitation behind a link that somebody shared. It needs no account. */
export async function resolveChatInviteShare(
  shareId: string,
  signal?: AbortSignal,
  shareBase?: string,
): Promise<string> {
  // Comes before the request because the id becomes part of its path.
  if (!SHARE_ID.test(shareId)) throw new CodedError('INVALID_INVITATION_LINK')
  const base = shareOrigin(shareBase ?? configuredBase())
  // With redirect set to 'error' the request fails instead of following the answer to another
  // address.
  const options = { method: 'POST', cache: 'no-store', redirect: 'error', ...(signal && { signal }) } as const
  const response = await httpRequest(`${base}/api/chat-invites/${shareId}/token`, options)
  if (response.status === 404) throw new CodedError('INVITATION_NOT_FOUND')
  if (response.status !== 200) throw new CodedError('CHAT_ENDPOINT_UNAVAILABLE')
  const text = await response.text()
  // Text over the limit is not parsed at all; the missing token then fails the check below.
  const token = text.length <= MAX_ANSWER ? asRecord(JSON.parse(text))?.token : null
  if (!matches(INVITATION_TOKEN, token)) throw new CodedError('INVALID_CHAT_RESPONSE')
  return token
}

export interface ChatInviteSharesOptions {
  baseUrl(): string
  region: AuthRealm
  realm: AuthRealm
  current(): boolean
  apiFetch(path: string, options: ApiFetchOptions): Promise<unknown>
}
export type ChatInviteShares = ReturnType<typeof createChatInviteShares>

/** Turns invitations into links for the web, and back. */
export function createChatInviteShares({ baseUrl, region, realm, current, apiFetch }: ChatInviteSharesOptions) {
  const check = () => {
    if (!current()) throw new CodedError('OWNER_CHANGED')
  }
  const post = (path: string, body: object) =>
    apiFetch(path, {
      ...{ baseUrl: shareOrigin(baseUrl()), method: 'POST', body, cache: 'no-store', redirect: 'error' },
      ...{ timeoutMs: LIMIT_MS, assertCurrent: check },
    })
  return {
    async create(reference: string, token: string, actorId: string): Promise<string> {
      check()
      const lang = region === 'cn' ? 'zh-CN' : 'en'
      const about = { kind: 'chat-invite', includeAttribution: true }
      const reply = asRecord(
        await post('/api/shares', { ...about, reference, token, actorId, region, lang, authRealm: realm }),
      )
      check()
      // The link is built here and compared with the one in the reply, so a URL on another origin
      // is refused. The id needs its own check, since a missing one would put the word "undefined"
      // into the link.
      const url = `${shareOrigin(baseUrl())}/chat-invite/${reply?.shareId}`
      const isOurs = reply?.schemaVersion === 1 && reply.kind === about.kind && reply.includeAttribution === true
      if (!isOurs || !matches(SHARE_ID, reply.shareId) || reply.url !== url)
        throw new CodedError('CHAT_RESPONSE_INVALID')
      return url
    },
    async resolve(shareId: string): Promise<string> {
      check()
      const limit = abortAfter(LIMIT_MS)
      try {
        const token = await resolveChatInviteShare(shareId, limit.signal, baseUrl())
        check()
        return token
      } finally {
        limit.done()
      }
    },
    /** The invitation itself no longer holds; that its page knows of it is a courtesy. */
    async revoked(shareId: string): Promise<void> {
      // Makes at most two attempts and stops early once the account has changed. A rejected
      // request counts as an attempt, and after the last one the method ends without an error.
      for (let attempt = 0; attempt < REVOKE_ATTEMPTS && current(); attempt++) {
        const path = `/api/chat-invites/${shareId}/revoked`
        const reply = await post(path, { authRealm: realm }).catch(() => null)
        if (asRecord(reply)?.revoked === true) return
      }
    },
  }
}
