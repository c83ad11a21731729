/*
 * Answers whether the phone can show a sent message from its own disk, writing there first if
 * needed. An open history view is asked first, then the stored view, then the plain message rows.
 * `isCurrent` belongs to the caller and is asked again after waits, because the work may be
 * outdated by then.
 */
import { historyViewLeaves } from 'tamber-shared/history/history-items'
import type { MessageRow } from 'tamber-shared/records'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import { historyDiskAuthority } from '../../history-view/disk/history-disk-authority'
import { getCachedSessionMessages, replaceCachedSessionMessages } from '../../history-view/disk/session-message-cache'
import { readHistoryDisk, writeHistoryDisk } from '../../history-view/disk/stored-history-view'
import type { HistoryViewSnapshot } from '../../history-view/history-view-types'
import { findRemoteHistoryView } from '../../history-view/reads/remote-history-views'
import { remoteSessionStore } from '../../store/remote-session-store'

const isUserMessage = (clientId: string) => (row: Pick<MessageRow, 'role' | 'clientId'>) =>
  row.role === 'user' && row.clientId === clientId

/** A history that begins after the message counts: older pages are read from the computer whenever somebody asks. */
function covers({ ready, items }: HistoryViewSnapshot, clientId: string, known: MessageRow | undefined): boolean {
  const shown = historyViewLeaves(items).flatMap((leaf) => (leaf.type === 'messages' ? leaf.messages : []))
  // A view that is not ready covers nothing; a ready one that shows the message covers it at once.
  if (!ready || shown.some(isUserMessage(clientId))) return ready
  const first: MessageRow | undefined = shown[0]
  // What follows compares the message with the first shown row, which needs both rows and a finite
  // row id on each. Otherwise the order is unknown and the answer is no.
  if (!known || !first || !Number.isFinite(known.rowid) || !Number.isFinite(first.rowid)) return false
  const [sent, begins] = [Date.parse(known.createdAt), Date.parse(first.createdAt)]
  // Row ids decide only between equal times: a message with id 4 lies before a view that begins at
  // id 7 in the same instant. An unreadable date makes both comparisons false.
  return sent < begins || (sent === begins && Number(known.rowid) < Number(first.rowid))
}

/** True once the phone has on disk what shows the message: until then its record is all that the phone would know of it. */
export async function cacheOutboxHistory(
  deviceId: string,
  sessionId: string,
  clientId: string,
  isCurrent: () => boolean,
): Promise<boolean> {
  if (!isCurrent()) return false
  const rows = remoteSessionStore.getMessages(sessionId)
  const known = rows.find(isUserMessage(clientId))
  // The fallback to plain rows needs the message among them. Sessions whose retention is not
  // `regular` are answered with true and nothing is written.
  const keepRows = async () => {
    if (!known) return false
    if (remoteSessionStore.getSessionRetention(sessionId) !== 'regular') return true
    return (await replaceCachedSessionMessages(deviceId, sessionId, rows)) && isCurrent()
  }
  const view = findRemoteHistoryView(deviceId, sessionId)?.getSnapshot()
  // Only an error that means the history view is unavailable leads to the plain rows; with other
  // errors the view is still judged by what it holds.
  if (view?.error && isHistoryViewUnavailable(view.error)) return keepRows()
  const authority = historyDiskAuthority(deviceId, sessionId)
  if (view) {
    // An open view that does not reach the message ends the attempt, and the disk is not
    // consulted.
    if (!covers(view, clientId, known)) return false
    // Loading and error describe the moment, so they are reset in the copy that goes to disk.
    const isWritten = await writeHistoryDisk(authority, { ...view, loading: false, error: null })
    return isWritten && authority.current() && isCurrent()
  }
  const stored = await readHistoryDisk(authority)
  // The stored view already suffices, so nothing is written; only the authority and the caller
  // have to be still current after the read.
  if (stored && covers(stored, clientId, known)) return authority.current() && isCurrent()
  // An open session without a folded history keeps its rows.
  if (remoteSessionStore.hasSessionMessageDetailEntered(sessionId)) return keepRows()
  return (await getCachedSessionMessages(deviceId, sessionId)).some(isUserMessage(clientId)) && isCurrent()
}
