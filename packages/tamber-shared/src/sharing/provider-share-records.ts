/*
 * Turns answers of the share service into typed records. Small readers check one value each and
 * either return it or throw through `refuse`; the record readers combine them, so the first fault
 * ends the reading of the whole answer. New objects are built from known fields, which leaves
 * unknown ones behind. A few fields are softened instead of refused: labels are scrubbed, unusable
 * avatar links become null, and a standby can count as the host.
 */
import { INVITATION_TOKEN, providerShareIdentifier, sharedTaskDeviceId } from '../identifiers.ts'
import { asRecord, own, type UnknownRecord } from '../read-record.ts'
import { scrubProviderShareLabel } from './shared-provider-scrubbing.ts'

/** What the service says of providers that people lend each other. One wrong field refuses the whole answer. */

export interface ProviderSharePerson {
  displayName: string
  avatarUrl: string | null
  region: 'cn' | 'global'
}
export interface ProviderShareMember extends ProviderSharePerson {
  memberId: string
  status: 'active' | 'paused'
  joinedAt: string
}
export interface ProviderShareJoinRequest extends ProviderSharePerson {
  requestId: string
  /**
   * Absent when the service sent none; a null is refused, not treated as absent.
   */
  linkId?: string
  /** Both sides see it: so the owner knows whom they let in. */
  pairingCode: string
  createdAt: string
  expiresAt: string
}
export interface OwnedProviderShare {
  shareId: string
  providerId: string
  providerLabel: string
  hostDeviceId: string
  createdAt: string
  members: ProviderShareMember[]
  requests: ProviderShareJoinRequest[]
}
export interface ProviderShareLinkGrant {
  shareId: string
  invitation: string
  expiresAt: string
  linkId?: string
}
export interface ProviderSharePreview {
  shareId: string
  providerId: string
  providerLabel: string
  deviceName: string
  owner: ProviderSharePerson
  state: 'unused' | 'used' | 'expired'
  expiresAt: string
}
export interface ProviderShareRequestState {
  requestId: string
  status: 'pending' | 'approved' | 'rejected' | 'withdrawn' | 'expired'
  pairingCode: string
  expiresAt: string
  shareId?: string
  memberId?: string
}
export interface ReceivedProviderShare {
  shareId: string
  memberId: string
  providerId: string
  providerLabel: string
  hostDeviceId: string
  deviceName: string
  owner: ProviderSharePerson
  status: 'active' | 'paused'
  /** The lending computer, or one that stands in for it, is there. */
  hostOnline: boolean
  /**
   * This and `standbyOnline` appear together, and only if the service gave a boolean for the
   * standby. Then this is the state of the lending computer itself, while `hostOnline` covers
   * both.
   */
  hostDeviceOnline?: boolean
  standbyOnline?: boolean
  hostCapable: boolean
}
/**
 * The marks sit on the array object itself. Copies made with `map`, `filter` or a spread, and
 * JSON, lose them, so read them before transforming the list.
 */
export type ProviderShareList<Share> = Share[] & {
  /** Shares of which nobody could say whether they still exist. */
  unavailableShareIds?: string[]
  authorityIncomplete?: true
}

/**
 * A longer list is refused, not cut, so that nobody takes a part for the whole.
 */
const MAX_LIST = 10_000
const MAX_AVATAR_LENGTH = 2_048
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are what the test is for
const CONTROL_CHARACTER = /[\u0000-\u001f\u007f]/
/**
 * Checks only the beginning, because `Date.parse` alone may accept looser forms. The two work
 * together: `2026-13-01T00:00Z` has the right shape, but month 13 makes the parse fail.
 */
const ISO_TIME = /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}/

/**
 * Returns `never`, so it can stand as the last branch of an expression without widening the type
 * of the reader. The word it is given ends up in the error message and tells which check failed.
 */
const refuse = (what: string): never => {
  throw new Error(`Invalid provider share ${what}`)
}

export const recordOf = (value: unknown): UnknownRecord => asRecord(value) ?? refuse('response')
/**
 * Blank text is refused, but the value is returned as it came, with any outer spaces, and those
 * count towards the length. Control characters include line breaks, so `a\nb` fails.
 */
export const textOf = (value: unknown, maxLength: number): string =>
  typeof value === 'string' && value.length <= maxLength && value.trim() && !CONTROL_CHARACTER.test(value)
    ? value
    : refuse('text')
const timeOf = (value: unknown): string =>
  typeof value === 'string' && ISO_TIME.test(value) && !Number.isNaN(Date.parse(value)) ? value : refuse('time')
const listOf = (value: unknown): unknown[] =>
  Array.isArray(value) && value.length <= MAX_LIST ? value : refuse('list')
/**
 * `includes` compares strictly, so a value of another type cannot match, and the cast after it
 * holds.
 */
const oneOf = <const Value extends string>(value: unknown, allowed: readonly Value[], what = 'status'): Value =>
  allowed.includes(value as Value) ? (value as Value) : refuse(what)
const flagOf = (value: unknown): boolean => (typeof value === 'boolean' ? value : refuse('flag'))
const matching = (value: unknown, pattern: RegExp, what: string): string =>
  typeof value === 'string' && pattern.test(value) ? value : refuse(what)
export const invitationOf = (value: unknown): string => matching(value, INVITATION_TOKEN, 'invitation')
const pairingCodeOf = (value: unknown) => matching(value, /^\d{4}$/, 'pairing code')
/**
 * Returns a piece to spread, so an absent id leaves no `linkId` key at all. Anything else that is
 * not 64 lowercase hex digits throws, null included.
 */
const linkIdOf = (record: UnknownRecord): { linkId?: string } =>
  own(record, 'linkId') === undefined ? {} : { linkId: matching(record.linkId, /^[0-9a-f]{64}$/, 'link id') }
/** Without whose account it is. */
const labelOf = (value: unknown) => scrubProviderShareLabel(textOf(value, 256))

/**
 * An avatar is optional, so a missing or empty one is null. A value of the wrong type or over the
 * length limit still refuses the answer.
 */
function avatarOf(value: unknown): string | null {
  if (value === undefined || value === null || value === '') return null
  if (typeof value !== 'string' || value.length > MAX_AVATAR_LENGTH) return refuse('avatar')
  // `canParse` keeps the constructor from throwing on text that is no address. Whatever is not
  // `https:` becomes null, and the result is the normalised `href`, which may differ from the text
  // sent.
  const url = URL.canParse(value) ? new URL(value) : null
  return url?.protocol === 'https:' ? url.href : null
}

function personOf(value: unknown): ProviderSharePerson {
  const record = recordOf(value)
  return {
    displayName: textOf(record.displayName, 128),
    avatarUrl: avatarOf(record.avatarUrl),
    region: oneOf(record.region, ['cn', 'global'], 'region'),
  }
}

/**
 * Reads the person from the same flat record as the membership. A status of `removed` is not
 * allowed, so a list that still names a removed member is refused.
 */
function memberOf(value: unknown): ProviderShareMember {
  const record = recordOf(value)
  return {
    ...personOf(record),
    memberId: providerShareIdentifier(record.memberId),
    status: oneOf(record.status, ['active', 'paused']),
    joinedAt: timeOf(record.joinedAt),
  }
}

function joinRequestOf(value: unknown): ProviderShareJoinRequest {
  const record = recordOf(value)
  return {
    ...personOf(record),
    requestId: providerShareIdentifier(record.requestId),
    ...linkIdOf(record),
    pairingCode: pairingCodeOf(record.pairingCode),
    createdAt: timeOf(record.createdAt),
    expiresAt: timeOf(record.expiresAt),
  }
}

/**
 * Members and join requests are read in the order sent, and one bad entry in either refuses the
 * share and any list around it.
 */
export function ownedShareOf(value: unknown): OwnedProviderShare {
  const record = recordOf(value)
  return {
    shareId: providerShareIdentifier(record.shareId),
    providerId: textOf(record.providerId, 256),
    providerLabel: labelOf(record.providerLabel),
    hostDeviceId: sharedTaskDeviceId(record.hostDeviceId),
    createdAt: timeOf(record.createdAt),
    members: listOf(record.members).map(memberOf),
    requests: listOf(record.requests).map(joinRequestOf),
  }
}

/**
 * Takes a record, not an unknown value: `ask` has already checked that the answer is one.
 */
export function linkGrantOf(record: UnknownRecord): ProviderShareLinkGrant {
  const invitation = invitationOf(record.invitation)
  const shareId = providerShareIdentifier(record.shareId)
  return { shareId, invitation, expiresAt: timeOf(record.expiresAt), ...linkIdOf(record) }
}

function previewOf(value: unknown): ProviderSharePreview {
  const record = recordOf(value)
  return {
    shareId: providerShareIdentifier(record.shareId),
    providerId: textOf(record.providerId, 256),
    providerLabel: labelOf(record.providerLabel),
    deviceName: textOf(record.deviceName, 256),
    owner: personOf(record.owner),
    state: oneOf(record.state, ['unused', 'used', 'expired']),
    expiresAt: timeOf(record.expiresAt),
  }
}

function requestStateOf(value: unknown): ProviderShareRequestState {
  const record = recordOf(value)
  // Both ids are optional here, and null counts as absent, unlike `linkId`. Spreading the `false`
  // of a failed check adds no key.
  const { shareId, memberId } = record
  return {
    requestId: providerShareIdentifier(record.requestId),
    status: oneOf(record.status, ['pending', 'approved', 'rejected', 'withdrawn', 'expired']),
    pairingCode: pairingCodeOf(record.pairingCode),
    expiresAt: timeOf(record.expiresAt),
    ...(shareId !== undefined && shareId !== null && { shareId: providerShareIdentifier(shareId) }),
    ...(memberId !== undefined && memberId !== null && { memberId: providerShareIdentifier(memberId) }),
  }
}

function receivedShareOf(value: unknown): ReceivedProviderShare {
  const record = recordOf(value)
  // Not read with `flagOf`: a standby value that is missing or no boolean is ignored, where a bad
  // `hostOnline` or `hostCapable` refuses the share.
  const { standbyOnline } = record
  // The computer's own state is kept apart because the standby may override it. With `hostOnline`
  // false and `standbyOnline` true, the result says `hostOnline` true and `hostDeviceOnline`
  // false.
  const isHostOnline = flagOf(record.hostOnline)
  const isHostCapable = flagOf(record.hostCapable)
  return {
    shareId: providerShareIdentifier(record.shareId),
    memberId: providerShareIdentifier(record.memberId),
    providerId: textOf(record.providerId, 256),
    providerLabel: labelOf(record.providerLabel),
    hostDeviceId: sharedTaskDeviceId(record.hostDeviceId),
    deviceName: textOf(record.deviceName, 256),
    owner: personOf(record.owner),
    status: oneOf(record.status, ['active', 'paused']),
    hostOnline: isHostOnline || standbyOnline === true,
    ...(typeof standbyOnline === 'boolean' && { hostDeviceOnline: isHostOnline, standbyOnline }),
    hostCapable: isHostCapable || standbyOnline === true,
  }
}

/** A list, and what the service could not say of it. */
export function sharesOf<Share>(answer: UnknownRecord, read: (value: unknown) => Share): ProviderShareList<Share> {
  const { unavailableShareIds: unavailable } = answer
  // `map` makes a new array, so attaching the marks does not change the answer. The first mark is
  // set even for an empty list of ids, the second only for exactly true.
  return Object.assign(listOf(answer.shares).map(read), {
    ...(unavailable !== undefined && { unavailableShareIds: listOf(unavailable).map(providerShareIdentifier) }),
    ...(answer.authorityIncomplete === true && { authorityIncomplete: true as const }),
  })
}

/** The same records from other sources. */
export const providerShareParsers = {
  preview: previewOf,
  requestState: requestStateOf,
  received: receivedShareOf,
  // Gives the plain shares only; the marks that `sharesOf` attaches are not carried over.
  receivedList: (value: unknown) => listOf(recordOf(value).shares).map(receivedShareOf),
  // The same pattern as an invitation, but a failure is reported as `secret`.
  secret: (value: unknown) => matching(value, INVITATION_TOKEN, 'secret'),
  timestamp: timeOf,
  deviceId: sharedTaskDeviceId,
}
