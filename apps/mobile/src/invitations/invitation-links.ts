import { INVITATION_TOKEN } from 'tamber-shared/identifiers'
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { cutWhole } from '@/lib/cut-whole'
import { parseUrl } from '@/lib/parse-url'

export const SHARED_TASK_INVITATION_PATH = '/shared-task/join'
export const PROVIDER_SHARE_INVITATION_PATH = '/provider-share/join'
/** How long a received provider-share link waits to be copied. */
export const PROVIDER_SHARE_LINK_TTL_MS = 300_000

const APP_HINTS = ['zephyn', 'zirarivo', 'rorazazev'] as const
/** Which edition's app a web link leads to; the first is never written down. */
export type AppHint = (typeof APP_HINTS)[number]

export interface SharingInvitation {
  invitation: string
  /** Origin and path of the service that made it, without a trailing "/". */
  server: string
}
export type SharedTaskInvitationResult =
  { ok: true; invitation: string } | { ok: false; reason: 'invalid' | 'different-server' }

const MAX_LINK_CHARACTERS = 4_096
const MAX_TEXT_CHARACTERS = 8_192
const MAX_NAME_LENGTH = 32
const APP_LINK = /^(?:zephyn|zirarivo|rorazazev):\/\/([^/?#]*)([^?#]*)\?([^#]*)$/i
/** A web address ends where the sentence around it goes on. */
const WEB_LINK = /https?:\/\/(?:\[[0-9a-fA-F:.]+\])?[^\s<>"'[\])，。！？、（）「」“”‘’]*/g
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what it looks for
const CONTROL_CHARACTERS = /[\u0000-\u001f\u007f]/g

const isInvitationToken = (value: unknown): value is string => typeof value === 'string' && INVITATION_TOKEN.test(value)
export const isSharedTaskInvitation = isInvitationToken

/** The service address in one form, or null when it is neither https nor on this machine. */
export function sharedTaskInvitationServer(text: string): string | null {
  const url = parseUrl(text)
  if (!url || url.username || url.password || url.search || url.hash) return null
  if (url.protocol !== 'https:' && !isLoopbackUrl(url.href)) return null
  return url.origin + url.pathname.replace(/\/+$/, '')
}

function buildWebLink(path: string, invitation: string, server: string, app: AppHint): string | null {
  const base = sharedTaskInvitationServer(server)
  if (!base || !isInvitationToken(invitation) || !APP_HINTS.includes(app)) return null
  return `${base}${path}#${invitation}${app === 'zephyn' ? '' : `?app=${app}`}`
}

/** The addresses in a text that one of these kinds of link could be. */
function webLinksIn(text: string, trailing: RegExp, fits: (url: URL) => boolean): URL[] {
  const links = text.trim().match(WEB_LINK) ?? []
  return links.flatMap((link) => {
    const url = parseUrl(link.replace(trailing, ''))
    return url && fits(url) ? [url] : []
  })
}

/** An invitation that is a page of the service, as the link that opens the installed app. */
export function appLinkOfInvitationPage(address: string): string | null {
  for (const path of [SHARED_TASK_INVITATION_PATH, PROVIDER_SHARE_INVITATION_PATH]) {
    const found = findWebInvitation(address, path)
    const app = APP_HINTS.find((hint) => address.endsWith(`?app=${hint}`)) ?? 'zephyn'
    if (found) return `${app}:/${path}?${new URLSearchParams({ ...found })}`
  }
  return null
}

/** The one invitation of this kind in a text. */
function findWebInvitation(text: string, path: string): SharingInvitation | null {
  if (text.length > MAX_TEXT_CHARACTERS) return null
  const [url, ...others] = webLinksIn(text, /[.,;!?]+$/, ({ pathname }) => pathname.endsWith(path))
  if (!url || others.length > 0 || url.search || url.username || url.password) return null
  const [invitation, app, ...more] = url.hash.slice(1).split('?')
  const isHinted = app === undefined || APP_HINTS.some((hint) => app === `app=${hint}`)
  const server = sharedTaskInvitationServer(url.origin + url.pathname.slice(0, -path.length))
  return server && isHinted && more.length === 0 && isInvitationToken(invitation) ? { invitation, server } : null
}

function parseAppInvitation(text: string, places: readonly string[]): SharingInvitation | null {
  if (text.length > MAX_LINK_CHARACTERS) return null
  const match = APP_LINK.exec(text)
  if (!match || !places.includes(`${match[1]?.toLowerCase()}${match[2]}`)) return null
  const query = new URLSearchParams(match[3])
  const keys = [...query.keys()].sort()
  if (keys.length !== 2 || keys[0] !== 'invitation' || keys[1] !== 'server') return null
  const invitation = query.get('invitation')
  const server = sharedTaskInvitationServer(query.get('server') ?? '')
  return server && isInvitationToken(invitation) ? { invitation, server } : null
}

// Shared tasks

export function buildSharedTaskInvitationLink(invitation: string, server: string, app: AppHint = 'zephyn'): string {
  const link = buildWebLink(SHARED_TASK_INVITATION_PATH, invitation, server, app)
  if (!link) throw new Error('Invalid shared task invitation')
  return link
}

/** The invitation that somebody pasted: bare, or in a link to the service that this app uses. */
export function parseSharedTaskInvitation(text: string, expectedServer: string): SharedTaskInvitationResult {
  if (text.length > MAX_TEXT_CHARACTERS) return { ok: false, reason: 'invalid' }
  const bare = text.trim()
  if (isInvitationToken(bare)) return { ok: true, invitation: bare }
  const found = findWebInvitation(text, SHARED_TASK_INVITATION_PATH)
  if (!found) return { ok: false, reason: 'invalid' }
  return found.server === sharedTaskInvitationServer(expectedServer)
    ? { ok: true, invitation: found.invitation }
    : { ok: false, reason: 'different-server' }
}

export const parseSharedTaskInvitationIntent = (text: string): SharingInvitation | null =>
  parseAppInvitation(text, ['shared-task/join', 'shared-session'])

/** Under what name the user appears to the others. */
export function sharedTaskAccountName(name: string | null | undefined): string {
  return cutWhole((name ?? '').replace(CONTROL_CHARACTERS, '').trim(), MAX_NAME_LENGTH) || 'Zephyn'
}

// Provider shares

export function buildProviderShareLink(invitation: string, server: string, app: AppHint = 'zephyn'): string {
  const link = buildWebLink(PROVIDER_SHARE_INVITATION_PATH, invitation, server, app)
  if (!link) throw new Error('Invalid provider share invitation')
  return link
}
export const parseProviderShareInvitationIntent = (text: string): SharingInvitation | null =>
  parseAppInvitation(text, ['provider-share/join'])
export const parseProviderShareLink = (text: string): SharingInvitation | null =>
  findWebInvitation(text, PROVIDER_SHARE_INVITATION_PATH)

/** Whose service made the invitation. */
export function providerShareLinkRegion<Region extends string>(
  { server }: SharingInvitation,
  servers: Readonly<Partial<Record<Region, string>>>,
): Region | null {
  const regions = Object.keys(servers) as Region[]
  return regions.find((region) => sharedTaskInvitationServer(servers[region] ?? '') === server) ?? null
}

// Groups

/** The token of a bare invitation or of an app link. */
export function parseChatInvitationToken(text: string): string | null {
  if (text.length > MAX_TEXT_CHARACTERS) return null
  const trimmed = text.trim()
  const token = /^(?:zephyn|zirarivo|rorazazev):\/\/chat-invite\/([^/?#]+)$/.exec(trimmed)?.[1] ?? trimmed
  return isInvitationToken(token) ? token : null
}

/** The id in the one web invitation that the text holds. */
export function parseChatInvitationShareId(text: string): string | null {
  if (text.length > MAX_TEXT_CHARACTERS) return null
  const [url, ...others] = webLinksIn(text, /[.,;!]+$/, ({ pathname }) => pathname.startsWith('/chat-invite/'))
  if (!url || others.length > 0 || url.username || url.password || url.search || url.hash) return null
  if (url.protocol !== 'https:' && !isLoopbackUrl(url.href)) return null
  return /^\/chat-invite\/([A-Za-z0-9_-]{32})$/.exec(url.pathname)?.[1] ?? null
}
