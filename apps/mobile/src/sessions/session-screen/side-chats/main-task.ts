import type { SessionRecord } from 'tamber-shared/records'

export const isSideChat = (session: SessionRecord | null | undefined): boolean => session?.source === 'side-chat'

/** The task beside which a conversation stands; null for a side chat that names none. */
export function mainTaskId(session: SessionRecord | null | undefined): string | null {
  if (!session) return null
  if (!isSideChat(session)) return session.id
  return typeof session.parentSessionId === 'string' ? session.parentSessionId : null
}
