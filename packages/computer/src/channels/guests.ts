/*
 * Decides what a guest's call may do, and names the author of what is written in a shared task.
 * `admitGuest` finds the guest's task, translates the channel into an operation and has
 * `authorizeSharedTaskOperation` judge it; calls that name a file must also point into the
 * session. The two tables and the three channels that `isAllowed` handles by name are the full
 * list of what is open, so a new channel stays closed until it is added. `admitGuestFiles` checks
 * attachments separately.
 */
import { isAttachmentOssRef } from 'tamber-shared/attachments'
import { DL_SUBSCRIBE_CHANNEL, DL_UNSUBSCRIBE_CHANNEL, HOST } from 'tamber-shared/channels'
import { FILE_BROWSER_REMOTE_OP_CHANNEL, parseSessionTopic } from 'tamber-shared/event-topics'
import { asRecord, readFitting, readName } from 'tamber-shared/read-record'
import type { SessionRecord } from 'tamber-shared/records'
import {
  authorizeSharedTaskOperation,
  isSharedTaskAttachment,
  type SharedTaskOperation,
  type SharedTaskQueueItem,
} from 'tamber-shared/sharing/shared-task-authorization'
import { parseSharedTaskSnapshot, type SharedTaskSnapshot } from 'tamber-shared/sharing/shared-task-snapshot'
import type { Desktop } from '../desktop.ts'
import type { Guest, PhoneLink } from '../link/phone-link.ts'
import { sep } from '../paths.ts'
import { Refusal } from '../refusal.ts'

const { input } = HOST

/** What each channel does to the session that it names first. Whatever is not listed is not open to guests. */
const SESSION_CHANNELS: Readonly<Record<string, SharedTaskOperation>> = {
  [HOST.getSession.channel]: 'history.read',
  [HOST.messagesView.channel]: 'history.read',
  [HOST.messagesWorkDetails.channel]: 'history.read',
  [HOST.messagesViewIntent.channel]: 'history.read',
  'local-db:messages:list': 'history.read',
  'local-db:messages:around': 'history.read',
  'local-db:messages:around-client-id': 'history.read',
  'tamber:input:get-projection': 'history.read',
  'tamber:get-pending-interactions': 'history.read',
  'tamber:goal:get-status': 'history.read',
  [input.enqueue.channel]: 'input.send',
  [input.steer.channel]: 'input.send',
  [input.retryError.channel]: 'input.send',
  [input.clearError.channel]: 'input.send',
  [input.resume.channel]: 'agent.stop',
  [input.stop.channel]: 'agent.stop',
  'tamber:input:update-text': 'input.edit',
  [input.updateContent.channel]: 'input.edit',
  [input.setEditLock.channel]: 'input.edit',
  [input.move.channel]: 'input.edit',
  [input.remove.channel]: 'input.withdraw',
}
/** These name a file instead. */
const FILE_CHANNELS: Readonly<Record<string, (request: Record<string, unknown>) => string | null>> = {
  'device-link:media:fetch': ({ url }) => readName(url),
  [HOST.readTextFilePreview.channel]: ({ path }) => readName(path),
  'fs:stat-path': ({ path }) => readName(path),
  // The browser's operations share `workdir`, so they are judged by that folder.
  [FILE_BROWSER_REMOTE_OP_CHANNEL]: ({ workdir }) => readName(workdir),
}

/** A guest sees and does something in the one session that is shared with them, and nowhere else on this computer. */
export async function admitGuest(desktop: Desktop, link: PhoneLink, channel: string, args: unknown[]): Promise<void> {
  // A link without a guest is refused as well, so this is to be called for guests only.
  if (!link.guest || !(await isAllowed(desktop, link, link.guest, channel, args)))
    throw new Refusal('PERMISSION_DENIED', 'Not open to guests')
}

/** A guest brings what was stored for this task, and has the computer fetch nothing else that its owner may read. */
export function admitGuestFiles({ guest }: PhoneLink, files: unknown): void {
  // Runs only once `guest` is known to be set, so the fallback id is never compared.
  const isForeign = (reference: string) =>
    isAttachmentOssRef(reference) && !isSharedTaskAttachment(reference, guest?.sharedTaskId ?? '')
  if (guest && readFitting(files, asRecord).some(({ path }) => isForeign(String(path))))
    throw new Refusal('PERMISSION_DENIED', 'This file does not belong to the shared task')
}

async function isAllowed(desktop: Desktop, link: PhoneLink, guest: Guest, channel: string, args: unknown[]) {
  const [first, second] = args
  // The task is looked up anew for each call, so a change to it counts from the next call on, and
  // a task that is gone closes everything.
  const task = sharedTaskOf(desktop, guest)
  if (!task) return false
  const participant = { accountId: accountOf(task, guest), deviceId: link.phoneId }
  // Takes session ids as they arrive: whatever is no text is refused before the authorization is
  // asked.
  const may = (sessionId: unknown, operation: SharedTaskOperation, item?: SharedTaskQueueItem) =>
    typeof sessionId === 'string' && authorizeSharedTaskOperation(task, participant, sessionId, operation, item).allowed

  if (channel === DL_UNSUBSCRIBE_CHANNEL) return true
  if (channel === DL_SUBSCRIBE_CHANNEL) {
    const topics = asRecord(first)?.topics
    // One topic that is not allowed refuses the whole subscription.
    return Array.isArray(topics) && topics.every((topic) => may(parseSessionTopic(String(topic)), 'events.subscribe'))
  }
  if (channel === 'tamber:resolve-interaction')
    return may(desktop.interactions.sessionOf(String(first)), 'approval.resolve')
  // A file channel whose request has no readable name falls through to the session table, which
  // does not list it, and is refused there.
  const file = Object.hasOwn(FILE_CHANNELS, channel) && FILE_CHANNELS[channel]?.(asRecord(first) ?? {})
  // The right to read files is not enough; the file must also be one of this session's.
  if (file) return may(task.sessionId, 'file.read') && belongsToSession(desktop, task.sessionId, file)
  const operation = Object.hasOwn(SESSION_CHANNELS, channel) && SESSION_CHANNELS[channel]
  // The second argument is tried as the client id of a waiting input, so that the judgement can
  // depend on who wrote it. Where it is none, the operation is judged without an item.
  return Boolean(operation) && may(first, operation as SharedTaskOperation, waitingInput(desktop, first, second))
}

function sharedTaskOf({ options, store }: Desktop, guest: Guest): SharedTaskSnapshot | null {
  // Goes through the sessions until one has the guest's shared task. Without a match the result is
  // null, and the guest may do nothing.
  for (const { id } of store.sessions()) {
    const detail = asRecord(options.sharedTasks?.ofSession(id))
    if (detail?.sharedTaskId === guest.sharedTaskId) return parseSharedTaskSnapshot(detail)
  }
  return null
}

const accountOf = ({ guests }: SharedTaskSnapshot, { memberId }: Guest): string =>
  guests.find((candidate) => candidate.memberId === memberId)?.accountId ?? ''

function waitingInput({ inputs }: Desktop, sessionId: unknown, clientId: unknown): SharedTaskQueueItem | undefined {
  if (typeof sessionId !== 'string' || typeof clientId !== 'string') return undefined
  // Only inputs that still wait in the queue are found; one that has left it gives undefined.
  const item = readFitting(inputs.projection(sessionId).pendingQueue, asRecord).find(
    (input) => input.clientId === clientId,
  )
  const author = asRecord(item?.sharedTaskAuthor)
  return item && { sessionId, state: 'pending', authorAccountId: readName(author?.accountId) }
}

/** Files of the session's own folders, and those that somebody has sent into it. */
async function belongsToSession({ store, files, blobs }: Desktop, sessionId: string, address: string) {
  // A stored blob belongs to the session if its name occurs anywhere in the content of one of its
  // messages. Searching the JSON text finds it at any depth.
  const blob = blobs.nameIn(address)
  if (blob) return store.messages(sessionId).some((row) => JSON.stringify(row.content).includes(blob))
  // Takes the path out of a zqt-file address; a plain path has no match and is used as it is
  // below. `URLSearchParams` reads + as a space, so without the replacement "a+b.txt" would become
  // "a b.txt".
  const path = new URLSearchParams(/^zqt-file:\/\/open\?(.*)$/s.exec(address)?.[1]?.replaceAll('+', '%2B')).get('path')
  const real = await files.inside(path ?? address).catch(() => null)
  // The folders are resolved in the same way as the file, so that both sides can be compared as
  // text. One that cannot be resolved is skipped and does not spoil the others.
  const folders = await Promise.all(
    foldersOf(store.session(sessionId)).map((folder) => files.inside(folder).catch(() => null)),
  )
  // The separator keeps neighbours apart: /work/app holds /work/app/x.ts but not
  // /work/app-old/x.ts.
  return (
    real !== null && folders.some((folder) => folder !== null && (real === folder || real.startsWith(folder + sep)))
  )
}

function foldersOf(session: SessionRecord | null): string[] {
  // Extra folders count only when they come as a list.
  const extra = Array.isArray(session?.extraDirs) ? session.extraDirs : []
  return readFitting([session?.workingDir, ...extra], (folder) => readName(folder))
}

/** Who writes, where several people do; null in a task of one's own. */
export function sharedTaskAuthor(desktop: Desktop, link: PhoneLink, sessionId: string) {
  const { sharedTasks, accountId } = desktop.options
  const detail = asRecord(sharedTasks?.ofSession(sessionId))
  if (!sharedTasks || !detail) return null
  // A link without a guest is the owner's, whose account id also serves as the member id.
  if (!link.guest) return { memberId: accountId, accountId, displayName: sharedTasks.ownerName() }
  const { memberId } = link.guest
  const guests = Array.isArray(detail.guests) ? readFitting(detail.guests, asRecord) : []
  const guest = guests.find((candidate) => candidate.memberId === memberId)
  // A guest who is not in the task's list gets null, just as in a session that is not shared.
  return guest ? { memberId, accountId: guest.accountId, displayName: guest.displayName } : null
}
