import { DL_SUBSCRIBE_CHANNEL, DL_UNSUBSCRIBE_CHANNEL, HOST } from 'tamber-shared/channels'
import { parseSessionTopic } from 'tamber-shared/event-topics'
import { isRecord } from 'tamber-shared/is-record'
import type { Desktop } from '../desktop.ts'
import type { Guest } from '../link/phone-link.ts'
import { Refusal } from '../refusal.ts'

/** What guests of a shared task may call; all of these name a session first. */
const SESSION_CHANNELS = new Set([
  HOST.getSession.channel,
  HOST.messagesView.channel,
  HOST.messagesWorkDetails.channel,
  HOST.messagesViewIntent.channel,
  HOST.input.enqueue.channel,
  HOST.input.steer.channel,
  HOST.input.stop.channel,
  'local-db:messages:list',
  'local-db:messages:around',
  'local-db:messages:around-client-id',
  'tamber:input:get-projection',
  'tamber:get-pending-interactions',
  'tamber:goal:get-status',
])

/** A guest sees and does something in the one session that is shared with them, and nowhere else on this computer. */
export function admitGuest(desktop: Desktop, guest: Guest, channel: string, [first]: unknown[]): void {
  const { options, interactions } = desktop
  const isShared = (sessionId: unknown) => {
    const task = typeof sessionId === 'string' ? options.sharedTasks?.ofSession(sessionId) : null
    return isRecord(task) && task.sharedTaskId === guest.sharedTaskId
  }
  const topics = isRecord(first) && Array.isArray(first.topics) ? first.topics.map(String) : []
  const isAllowed =
    channel === DL_UNSUBSCRIBE_CHANNEL ||
    (channel === DL_SUBSCRIBE_CHANNEL && topics.every((topic) => isShared(parseSessionTopic(topic)))) ||
    (channel === 'tamber:resolve-interaction' && isShared(interactions.sessionOf(String(first)))) ||
    (SESSION_CHANNELS.has(channel) && isShared(first))
  if (!isAllowed) throw new Refusal('PERMISSION_DENIED', 'Not open to guests')
}
