/*
 * Keeps the one group invitation that the invite sheet works on. It comes in as a link through
 * receiveChatInviteLink, or the sheet is opened empty and setManualChatInviteLink fills in what is
 * typed. Whichever came first stays until closeChatInvite is called with its id.
 */
import { parseChatInvitationShareId, parseChatInvitationToken } from '@/invitations/invitation-links'
import { useStore } from '@/lib/use-store'
import { PendingIntent } from './pending-intent'

export interface ChatInviteIntent {
  id: number
  /** Absent when the user opened the sheet to type one. */
  link?: string
  /** Another invitation arrived while this one is on screen. */
  hasOtherInvitation: boolean
  manualLink?: string
  /** The shared link that led to `manualLink`. */
  manualSourceLink?: string
}

/**
 * Set without bounds throughout, so neither time nor a change of account removes it.
 */
const pending = new PendingIntent<ChatInviteIntent>()
let sequence = 0

const ANY_SCHEME = /^(?:https?|zephyn|zirarivo|rorazazev):\/\//i

export function isChatInviteLinkPath(text: string): boolean {
  return /(?:^|\/)chat-invite(?:\/|$)/i.test(text.split(/[?#]/)[0] as string)
}

function canonicalInvite(text: string): string | null {
  const token = parseChatInvitationToken(text.startsWith('/') ? `zephyn:/${text}` : text)
  if (token) return `zephyn://chat-invite/${token}`
  return parseChatInvitationShareId(text) ? text.trim() : null
}

function isSameInvitation(a: string | undefined, b: string): boolean {
  if (a === undefined) return false
  // Two web links with the same id are the same invitation, whatever their host. Without the null
  // check, any two links without an id would match.
  const shareId = parseChatInvitationShareId(a)
  return a === b || (shareId !== null && shareId === parseChatInvitationShareId(b))
}

export function parseChatInviteLink(text: string): string | null {
  return ANY_SCHEME.test(text) && isChatInviteLinkPath(text) ? canonicalInvite(text) : null
}

/** A second invitation never takes the place of the one on screen; that one only learns of it. */
export function receiveChatInviteLink(text: string): boolean {
  if (!isChatInviteLinkPath(text)) return false
  // A link with a broken token still opens the sheet, with nothing behind the slash.
  const link = canonicalInvite(text) ?? 'zephyn://chat-invite/'
  const current = pending.get()
  if (!current) {
    pending.set({ id: ++sequence, link, hasOtherInvitation: false })
    return true
  }
  const isKnown =
    isSameInvitation(current.link ?? current.manualLink, link) || isSameInvitation(current.manualSourceLink, link)
  // Raised once, since each set notifies the subscribers.
  if (!isKnown && !current.hasOtherInvitation) pending.set({ ...current, hasOtherInvitation: true })
  return true
}

export function openManualChatInvite(): void {
  if (!pending.get()) pending.set({ id: ++sequence, hasOtherInvitation: false })
}

export function setManualChatInviteLink(id: number, text: string): void {
  const current = pending.get()
  // A late call from a closed sheet has an old id, and a received link can't be typed over.
  if (current?.id !== id || current.link !== undefined) return
  const manualLink = parseChatInviteLink(text) ?? undefined
  if (manualLink === current.manualLink) return
  const { manualLink: before, manualSourceLink: source, ...rest } = current
  // Remembers the web link that a token replaced. Typing web link W and then token link T keeps W
  // as the source; a further token link keeps W as well. Another web link, or text that is no
  // invitation, drops it.
  const sourceLink =
    !manualLink || parseChatInvitationShareId(manualLink)
      ? undefined
      : before && parseChatInvitationShareId(before)
        ? before
        : source
  pending.set({ ...rest, ...(manualLink && { manualLink }), ...(sourceLink && { manualSourceLink: sourceLink }) })
}

export function closeChatInvite(id: number): void {
  if (pending.get()?.id === id) pending.clear()
}
export const getChatInviteIntent = (): ChatInviteIntent | null => pending.get()
export const getChatInviteSequence = (): number => sequence
export const subscribeChatInviteIntent = pending.subscribe
export const useChatInviteIntent = (): ChatInviteIntent | null => useStore(pending)
