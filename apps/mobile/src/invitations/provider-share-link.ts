/*
 * Recognises provider share links, rebuilds them in a form that can be handed on, and keeps the
 * latest as a pending intent. Receiving runs from the path test through the rebuilding to the
 * pending store, and raises a module-wide sequence number on the way. The screen subscribes to the
 * store, reads that number to notice a new link, and then takes the intent.
 */
import { buildSkeinSharingInvitation, parseSkeinSharingInvitation } from 'tamber-shared/skein/sharing/invitations'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import {
  type AppHint,
  buildProviderShareLink,
  PROVIDER_SHARE_LINK_TTL_MS,
  parseProviderShareInvitationIntent,
} from '@/invitations/invitation-links'
import { withLeadingSlash, withoutScheme } from './link-paths'
import { PendingIntent, sameOrFirstOwner } from './pending-intent'

export const PROVIDER_SHARE_LINK_ROUTE = '/provider-share'

export interface ProviderShareLinkIntent {
  id: number
  /** The link to hand on to a computer; null when the received one was of no use. */
  link: string | null
}

const pending = new PendingIntent<ProviderShareLinkIntent>()
let sequence = 0

/**
 * Cuts the fragment off before looking for the query, so a question mark behind the hash does not
 * count. For example, "/provider-share/join/?a=1#x" gives the path "/provider-share/join", the
 * query "a=1" and hasHash true.
 */
function split(text: string): { path: string; query: string; hasHash: boolean } {
  const whole = withLeadingSlash(withoutScheme(text))
  const hashAt = whole.indexOf('#')
  const beforeHash = hashAt < 0 ? whole : whole.slice(0, hashAt)
  const queryAt = beforeHash.indexOf('?')
  const path = queryAt < 0 ? beforeHash : beforeHash.slice(0, queryAt)
  return {
    path: path.replace(/\/+$/, '') || '/',
    query: queryAt < 0 ? '' : beforeHash.slice(queryAt + 1),
    hasHash: hashAt >= 0,
  }
}

/**
 * The slash in the prefix test keeps out longer names: "/provider-share/join" matches,
 * "/provider-shared" does not.
 */
export function isProviderShareLinkPath(text: string): boolean {
  const { path } = split(text)
  return path === PROVIDER_SHARE_LINK_ROUTE || path.startsWith(`${PROVIDER_SHARE_LINK_ROUTE}/`)
}

/**
 * The rebuilt link keeps the app scheme it came with, in any letter case; other schemes, web links
 * and bare paths fall back to "zephyn".
 */
function appHintOf(text: string): AppHint {
  const scheme = /^([a-z][\w+.-]*):\/\//i.exec(text)?.[1]?.toLowerCase()
  return scheme === 'zirarivo' || scheme === 'rorazazev' ? scheme : 'zephyn'
}

function shareableLink(text: string): string | null {
  const skein =
    parseSkeinSharingInvitation(text, 'provider-share') ??
    parseSkeinSharingInvitation(`zephyn://${text.replace(/^\//, '')}`, 'provider-share')
  // Building may throw as well as parsing, and both must end as null so that the caller can still
  // record the intent.
  try {
    if (skein) return buildSkeinSharingInvitation(skein.receipt, skein.server, appHintOf(text))
    const { path, query, hasHash } = split(text)
    if (path !== `${PROVIDER_SHARE_LINK_ROUTE}/join` || hasHash) return null
    const parsed = parseProviderShareInvitationIntent(`zephyn://provider-share/join?${query}`)
    return parsed && buildProviderShareLink(parsed.invitation, parsed.server, appHintOf(text))
  } catch {
    return null
  }
}

/** Every such path is taken, so that the screen can say that a link was of no use. */
export function receiveProviderShareLinkIntent(text: string): boolean {
  if (!isProviderShareLinkPath(text)) return false
  const link = getMobileAuthOwner().switching ? null : shareableLink(text)
  const bounds = { lifetimeMs: PROVIDER_SHARE_LINK_TTL_MS, survives: sameOrFirstOwner }
  // The number is raised before set is called, so a subscriber told by the store already reads the
  // new one. A null link carries no account's invitation and gets no bounds.
  pending.set({ id: ++sequence, link }, link === null ? undefined : bounds)
  return true
}

export function takeProviderShareLinkIntent(): { link: string | null } | null {
  const intent = pending.take()
  return intent && { link: intent.link }
}
export const clearProviderShareLinkIntent = (): void => pending.clear()
export const getProviderShareLinkIntentSequence = (): number => sequence
export const subscribeProviderShareLinkIntent = pending.subscribe
