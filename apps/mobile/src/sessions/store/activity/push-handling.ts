/*
 * Turns what a computer pushes into calls on the parts of the session store. `applyRemotePush`
 * finds the handler by channel, works out which session is meant, and drops a push that it cannot
 * read or that a shared task's computer sends about a session listed by another one. Single
 * events, batches and session syncs all end in `applyTamberEventPush`, which checks each event by
 * itself before `events.apply` gets it. Rows and events marked `listMessage` go through only while
 * the sender's list shows the session.
 */
import { expandTamberEventBatchPayload } from 'tamber-shared/event-topics'
import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import { readMessageRow } from '@/device-link/remote-sync/read-message-row'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { asRecord, readFitting, readName, type UnknownRecord } from '@/lib/read-record'
import { consumeRemoteSessionSync } from '../messages/text-events'
import type { SessionParts } from '../session-parts'

type Handler = (parts: SessionParts, deviceId: string, data: UnknownRecord, sessionId: string) => void

/** What each push of a computer changes in the phone's picture of its sessions. */
const HANDLERS = new Map<string, Handler>(
  Object.entries<Handler>({
    'tamber:event': applyTamberEventPush,
    'tamber:event:batch': (parts, deviceId, data) => {
      for (const event of expandTamberEventBatchPayload(data)) applyTamberEventPush(parts, deviceId, event)
    },
    'tamber:session-sync': (parts, deviceId, data) =>
      consumeRemoteSessionSync(data, {
        applyEvent: (payload) => applyTamberEventPush(parts, deviceId, payload),
        invalidateHistory: (sessionId) => parts.removal.invalidateHistory(sessionId),
      }),
    'local-db:messages:created': (parts, deviceId, data, sessionId) => {
      const message = readMessageRow(data.message)
      const listMessage = data.listMessage === true
      // Only a marked row depends on the list; an unmarked one is appended even for a session that
      // no list shows.
      if (!message || (listMessage && !isFollowedByList(parts, deviceId, sessionId))) return
      parts.arriving.appendMessage(sessionId, message, { listMessage })
      if (message.role === 'user') parts.notices.tellQueueNews(sessionId)
    },
    'tamber:status-changed': ({ notices }, _deviceId, _data, sessionId) => notices.tellQueueNews(sessionId),
    'local-db:messages:deleted': ({ removal }, deviceId, data, sessionId) =>
      removal.removeMessages(
        sessionId,
        [data.ids, data.clientIds].flatMap((names) => readFitting(names, readName)),
        deviceId,
      ),
    'local-db:sessions:created': ({ lists }, deviceId, data) => {
      const session = data.session as SessionRecord
      lists.upsertDeviceSession(deviceId, lists.deviceList(deviceId)?.deviceName ?? '', session)
    },
    'local-db:sessions:patched': ({ lists, pendingWrites }, deviceId, data, sessionId) => {
      const patch = asRecord(data.patch)
      // Undefined when this computer's list is not there or lacks the session; the patch still
      // goes through `filterPatch` and on to the list.
      const held = lists.deviceList(deviceId)?.sessions.find((row) => row.id === sessionId)
      if (patch)
        lists.applySessionPatch(deviceId, sessionId, pendingWrites.filterPatch(sessionId, patch as SessionPatch, held))
    },
    'local-db:sessions:activity': ({ activities }, deviceId, data) => activities.applySessionActivity(deviceId, data),
    'tamber:new-tamber-worktree-branch:changed': ({ worktrees }, deviceId, data) =>
      worktrees.setNewTamberWorktreeBranchPreference(deviceId, data),
  }),
)

export function applyRemotePush(parts: SessionParts, deviceId: string, channel: string, payload: unknown): void {
  const data = asRecord(payload)
  const handler = HANDLERS.get(channel)
  if (!data || !handler) return
  // A new session carries its id inside its own record; for the other channels it is read from the
  // top of the payload.
  const isCreation = channel === 'local-db:sessions:created'
  const sessionId = readName(isCreation ? asRecord(data.session)?.id : data.sessionId)
  // The worktree branch preference is kept by computer, so it alone may come without a session id.
  // Its handler takes no session argument.
  if (!sessionId && channel !== 'tamber:new-tamber-worktree-branch:changed') return
  if (sessionId && isForeign(parts, deviceId, sessionId)) return
  // A batch of ten events is still one handler call, and so one `core.batch`.
  parts.core.batch(() => handler(parts, deviceId, data, sessionId ?? ''))
}

/**
 * A shared task runs on another person's computer. It speaks for that task alone: what it says of a session that one of
 * the user's own computers lists would show as if that computer had said it.
 */
function isForeign({ lists }: SessionParts, deviceId: string, sessionId: string): boolean {
  // With 's' listed by 'desk', a push about 's' from a shared task's computer is foreign. If no
  // list has 's' yet, or the sender's own list has it, the push is let in. One of the user's own
  // computers is not held back here, whoever lists the session.
  const listedBy = lists.getSessionDeviceId(sessionId)
  return isSharedTaskPeer(deviceId) && listedBy !== undefined && listedBy !== deviceId
}

/** Sent because the phone follows the computer's list: only worth having while that list shows the session. */
function isFollowedByList({ access, lists }: SessionParts, deviceId: string, sessionId: string): boolean {
  // This lookup is by session id alone, so the computer has to be compared as well: another one's
  // list may be the one that shows the session.
  const session = lists.getSession(sessionId)
  return (
    session?.deviceLinkDeviceId === deviceId &&
    session.status === 'active' &&
    access.getSessionRetention(sessionId) === 'regular'
  )
}

/**
 * Events from a batch or a sync are judged by the session id that they carry themselves. One
 * without a session id or without an event record is passed over, and the rest of its batch still
 * runs.
 */
export function applyTamberEventPush(parts: SessionParts, deviceId: string | undefined, push: unknown): void {
  const record = asRecord(push)
  const sessionId = readName(record?.sessionId)
  const event = asRecord(record?.event)
  if (!record || !sessionId || !event) return
  if (record.listMessage === true && !isFollowedByList(parts, deviceId ?? '', sessionId)) return
  parts.events.apply(sessionId, event, readName(record.persistId), deviceId)
}
