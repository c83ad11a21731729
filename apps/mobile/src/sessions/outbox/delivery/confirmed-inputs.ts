import type { MessageRow } from 'tamber-shared/records'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'

/** The folded history as far as it is loaded. Without one, the session's own rows speak. */
export interface HistoryMessages {
  error: unknown
  ready: boolean
  messages: readonly MessageRow[]
}

/** Rows that prove that the computer has an input: none while the history is still being read. */
function authoritativeHistoryMessages(
  view: HistoryMessages | null,
  stored: readonly MessageRow[],
): readonly MessageRow[] {
  if (!view || (view.error && isHistoryViewUnavailable(view.error))) return stored
  return view.ready ? view.messages : []
}

const userClientIds = (rows: readonly MessageRow[]) =>
  rows.flatMap(({ role, clientId }) => (role === 'user' && clientId ? [clientId] : []))

export const confirmedHistoryUserClientIds = (
  view: HistoryMessages | null,
  stored: readonly MessageRow[],
): Set<string> => new Set(userClientIds(authoritativeHistoryMessages(view, stored)))

/** Those after which something followed already. */
export function repliedHistoryUserClientIds(view: HistoryMessages | null, stored: readonly MessageRow[]): Set<string> {
  const confirmed = confirmedHistoryUserClientIds(view, stored)
  const followed = [authoritativeHistoryMessages(view, stored), stored].flatMap((rows) =>
    userClientIds(rows.slice(0, -1)),
  )
  return new Set(followed.filter((clientId) => confirmed.has(clientId)))
}
