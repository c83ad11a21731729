/*
 * Decides whether a participant may carry out an operation in a shared task, and whether an
 * attachment reference belongs to that task. A decision goes from the task's status to the session
 * and then the membership, and the operation's name is looked at after these have passed. A yes is
 * the membership itself, with role and version, so the caller learns on what ground the act was
 * allowed; a no carries a single reason. Nothing is remembered between calls, so an answer is as
 * current as the snapshot passed in.
 */
import { parseAttachmentOssRef, SHARED_TASK_MEDIA_KEY_PREFIX } from '../attachments.ts'
import { IDENTIFIER } from '../identifiers.ts'
import type { SharedTaskSnapshot } from './shared-task-snapshot.ts'

/** What everybody in a shared task may do. */
const MEMBER_OPERATIONS = [
  'history.read',
  'events.subscribe',
  'attachment.read',
  'attachment.upload',
  'file.read',
  'file.write',
  'input.send',
  'agent.stop',
  'approval.resolve',
] as const
/**
 * Guests get 'owner-required' for these. isOpenToSharedTaskGuests reads the same list, so moving a
 * name into or out of it changes both the decision and what screens offer.
 */
const OWNER_OPERATIONS = [
  'agent.configure',
  'permission.configure',
  'workdir.configure',
  'plugins.configure',
  'history.delete',
  'session.archive',
  'session.export',
  'session.fork',
  'background.create',
  'schedule.create',
  'sharedTask.manage',
] as const
/** On one waiting message, which belongs to whoever wrote it. */
const QUEUE_OPERATIONS = ['input.edit', 'input.withdraw'] as const

export type SharedTaskOperation =
  (typeof MEMBER_OPERATIONS)[number] | (typeof OWNER_OPERATIONS)[number] | (typeof QUEUE_OPERATIONS)[number]

export interface SharedTaskParticipant {
  accountId: string
  deviceId: string
}
export interface SharedTaskQueueItem {
  sessionId: string
  state: string
  /**
   * Null or undefined equals no account id, which leaves such a message to the host.
   */
  authorAccountId: string | null | undefined
}

export type SharedTaskRefusal =
  | 'sharedTask-unavailable'
  | 'scope-mismatch'
  | 'not-a-member'
  | 'owner-required'
  | 'unknown-operation'
  | 'queue-item-not-owned'
  | 'queue-item-unavailable'
export type SharedTaskAuthorization =
  | { allowed: true; role: 'host' | 'guest'; memberId: string; memberVersion: number }
  | { allowed: false; reason: SharedTaskRefusal }

const among = (operations: readonly string[], operation: string) => operations.includes(operation)
const refuse = (reason: SharedTaskRefusal): SharedTaskAuthorization => ({ allowed: false, reason })

/** The one rule for what people may do in a shared task: computers ask it before they act, phones before they offer. */
export function authorizeSharedTaskOperation(
  snapshot: SharedTaskSnapshot | null | undefined,
  participant: SharedTaskParticipant,
  sessionId: string,
  operation: SharedTaskOperation | (string & {}),
  item?: SharedTaskQueueItem | null,
): SharedTaskAuthorization {
  if (snapshot?.status !== 'active') return refuse('sharedTask-unavailable')
  if (snapshot.sessionId !== sessionId) return refuse('scope-mismatch')
  // Settled before the operation is looked at: an outsider gets 'not-a-member' even for a name
  // that does not exist.
  const granted = membershipOf(snapshot, participant)
  if (!granted) return refuse('not-a-member')
  if (among(MEMBER_OPERATIONS, operation)) return granted
  const isHost = granted.role === 'host'
  if (among(OWNER_OPERATIONS, operation)) return isHost ? granted : refuse('owner-required')
  // The parameter admits any string, so a new operation stays refused, for the host too, until one
  // of the lists names it.
  if (!among(QUEUE_OPERATIONS, operation)) return refuse('unknown-operation')
  // A missing item has no session id and fails the first comparison, so item.state is not read on
  // null. The host is bound by this as well: a message that is no longer pending is closed to both
  // roles.
  if (item?.sessionId !== sessionId || item.state !== 'pending') return refuse('queue-item-unavailable')
  return isHost || item.authorAccountId === participant.accountId ? granted : refuse('queue-item-not-owned')
}

function membershipOf({ ownerAccountId, guests }: SharedTaskSnapshot, { accountId, deviceId }: SharedTaskParticipant) {
  // The owner is recognised by account alone, on whichever device. Version 0 cannot be confused
  // with a guest's, because parsed memberships start at 1.
  if (accountId === ownerAccountId)
    return { allowed: true, role: 'host', memberId: ownerAccountId, memberVersion: 0 } as const
  // A guest needs the account and a listed device together. A known account on an unlisted device
  // yields undefined, which the caller turns into 'not-a-member'.
  const guest = guests.find((candidate) => candidate.accountId === accountId && candidate.deviceIds.includes(deviceId))
  return guest && ({ allowed: true, role: 'guest', memberId: guest.memberId, memberVersion: guest.version } as const)
}

/** What a screen may offer to a guest, before any computer is asked. */
export const isOpenToSharedTaskGuests = (operation: SharedTaskOperation): boolean => !among(OWNER_OPERATIONS, operation)

/**
 * Lowercase hex in whole pairs, 1 to 1536 of them: 'sk3-0af1' has two pairs and passes, 'sk3-0af'
 * does not.
 */
const WRAPPED_MEDIA_NAME = /^sk3-(?:[0-9a-f]{2}){1,1536}$/

/** Whether the reference names an object that was stored for this shared task. */
export function isSharedTaskAttachment(reference: string, sharedTaskId: string): boolean {
  const key = parseAttachmentOssRef(reference)?.ossKey
  if (!key?.startsWith(SHARED_TASK_MEDIA_KEY_PREFIX)) return false
  // For 't1/d1/f.png' this gives 't1', 'd1', 'f.png' and an empty rest. A further slash puts
  // something into the rest, and the reference is refused.
  const [taskId = '', deviceId = '', name = '', ...more] = key.slice(SHARED_TASK_MEDIA_KEY_PREFIX.length).split('/')
  return (
    more.length === 0 &&
    taskId === sharedTaskId &&
    IDENTIFIER.test(taskId) &&
    IDENTIFIER.test(deviceId) &&
    (IDENTIFIER.test(name) || WRAPPED_MEDIA_NAME.test(name))
  )
}
