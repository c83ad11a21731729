/*
 * Turns an unknown value into a frozen record of a shared task, or throws. Guests are checked one
 * after another against two sets that last for one parse, so no account or membership can appear
 * twice. Guests and their devices are then sorted, so two records with the same content parse
 * alike whatever order they arrived in. Small helpers give most failures a fixed message.
 */
import { sharedTaskDeviceId, sharedTaskIdentifier } from '../identifiers.ts'
import { asRecord, readInteger, type UnknownRecord } from '../read-record.ts'

/** The name of this version of shared tasks among the capabilities. */
export const SHARED_TASK_CAPABILITY = 'shared-task-v2'
/**
 * Not what the parser measures against: a record with three guests still parses, under the larger
 * limit below.
 */
export const SHARED_TASK_MAX_GUESTS = 2
/** One more than may take part: a service may count otherwise for a moment. */
export const SHARED_TASK_MAX_SNAPSHOT_GUESTS = 3
const MAX_GUEST_DEVICES = 64

export interface SharedTaskGuest {
  /** Of the membership, not of the account. */
  readonly memberId: string
  readonly accountId: string
  /**
   * At least 1 once parsed; authorization hands it on as memberVersion.
   */
  readonly version: number
  readonly deviceIds: readonly string[]
}

/** One task that its owner has opened to others, with everybody who takes part. */
export interface SharedTaskSnapshot {
  readonly sharedTaskId: string
  readonly sessionId: string
  readonly ownerAccountId: string
  readonly hostDeviceId: string
  readonly revision: number
  readonly status: 'active' | 'closed'
  readonly guests: readonly SharedTaskGuest[]
}

/** Who may do what hangs on this record: one wrong field refuses all of it. */
export function parseSharedTaskSnapshot(value: unknown): SharedTaskSnapshot {
  const record = recordOf(value)
  const ownerAccountId = identifier(record.ownerAccountId)
  const hostDeviceId = sharedTaskDeviceId(record.hostDeviceId)
  const { status } = record
  if (status !== 'active' && status !== 'closed') throw new Error('Invalid sharedTask status')
  if (!Array.isArray(record.guests) || record.guests.length > SHARED_TASK_MAX_SNAPSHOT_GUESTS)
    throw new Error('Invalid sharedTask guests')
  // The owner's account counts as taken from the start, so an owner who is also listed as a guest
  // is refused as a duplicate.
  const seen = { accounts: new Set([ownerAccountId]), members: new Set<string>() }
  const guests = record.guests.map((guest) => parseGuest(guest, seen))
  // Guests and their device lists are frozen in parseGuest, the rest here, so holders can share a
  // snapshot without copying it. The sort works on the array that map has just made and leaves the
  // caller's list in its order. Its comparison needs no case for equality, as member ids are
  // distinct by now.
  return Object.freeze({
    sharedTaskId: identifier(record.sharedTaskId),
    sessionId: identifier(record.sessionId),
    ownerAccountId,
    hostDeviceId,
    revision: revisionOf(record.revision),
    status,
    guests: Object.freeze(guests.sort((a, b) => (a.memberId < b.memberId ? -1 : 1))),
  })
}

function parseGuest(value: unknown, seen: { accounts: Set<string>; members: Set<string> }): SharedTaskGuest {
  const record = recordOf(value)
  const memberId = identifier(record.memberId)
  const accountId = identifier(record.accountId)
  if (seen.accounts.has(accountId) || seen.members.has(memberId)) throw new Error('Duplicate sharedTask member')
  seen.accounts.add(accountId)
  seen.members.add(memberId)
  if (!Array.isArray(record.deviceIds) || record.deviceIds.length > MAX_GUEST_DEVICES)
    throw new Error('Invalid member devices')
  const deviceIds = record.deviceIds.map(sharedTaskDeviceId)
  // A set drops repeats: ['x', 'x'] has size 1 against length 2 and is refused. This looks at one
  // guest at a time; two guests may name the same device id.
  if (new Set(deviceIds).size < deviceIds.length) throw new Error('Duplicate sharedTask device')
  const version = revisionOf(record.version)
  return Object.freeze({ memberId, accountId, version, deviceIds: Object.freeze(deviceIds.sort()) })
}

function recordOf(value: unknown): UnknownRecord {
  const record = asRecord(value)
  if (!record) throw new Error('Invalid sharedTask snapshot')
  return record
}

/**
 * Replaces whatever sharedTaskIdentifier throws by one message. Device ids do not pass through
 * here, so their errors come straight from sharedTaskDeviceId.
 */
function identifier(value: unknown): string {
  try {
    return sharedTaskIdentifier(value)
  } catch {
    throw new Error('Invalid sharedTask identifier')
  }
}

/**
 * Serves the task's revision and a guest's version alike. Zero is refused, and so is 2 ** 53,
 * which lies beyond the safe integers.
 */
function revisionOf(value: unknown): number {
  const revision = readInteger(value, 1)
  if (revision === null) throw new Error('Invalid sharedTask revision')
  return revision
}
