/*
 * Talks to the shared task service through a transport that is handed in, and checks both what is
 * sent and what comes back. Each method validates its arguments while building the path and body,
 * then goes through one common function that binds the request to the account that asked. Answers
 * pass through small readers that throw on the first bad field, so a caller gets a whole result or
 * an error. The detail reader and the title check are exported for use outside the API.
 */
import { INVITATION_TOKEN, sharedTaskDeviceId, sharedTaskIdentifier } from 'tamber-shared/identifiers'
import { parseSharedTaskSnapshot, type SharedTaskSnapshot } from 'tamber-shared/sharing/shared-task-snapshot'
import { cutWhole } from '@/lib/cut-whole'
import { asRecord, readInteger, type UnknownRecord } from '@/lib/read-record'

const BASE_PATH = '/api/device-link/shared-tasks'
const MAX_LIST = 10_000
const MAX_LABEL_LENGTH = 128
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what the test is for
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/

export interface SharedTaskListEntry {
  readonly sharedTaskId: string
  readonly sessionId: string
  readonly ownerAccountId: string
  readonly hostDeviceId: string
  readonly title: string
  readonly revision: number
}
/**
 * The two flags sit on the array object itself, so a copy made with spread, map or filter loses
 * them.
 */
export type SharedTaskList = readonly SharedTaskListEntry[] & {
  /** Tasks of which nobody could say whether they still exist. */
  readonly unavailableSharedTaskIds?: readonly string[]
  /** Somebody who keeps part of the list did not answer. */
  readonly authorityIncomplete?: true
}
export interface SharedTaskMemberLabel {
  readonly memberId: string
  readonly displayName: string
  readonly joinedAt: number | null
}
export interface SharedTaskDetail extends SharedTaskSnapshot {
  readonly title: string
  readonly memberLabels: readonly SharedTaskMemberLabel[]
}

/**
 * The transport gets isCurrent along with the request, so it can ask about the account at any
 * moment of its own work.
 */
export interface SharedTaskRequest {
  method: 'GET' | 'POST'
  body?: object
  isCurrent: () => boolean
  /** May be called once with the raw answer, as soon as it is there. */
  observeResponse?: (answer: unknown) => void
}
export interface SharedTaskTransport {
  /** Whether the account that is signed in now is still signed in. */
  captureScope(): { isCurrent(): boolean }
  request(path: string, request: SharedTaskRequest): Promise<unknown>
}

export class SharedTaskScopeChangedError extends Error {
  override readonly name = 'SharedTaskScopeChangedError'
  constructor() {
    super('SharedTask account or region changed')
  }
}

export type SharedTaskApi = ReturnType<typeof createSharedTaskApi>

/** The service's shared tasks. No answer reaches an account that did not ask. */
export function createSharedTaskApi(transport: SharedTaskTransport) {
  type Options = Pick<SharedTaskRequest, 'observeResponse'> & { body?: object }

  // Runs one request for the account that is signed in at the start. The order matters: check the
  // account, send, let the observer see the answer, check the account again, and only then read
  // the result.
  async function ask<Result>(
    path: string,
    read: (answer: UnknownRecord) => Result,
    { body, observeResponse }: Options = {},
  ): Promise<Result> {
    const scope = transport.captureScope()
    const isCurrent = () => scope.isCurrent()
    // Checked before sending, so a scope that has already lapsed causes no request.
    if (!isCurrent()) throw new SharedTaskScopeChangedError()
    // The transport may call the observer early or not at all. This flag lets the fallback below
    // run only if it did not, so one creation is not reported twice.
    let isObserved = false
    const observe =
      observeResponse &&
      ((answer: unknown) => {
        isObserved = true
        // The observer receives a checked record, which the cast in create relies on.
        observeResponse(responseOf(answer))
      })
    // Any body makes the request a POST, even an empty object; that is why invite, remove, leave
    // and close pass {}.
    const answer = await transport.request(BASE_PATH + path, {
      method: body ? 'POST' : 'GET',
      ...(body && { body }),
      isCurrent,
      ...(observe && { observeResponse: observe }),
    })
    const response = responseOf(answer)
    // Must come before the account check: the task exists on the service by now, and the throw
    // below would otherwise keep its id from the caller.
    if (observe && !isObserved) observe(answer)
    if (!isCurrent()) throw new SharedTaskScopeChangedError()
    return read(response)
  }
  // Throws at once on a bad id. The methods that use it are async, so their callers see a rejected
  // promise and not a synchronous throw.
  const pathOf = (sharedTaskId: string) => `/${encodeURIComponent(identifier(sharedTaskId))}`

  return {
    /** `onCreated` hears of the task even when the account has changed meanwhile. */
    create: async (sessionId: string, title: string, onCreated?: (sharedTaskId: string) => void) =>
      ask('', (answer) => ({ sharedTaskId: identifier(answer.sharedTaskId), revision: positive(answer.revision) }), {
        body: { sessionId: identifier(sessionId), title: sharedTaskTitle(title) },
        ...(onCreated && {
          observeResponse: (answer) => onCreated(identifier((answer as UnknownRecord).sharedTaskId)),
        }),
      }),
    list: (): Promise<SharedTaskList> => ask('', readList),
    get: async (sharedTaskId: string): Promise<SharedTaskDetail> =>
      ask(pathOf(sharedTaskId), (answer) => readSharedTaskDetail(answer, sharedTaskId)),
    // The returned id is compared with the one asked for, so an invitation to another task is
    // refused.
    invite: async (sharedTaskId: string) =>
      ask(
        `${pathOf(sharedTaskId)}/invites`,
        (answer) => ({
          sharedTaskId: sameIdentifier(answer.sharedTaskId, sharedTaskId),
          invitation: invitationToken(answer.invitation),
        }),
        { body: {} },
      ),
    join: async (invitation: string, displayName: string) =>
      ask('/join', readAdmission, {
        body: { invitation: invitationToken(invitation), displayName: label(displayName) },
      }),
    remove: async (sharedTaskId: string, memberId: string) =>
      ask(
        `${pathOf(sharedTaskId)}/members/${encodeURIComponent(identifier(memberId))}/remove`,
        (answer) => {
          const status = statusOf(answer, 'removed', 'Invalid sharedTask removal response')
          return { memberId: sameIdentifier(answer.memberId, memberId), status }
        },
        { body: {} },
      ),
    leave: async (sharedTaskId: string) =>
      ask(
        `${pathOf(sharedTaskId)}/leave`,
        (answer) => {
          // The caller gives no member id when leaving, so there is none to compare with; the
          // answer's id is only checked for its form.
          const status = statusOf(answer, 'left', 'Invalid sharedTask departure response')
          return { memberId: identifier(answer.memberId), status }
        },
        { body: {} },
      ),
    close: async (sharedTaskId: string) =>
      ask(
        `${pathOf(sharedTaskId)}/close`,
        (answer) => {
          const status = statusOf(answer, 'closed', 'Invalid sharedTask closure response')
          return { sharedTaskId: sameIdentifier(answer.sharedTaskId, sharedTaskId), status }
        },
        { body: {} },
      ),
  }
}

/**
 * One bad or repeated entry refuses the whole list, so a caller does not take a partial list for a
 * complete one. Gaps that the service itself reports travel as properties on the array.
 */
function readList(answer: UnknownRecord): SharedTaskList {
  const seen = new Set<string>()
  const entries = listOf(answer.sharedTasks).map((value) => {
    const entry = responseOf(value)
    const sharedTaskId = identifier(entry.sharedTaskId)
    if (seen.has(sharedTaskId)) throw new Error('Duplicate sharedTask')
    seen.add(sharedTaskId)
    return Object.freeze({
      sharedTaskId,
      sessionId: identifier(entry.sessionId),
      ownerAccountId: identifier(entry.ownerAccountId),
      hostDeviceId: sharedTaskDeviceId(entry.hostDeviceId),
      title: label(entry.title),
      revision: positive(entry.revision),
    })
  })
  // Only a missing field is left out. Null counts as present and is refused by listOf.
  const unavailable = answer.unavailableSharedTaskIds
  // The properties must be attached before freezing, since a frozen array takes no new ones.
  return Object.freeze(
    Object.assign(entries, {
      ...(unavailable !== undefined && {
        unavailableSharedTaskIds: Object.freeze(listOf(unavailable).map(identifier)),
      }),
      ...(answer.authorityIncomplete === true && { authorityIncomplete: true as const }),
    }),
  )
}

/** The task with its people, as the service and its own computer give it. */
export function readSharedTaskDetail(value: unknown, expectedId?: string): SharedTaskDetail {
  // The id is compared before the rest is parsed, so an answer about another task fails as a scope
  // mismatch whatever else is wrong with it.
  const answer = responseOf(value)
  if (expectedId !== undefined) sameIdentifier(answer.sharedTaskId, expectedId)
  const snapshot = parseSharedTaskSnapshot(answer)
  // The cast checks nothing: it relies on the snapshot parser above to have refused an answer
  // whose guests are no list.
  const memberLabels = (answer.guests as unknown[]).map((value) => {
    const guest = responseOf(value)
    // Null is a valid value for an unknown date, but readInteger also returns null for what it
    // cannot read. The next line tells them apart: undefined becomes null here and is then
    // refused.
    const joinedAt = guest.joinedAt === null ? null : readInteger(guest.joinedAt, 0)
    if (joinedAt === null && guest.joinedAt !== null) throw new Error('Invalid sharedTask number')
    return Object.freeze({ memberId: identifier(guest.memberId), displayName: label(guest.displayName), joinedAt })
  })
  return Object.freeze({ ...snapshot, title: label(answer.title), memberLabels: Object.freeze(memberLabels) })
}

function readAdmission(answer: UnknownRecord) {
  const { created } = answer
  // Here created is part of the result, so both true and false are fine, but a missing value is an
  // error.
  if (answer.status !== 'joined' || typeof created !== 'boolean') throw new Error('Invalid sharedTask admission')
  const sharedTaskId = identifier(answer.sharedTaskId)
  return { sharedTaskId, memberId: identifier(answer.memberId), status: 'joined' as const, created }
}

/** The title as the service takes it: without blanks around it, cut where no character breaks. */
export function sharedTaskTitle(title: unknown): string {
  // Control characters are looked for before trimming, so "Build\n" is refused and not quietly
  // shortened to "Build". A title that is too long is cut, whereas label refuses one.
  const trimmed = typeof title === 'string' && !CONTROL_CHARACTER.test(title) ? title.trim() : ''
  if (!trimmed) throw new Error('Invalid sharedTask title')
  return cutWhole(trimmed, MAX_LABEL_LENGTH)
}

function responseOf(value: unknown): UnknownRecord {
  const record = asRecord(value)
  if (!record) throw new Error('Invalid sharedTask response')
  return record
}
function listOf(value: unknown): unknown[] {
  if (!Array.isArray(value) || value.length > MAX_LIST) throw new Error('Invalid sharedTask list')
  return value
}
/**
 * Replaces whatever the shared check throws with one message in the style of the other readers.
 */
function identifier(value: unknown): string {
  try {
    return sharedTaskIdentifier(value)
  } catch {
    throw new Error('Invalid sharedTask identifier')
  }
}
function sameIdentifier(value: unknown, expected: string): string {
  if (identifier(value) !== expected) throw new Error('SharedTask response scope mismatch')
  return expected
}
/**
 * Trims for the blank test alone and returns the text as it came, so " Ada " keeps its blanks. The
 * limit of 128 counts UTF-16 units.
 */
function label(value: unknown): string {
  const fits =
    typeof value === 'string' &&
    value.length <= MAX_LABEL_LENGTH &&
    value.trim() !== '' &&
    !CONTROL_CHARACTER.test(value)
  if (!fits) throw new Error('Invalid sharedTask label')
  return value
}
function positive(value: unknown): number {
  const number = readInteger(value, 1)
  if (number === null) throw new Error('Invalid sharedTask number')
  return number
}
/**
 * Guards both directions: the token a user enters to join and the one the service returns for an
 * invite.
 */
function invitationToken(value: unknown): string {
  if (typeof value !== 'string' || !INVITATION_TOKEN.test(value)) throw new Error('Invalid sharedTask invitation')
  return value
}
/**
 * The const type parameter keeps the literal type, so a caller passing 'left' gets 'left' back and
 * not just string.
 */
function statusOf<const Status extends string>(answer: UnknownRecord, status: Status, message: string): Status {
  if (answer.status !== status) throw new Error(message)
  return status
}
