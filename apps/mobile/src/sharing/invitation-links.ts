import { INVITATION_TOKEN } from 'tamber-shared/identifiers'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { parseUrl } from '@/lib/parse-url'

/** How long a received provider-share link waits to be copied. */
export const PROVIDER_SHARE_LINK_TTL_MS = 300_000
export type AppHint = 'zephyn' | 'zirarivo' | 'rorazazev'

export interface SharingInvitation {
  invitation: string
  /** Origin and path of the service that made it, without a trailing "/". */
  server: string
}

const MAX_LINK_CHARACTERS = 4_096
const MAX_CHAT_LINK_CHARACTERS = 8_192
const APP_LINK = /^(?:zephyn|zirarivo|rorazazev):\/\/([^/?#]*)([^?#]*)\?([^#]*)$/i

/** The service address in one form, or null when it is neither https nor on this machine. */
function normalizeSharingServer(text: string): string | null {
  const url = parseUrl(text)
  if (!url || url.username || url.password || url.search || url.hash) return null
  if (url.protocol !== 'https:' && !isLoopbackUrl(text)) return null
  return url.origin + url.pathname.replace(/\/+$/, '')
}

function parseAppInvitation(text: string, places: readonly string[]): SharingInvitation | null {
  if (text.length > MAX_LINK_CHARACTERS) return null
  const match = APP_LINK.exec(text)
  if (!match || !places.includes(`${match[1]?.toLowerCase()}${match[2]}`)) return null
  const query = new URLSearchParams(match[3])
  const keys = [...query.keys()].sort()
  if (keys.length !== 2 || keys[0] !== 'invitation' || keys[1] !== 'server') return null
  const invitation = query.get('invitation') ?? ''
  const server = normalizeSharingServer(query.get('server') ?? '')
  return server && INVITATION_TOKEN.test(invitation) ? { invitation, server } : null
}

export function parseSharedTaskInvitationIntent(text: string): SharingInvitation | null {
  return parseAppInvitation(text, ['shared-task/join', 'shared-session', 'shared-session/'])
}

export function parseProviderShareInvitationIntent(text: string): SharingInvitation | null {
  return parseAppInvitation(text, ['provider-share/join'])
}

export function buildProviderShareLink(invitation: string, server: string, appHint: AppHint): string {
  const base = normalizeSharingServer(server)
  if (!base || !INVITATION_TOKEN.test(invitation)) throw new Error('Invalid provider share invitation')
  return `${base}/provider-share/join#${invitation}${appHint === 'zephyn' ? '' : `?app=${appHint}`}`
}

/** The token of a bare invitation or of an app link. */
export function parseChatInvitationToken(text: string): string | null {
  if (text.length > MAX_CHAT_LINK_CHARACTERS) return null
  const trimmed = text.trim()
  const token = /^(?:zephyn|zirarivo|rorazazev):\/\/chat-invite\/([^/?#]+)$/i.exec(trimmed)?.[1] ?? trimmed
  return INVITATION_TOKEN.test(token) ? token : null
}

/** The id in the one web invitation that the text holds. */
export function parseChatInvitationShareId(text: string): string | null {
  const links = text.match(/https?:\/\/[^\s<>"'（）。，]+/gi) ?? []
  const ids = links.flatMap((link) => {
    const url = parseUrl(link)
    const id = /^\/chat-invite\/([A-Za-z0-9_-]{32})$/.exec(url?.pathname ?? '')?.[1]
    const isPlain = url && !url.username && !url.password && !url.search && !url.hash
    return id && isPlain && (url.protocol === 'https:' || isLoopbackUrl(link)) ? [id] : []
  })
  return ids.length === 1 ? (ids[0] as string) : null
}
