/*
 * Turns relay join links, and joins offered from the user's own account, into one pending intent
 * that other code reads, subscribes to or clears. Both entry points write to the same store, so a
 * later one takes the place of an earlier one, and each draws a fresh id from the shared counter.
 */
import { parseRelayJoinLink, type RelayJoinLink } from 'tamber-shared/own-relay/relay-join-link'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent, type MobileAuthOwner } from '@/auth/auth-owner'
import { useStore } from '@/lib/use-store'
import { hasScheme, routePathOf, withLeadingSlash } from './link-paths'
import { PendingIntent } from './pending-intent'

export const RELAY_JOIN_ROUTE = '/relay-join'

export interface RelayJoinIntent {
  id: number
  link: RelayJoinLink | null
  /** An offer of the user's own account, chosen in the app. */
  account?: object
}

/**
 * Ten minutes, for links and account offers alike.
 */
const LIFETIME_MS = 600_000
const pending = new PendingIntent<RelayJoinIntent>()
let sequence = 0

/**
 * A link captured without an account key may outlive a sign-in; one captured under an account
 * lasts while that owner is current.
 */
const isStillTheirs = (captured: MobileAuthOwner) => captured.accountKey === '' || isMobileAuthOwnerCurrent(captured)

export function isRelayJoinPath(text: string): boolean {
  const path = withLeadingSlash(routePathOf(text.trim()))
  return path === '/relay' || path === '/relay/join'
}

export function receiveRelayJoinIntent(text: string): boolean {
  if (!isRelayJoinPath(text)) return false
  const trimmed = text.trim()
  // During an account switch the link is dropped but the path still counts as handled: the intent
  // is stored with a null link, as it is for a link that cannot be parsed.
  const link = getMobileAuthOwner().switching
    ? null
    : parseRelayJoinLink(hasScheme(trimmed) ? trimmed : withLeadingSlash(trimmed))
  const bounds = { lifetimeMs: LIFETIME_MS, survives: isStillTheirs, adopts: true }
  pending.set({ id: ++sequence, link }, link ? bounds : undefined)
  return true
}

export function startRelayAccountJoin(account: object): void {
  // An offer belongs to the account it was made from, so it has the stricter survival rule and
  // does not ask to be adopted.
  pending.set({ id: ++sequence, link: null, account }, { lifetimeMs: LIFETIME_MS, survives: isMobileAuthOwnerCurrent })
}
export const clearRelayJoinIntent = (): void => pending.clear()
export const getPendingRelayJoinIntent = (): RelayJoinIntent | null => pending.get()
export const subscribeRelayJoinIntent = pending.subscribe
export const usePendingRelayJoinIntent = (): RelayJoinIntent | null => useStore(pending)
