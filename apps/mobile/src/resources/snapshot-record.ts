/*
 * Defines what is remembered of an account's collections and chats, and rebuilds it from unknown
 * data such as a stored copy. normalizeSnapshot is the entry: it reads each part with a reader
 * that returns null for what does not fit, and applies size limits, so one bad entry need not cost
 * the rest. Missing parts become empty, or are left out where they are optional. The same limits
 * hold for fresh changes and for loaded data, which keeps both in one shape.
 */
import type { AuthRealm } from '@/auth/account-key'
import {
  asRecord,
  readFitting,
  readInteger,
  readName,
  readNumber,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import {
  isMobileRemoteCollectionSupported,
  normalizeRemoteCollectionItems,
  type RemoteCollectionRow,
  type RemoteHomeCollection,
  readRemoteResourceTarget,
  toRemoteCollectionRow,
} from './remote-collection-rows'

/** A room of the chat service as a list shows it. No computer stands behind it. */
export interface ChatRosterRow extends RemoteCollectionRow {
  readonly groupMembers?: readonly ChatRosterMember[]
  readonly chatUnread?: {
    /**
     * Held at 999 at most once normalized, as is threadCount.
     */
    readonly count: number
    readonly mentioned: boolean
    readonly threadCount: number
    readonly threadMentioned: boolean
  }
  /** The place of the latest reply in the room. */
  readonly lastReplySequence?: string
}
export interface ChatRosterMember {
  readonly botId: string
  readonly name: string
  readonly avatar: string
  readonly avatarUrl?: string
  readonly avatarColor: string
}
export interface ChatRoster {
  readonly items: readonly ChatRosterRow[]
  /** Of all rooms known from the service, listed or not. */
  readonly ids: readonly string[]
}

export interface CloudCompanionActor {
  readonly id: string
  readonly name: string
  readonly kind: string
  readonly externalId: string
  readonly homeDeviceId: string | null
  readonly avatar: string | null
}
/** The user's companions as the chat service knows them. */
export interface CloudHome {
  readonly supported: boolean
  readonly actors: readonly CloudCompanionActor[]
  /**
   * After reading, holds only ids that match the externalId of an actor in the same record.
   */
  readonly zephynIds?: readonly string[]
  readonly deviceNames: readonly (readonly [deviceId: string, name: string])[]
}

/** What an account last saw of the collections of its computers, and of the chat service. */
export interface RemoteResourceSnapshot {
  readonly home: readonly RemoteHomeCollection[]
  /** The rows of each collection. */
  readonly items: Readonly<Record<string, readonly RemoteCollectionRow[]>>
  /** Until when the user has seen what each resource says, the longest untouched first. */
  readonly read: Readonly<Record<string, number>>
  /** The same for chats, whose replies are numbered. */
  readonly readSequences: Readonly<Record<string, string>>
  readonly chatRosters?: Readonly<Partial<Record<AuthRealm, ChatRoster>>>
  readonly cloudHomes?: Readonly<Partial<Record<AuthRealm, CloudHome>>>
}
/**
 * The optional chat and cloud parts are absent here, which differs from being known and empty.
 */
export const EMPTY_REMOTE_RESOURCE_SNAPSHOT: RemoteResourceSnapshot = {
  home: [],
  items: {},
  read: {},
  readSequences: {},
}

/**
 * Data stored under any other realm name is dropped on reading.
 */
const REALMS: readonly AuthRealm[] = ['cn', 'global']
const MAX_COLLECTIONS = 32
const MAX_ROWS = 200
const MAX_NAME = 160
const MAX_TITLE = 512
const MAX_KEY = 600
const MAX_MARKS = 2_000
const MAX_ROOM_IDS = 2_000
const MAX_COUNT = 999
/**
 * One to 30 digits. Such numbers can exceed what a JavaScript number holds exactly, so they stay
 * strings and must not be passed through Number.
 */
const SEQUENCE = /^\d{1,30}$/

/**
 * Gives '' for anything that is not text, so callers that require text test for it first.
 */
const cut = (value: unknown, length: number): string => (readText(value) ?? '').slice(0, length)

/** Of every change as well: what is kept is what the next start can read. */
export function normalizeSnapshot(value: unknown): RemoteResourceSnapshot {
  const record = asRecord(value)
  // Takes the last 2_000 entries, since the most recently touched stand at the end; writers must
  // keep that order. The reader serves purely as a test: the value kept is the original, which the
  // cast relies on. Limiting comes before testing, so unfit entries use up places.
  const marks = <Value>(name: string, read: (value: unknown) => Value | null) =>
    Object.entries(asRecord(record?.[name]) ?? {})
      .slice(-MAX_MARKS)
      .filter(([key, mark]) => key.length <= MAX_KEY && read(mark) !== null) as [string, Value][]
  // Here the first 32 entries are considered, and one with an unsupported id or without an array
  // of rows is dropped whole.
  const collections = Object.entries(asRecord(record?.items) ?? {})
    .slice(0, MAX_COLLECTIONS)
    .filter(([id, rows]) => id.length <= MAX_NAME && isMobileRemoteCollectionSupported(id) && Array.isArray(rows))
  const chatRosters = ofRealms(record?.chatRosters, readChatRoster)
  const cloudHomes = ofRealms(record?.cloudHomes, readCloudHome)
  // Rows are read with the id of their collection, at most 200 for each. The optional parts are
  // added only when a realm could be read.
  return {
    home: readFitting(record?.home, readHomeCollection, MAX_COLLECTIONS),
    items: Object.fromEntries(
      collections.map(([id, rows]) => [id, readFitting(rows, (row) => readRow(row, id), MAX_ROWS)]),
    ),
    read: Object.fromEntries(marks('read', (mark) => readNumber(mark, 0))),
    readSequences: Object.fromEntries(marks('readSequences', readSequence)),
    ...(chatRosters && { chatRosters }),
    ...(cloudHomes && { cloudHomes }),
  }
}

export const readSequence = (value: unknown): string | null =>
  typeof value === 'string' && SEQUENCE.test(value) ? value : null

/**
 * Runs the reader for each known realm and leaves out those it refuses. Null when none is left, so
 * the caller omits the member instead of storing an empty object.
 */
function ofRealms<Value>(value: unknown, read: (value: unknown) => Value | null) {
  const record = asRecord(value)
  const entries = REALMS.flatMap((realm) => {
    const found = record && read(record[realm])
    return found ? [[realm, found] as const] : []
  })
  return entries.length > 0 ? (Object.fromEntries(entries) as Partial<Record<AuthRealm, Value>>) : null
}

/**
 * The row is built anew from its host and item; anything else stored with it is lost. Both must be
 * readable.
 */
function readRow(value: unknown, collectionId: string): RemoteCollectionRow | null {
  const record = asRecord(value)
  const host = readRemoteResourceTarget(record?.host)
  // The normalizer takes a list, so the single item is wrapped in one and the first result taken.
  // An item it refuses leaves undefined.
  const [item] = normalizeRemoteCollectionItems({ items: [record?.item] }, collectionId)
  return host && item ? toRemoteCollectionRow(host, item) : null
}

function readHomeCollection(value: unknown): RemoteHomeCollection | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_NAME)
  // An overlong title is cut to fit, while a title or resource kind that is not text rejects the
  // collection.
  if (!id || !isMobileRemoteCollectionSupported(id) || typeof record?.title !== 'string') return null
  if (typeof record.resourceKind !== 'string') return null
  // placement is set here regardless of what was stored.
  return {
    ...{ id, title: cut(record.title, MAX_TITLE), resourceKind: cut(record.resourceKind, MAX_NAME) },
    placement: 'home-scope',
    targets: readFitting(record.targets, readRemoteResourceTarget, MAX_COLLECTIONS),
  }
}

/**
 * Both lists must be arrays, though they may be empty; otherwise the realm's whole roster is
 * refused.
 */
function readChatRoster(value: unknown): ChatRoster | null {
  const record = asRecord(value)
  if (!Array.isArray(record?.items) || !Array.isArray(record.ids)) return null
  const ids = readFitting(record.ids, (id) => readText(id, MAX_NAME))
  // Rows are limited from the front and ids from the end. Duplicates are removed before the limit,
  // so a repeated id does not push out another.
  return {
    items: readFitting(record.items.slice(0, MAX_ROWS), readChatRow),
    ids: [...new Set(ids)].slice(-MAX_ROOM_IDS),
  }
}

function readChatRow(value: unknown): ChatRosterRow | null {
  const record = asRecord(value)
  const [item] = normalizeRemoteCollectionItems({ items: [record?.item] }, 'bot-groups')
  // Only items that reference a bot group may stand in a roster.
  if (!record || item?.ref.kind !== 'bot-group') return null
  const lastReplySequence = readSequence(record.lastReplySequence)
  const chatUnread = readUnread(record.chatUnread)
  // The key is made from the item's id, so a room "42" gets "chat:42" whatever key was stored. The
  // empty host fills the members that RemoteCollectionRow asks for. Unreadable members, unread
  // counts or sequences are left out without losing the row.
  return {
    ...{ key: `chat:${item.ref.id}`, host: { deviceId: '', deviceName: '' }, item },
    ...(Array.isArray(record.groupMembers) && {
      groupMembers: readFitting(record.groupMembers.slice(0, MAX_ROWS), readMember),
    }),
    ...(chatUnread && { chatUnread }),
    ...(lastReplySequence && { lastReplySequence }),
  }
}

/**
 * Only botId and name are required; the avatar texts may come out as ''.
 */
function readMember(value: unknown): ChatRosterMember | null {
  const record = asRecord(value)
  if (typeof record?.botId !== 'string' || typeof record.name !== 'string') return null
  const avatarUrl = cut(record.avatarUrl, 8_192)
  // An avatarUrl is kept only when it starts with https, otherwise the member is absent.
  return {
    ...{ botId: cut(record.botId, MAX_NAME), name: cut(record.name, MAX_TITLE), avatar: cut(record.avatar, 8_192) },
    ...(avatarUrl.startsWith('https://') && { avatarUrl }),
    avatarColor: cut(record.avatarColor, 64),
  }
}

/**
 * All four values must be readable, or the unread state is dropped as a whole rather than shown in
 * part.
 */
function readUnread(value: unknown): ChatRosterRow['chatUnread'] | null {
  const record = asRecord(value)
  const count = readInteger(record?.count, 0)
  const threadCount = readInteger(record?.threadCount, 0, count ?? 0)
  const { mentioned, threadMentioned } = record ?? {}
  if (count === null || threadCount === null) return null
  if (typeof mentioned !== 'boolean' || typeof threadMentioned !== 'boolean') return null
  // The limit comes after validation, so a count of 1_500 is shown as 999 and not refused.
  return {
    ...{ count: Math.min(count, MAX_COUNT), mentioned },
    ...{ threadCount: Math.min(threadCount, MAX_COUNT), threadMentioned },
  }
}

/**
 * Requires the flag and both arrays; within them, unfit actors and pairs are refused one at a
 * time.
 */
function readCloudHome(value: unknown): CloudHome | null {
  const record = asRecord(value)
  if (typeof record?.supported !== 'boolean') return null
  if (!Array.isArray(record.actors) || !Array.isArray(record.deviceNames)) return null
  // Taken from the raw actors, before readActor has tested them.
  const known = new Set(record.actors.map((actor) => asRecord(actor)?.externalId))
  return {
    supported: record.supported,
    actors: readFitting(record.actors, readActor),
    ...(Array.isArray(record.zephynIds) && {
      zephynIds: record.zephynIds.filter((id): id is string => typeof id === 'string' && known.has(id)),
    }),
    deviceNames: readFitting(record.deviceNames, readPair),
  }
}

function readActor(value: unknown): CloudCompanionActor | null {
  const record = asRecord(value)
  const isText = (name: string) => typeof record?.[name] === 'string'
  // The member must be there: null and text pass, undefined does not.
  const isOptional = (name: string) => record?.[name] === null || isText(name)
  const fits = ['id', 'name', 'kind', 'externalId'].every(isText) && ['homeDeviceId', 'avatar'].every(isOptional)
  // The record is passed on as it is, not copied member by member, so further members stay on it
  // and its texts are not shortened.
  return fits ? (record as UnknownRecord as unknown as CloudCompanionActor) : null
}

/**
 * Exactly two texts, device id first and name second, matching deviceNames.
 */
const readPair = (value: unknown): [string, string] | null =>
  Array.isArray(value) && value.length === 2 && value.every((text) => typeof text === 'string')
    ? (value as [string, string])
    : null
