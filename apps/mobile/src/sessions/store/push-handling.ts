/*
 * Routes a computer's pushes to the parts of the store that they change. The channel picks a
 * handler from a table, and agent events, whether single, batched or from a sync, go on to one
 * switch over their type. Malformed or unknown input is ignored, and the work of one push runs
 * inside one core batch.
 */
import { expandTamberEventBatchPayload } from 'tamber-shared/event-topics'
import type { MessageRow, SessionPatch, SessionRecord } from 'tamber-shared/records'
import { asRecord, readInteger, readName, type UnknownRecord } from '@/lib/read-record'
import type { SessionParts } from './session-parts'

/**
 * The session id is empty only for a created session, whose handler reads the id from the record
 * instead.
 */
type Handler = (parts: SessionParts, deviceId: string, data: UnknownRecord, sessionId: string) => void

/** What each push of a computer changes in the phone's picture of its sessions. */
const HANDLERS = new Map<string, Handler>(
  Object.entries<Handler>({
    'tamber:event': (parts, _deviceId, data, sessionId) => applyEvent(parts, data, sessionId),
    'tamber:event:batch': (parts, _deviceId, data, sessionId) => {
      // Events are applied in the order of the expanded batch, under the session id of the outer
      // push.
      for (const event of expandTamberEventBatchPayload(data)) applyEvent(parts, event, sessionId)
    },
    'tamber:session-sync': (parts, _deviceId, data, sessionId) => applyEvent(parts, data, sessionId),
    'local-db:messages:created': ({ streaming, windows }, _deviceId, data, sessionId) => {
      const message = asRecord(data.message)
      if (!message || !readName(message.createdAt) || !readName(message.role)) return
      // The flush precedes the merge, so that text heard earlier does not come in after the stored
      // row.
      streaming.flush(sessionId)
      windows.merge(sessionId, [message as unknown as MessageRow])
    },
    'local-db:messages:deleted': ({ windows }, _deviceId, data, sessionId) => {
      // Either list may be absent. Both kinds of name go into one removal, because a row may be
      // known by its id or its clientId.
      const names = [data.ids, data.clientIds].flatMap((list) => (Array.isArray(list) ? list : []))
      windows.remove(
        sessionId,
        names.filter((name) => typeof name === 'string'),
      )
    },
    'local-db:sessions:created': ({ lists }, deviceId, data) => {
      const session = asRecord(data.session)
      if (session && readName(session.id)) lists.upsert(deviceId, lists.deviceName(deviceId), session as SessionRecord)
    },
    'local-db:sessions:patched': (parts, deviceId, data, sessionId) => {
      const patch = asRecord(data.patch)
      // When the patch call returns a true value, everything kept for the session is forgotten as
      // well.
      if (patch && parts.lists.patch(deviceId, sessionId, patch as SessionPatch)) parts.forget(sessionId)
    },
    'local-db:sessions:activity': ({ runs, streaming }, _deviceId, data, sessionId) => {
      const activity = runs.applyActivity(sessionId, data)
      // An activity that yields no result leaves the stream alone; any phase other than running
      // ends it.
      if (activity && activity.phase !== 'running') streaming.finish(sessionId)
    },
  }),
)

export function applyRemotePush(parts: SessionParts, deviceId: string, channel: string, payload: unknown): void {
  const data = asRecord(payload)
  const handler = HANDLERS.get(channel)
  if (!data || !handler) return
  const sessionId = readName(data.sessionId)
  // Only a created session may lack the id at the top level.
  if (!sessionId && channel !== 'local-db:sessions:created') return
  parts.core.batch(() => handler(parts, deviceId, data, sessionId ?? ''))
}

function applyEvent(parts: SessionParts, push: UnknownRecord, sessionId: string): void {
  const { interactions, runs, streaming } = parts
  const event = asRecord(push.event)
  const data = asRecord(event?.data)
  if (!event) return
  switch (event.type) {
    case 'text':
      streaming.receive(sessionId, event, readName(push.persistId))
      return
    case 'status':
      if (!data) return
      // Anything but a literal true counts as stopped, so a status without the field also ends the
      // answer.
      runs.setRunning(sessionId, data.isRunning === true)
      if (data.isRunning !== true) streaming.finish(sessionId)
      return
    case 'usage':
      runs.update(sessionId, { outputTokens: readInteger(data?.outputTokens) })
      return
    case 'retry':
      runs.update(sessionId, { retry: data })
      return
    case 'error':
      // An error counts as final unless the host promises a retry: an empty record is final,
      // willRetry true is not, and isTerminal true outweighs that promise.
      if (data && (data.isTerminal === true || data.willRetry !== true)) runs.update(sessionId, { terminalError: data })
      return
    case 'interaction_request':
      // The answer stops typing before the request appears, since the agent now waits for the
      // user.
      streaming.finish(sessionId)
      interactions.apply(sessionId, data)
      return
    case 'interaction_dismissed': {
      const requestId = readName(data?.requestId)
      // A dismissal without a readable revision passes undefined, which settles every revision of
      // the request.
      if (requestId) interactions.dismiss(sessionId, requestId, readInteger(data?.revision) ?? undefined)
      return
    }
    default:
      // A newer host may say more than this phone understands.
      return
  }
}
