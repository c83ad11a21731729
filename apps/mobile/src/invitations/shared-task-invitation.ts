/*
 * Accepts shared task invitations in two forms, peer network or ordinary, and keeps the latest as
 * a pending intent for the rest of the app. The text is parsed first; a valid invitation then
 * replaces the one waiting, bounded by a lifetime and by the account it arrived under.
 */
import { buildSkeinSharingInvitation, parseSkeinSharingInvitation } from 'tamber-shared/skein/sharing/invitations'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { parseSharedTaskInvitationIntent, type SharingInvitation } from '@/invitations/invitation-links'
import { useStore } from '@/lib/use-store'
import { PendingIntent } from './pending-intent'

export interface SharedTaskInvitationIntent extends SharingInvitation {
  /** Present when the peer network made the invitation: its web link. */
  link?: string
  expiresAt: number
}

/**
 * Fifteen minutes, used both for the store's limit and for the expiresAt that readers see.
 */
const LIFETIME_MS = 900_000
const pending = new PendingIntent<SharedTaskInvitationIntent>()

/**
 * The peer form is tried first; its link is rebuilt from the parsed receipt, not copied from the
 * text.
 */
function parse(text: string): Omit<SharedTaskInvitationIntent, 'expiresAt'> | null {
  const skein = parseSkeinSharingInvitation(text, 'shared-task')
  if (!skein) return parseSharedTaskInvitationIntent(text)
  const { server, receipt } = skein
  return { invitation: receipt.invitation, server, link: buildSkeinSharingInvitation(receipt, server) }
}

/** False when the text is no such invitation. */
export function receiveSharedTaskInvitationIntent(text: string): boolean {
  const invitation = parse(text)
  if (!invitation) return false
  // Clearing comes before the switching check, so a new invitation drops the older one even when
  // it is not kept itself.
  pending.clear()
  // An invitation for whoever is just leaving is not one for who comes next.
  if (getMobileAuthOwner().switching) return true
  pending.set(
    { ...invitation, expiresAt: Date.now() + LIFETIME_MS },
    {
      lifetimeMs: LIFETIME_MS,
      adopts: true,
      // An invitation that arrived without an account passes to whoever signs in, but not while a
      // switch is still running.
      survives: (captured, next) => !next.switching && (!captured.accountKey || isMobileAuthOwnerCurrent(captured)),
    },
  )
  return true
}

export const clearSharedTaskInvitationIntent = (): void => pending.clear()
export const getPendingSharedTaskInvitationIntent = (): SharedTaskInvitationIntent | null => pending.get()
export const subscribeSharedTaskInvitationIntent = pending.subscribe
export const usePendingSharedTaskInvitationIntent = (): SharedTaskInvitationIntent | null => useStore(pending)
