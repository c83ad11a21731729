import {
  type ChatMember,
  type ChatMessage,
  type ChatReadMark,
  type ChatRoom,
  type ChatSnapshot,
  compareChatCursors,
  isChatCursor,
} from 'tamber-shared/chat-records'
import { asRecord, parseJson, readFlag, readList, readName, readText } from '@/lib/read-record'
import { type LogBlock, MessageLog, type RoomFiles } from './message-log'

export const ROOM_FILE = 'room'
const VERSION = 1
const MAX_THREADS = 200
const MAX_LOOKUPS = 100
const MAIN = 'main'

/** What the phone keeps of one room, as far as its change log was read. */
export interface RoomState {
  readonly generation: string
  room: ChatRoom
  members: ChatMember[]
  reads?: ChatReadMark[]
  cursor: string
  /** From this place on, everything that was said is kept; "0" for all of it. */
  known: string
  /** How far back the main conversation ("main") or a thread is kept without a gap. */
  readonly timelines: Map<string, string>
  /** Messages whose reactions or replies may have grown since they were read. */
  readonly stale: Set<string>
  /** Messages that were read one by one, with their places. */
  readonly lookups: Map<string, string>
  /** Members, settings and read marks have to be read again. */
  metadataDirty: boolean
  readonly log: MessageLog
}

const lower = (a: string, b: string) => (compareChatCursors(a, b) <= 0 ? a : b)
const higher = (a: string, b: string) => (compareChatCursors(a, b) >= 0 ? a : b)

/** The place down to which a timeline is kept without a gap. */
export function keptFrom({ known, timelines, log }: RoomState, rootId: string | null): string {
  const from = lower(known, timelines.get(rootId ?? MAIN) ?? known)
  const root = rootId ? log.placeOf(rootId) : undefined
  // Answers come after what they answer.
  return root !== undefined && compareChatCursors(root, known) >= 0 ? '0' : from
}
/** Where to stop looking for what belongs to a timeline. */
export function timelineStart(state: RoomState, rootId: string | null): string {
  const root = rootId ? state.log.placeOf(rootId) : undefined
  return higher(keptFrom(state, rootId), root ?? '0')
}
export function keepFrom(state: RoomState, rootId: string | null, place: string): void {
  const key = rootId ?? MAIN
  state.timelines.delete(key)
  state.timelines.set(key, place)
  const oldest = [...state.timelines.keys()].find((other) => other !== MAIN)
  if (state.timelines.size > MAX_THREADS && oldest) state.timelines.delete(oldest)
}
export function rememberLookup({ lookups }: RoomState, { id, seq }: ChatMessage): void {
  lookups.delete(id)
  lookups.set(id, seq)
  const [oldest] = lookups.keys()
  if (lookups.size > MAX_LOOKUPS && oldest) lookups.delete(oldest)
}

/** A new copy from what the service says of the room now. `count` is how many messages it tells of at most. */
export async function buildRoomState(
  files: RoomFiles,
  name: () => string,
  generation: string,
  { room, members, reads, messages, cursor }: ChatSnapshot,
  count: number,
): Promise<RoomState> {
  const log = new MessageLog(files, [], name)
  for (const message of messages.toReversed()) await log.merge(message)
  const known = messages.length < count ? '0' : (messages.at(-1)?.seq ?? '0')
  return {
    ...{ generation, room, members, cursor, known, log, metadataDirty: false },
    ...(reads && { reads }),
    ...{ timelines: new Map(), stale: new Set(), lookups: new Map() },
  }
}

export async function saveRoomState(files: RoomFiles, state: RoomState): Promise<void> {
  const { generation, room, members, reads, cursor, timelines, stale, lookups, metadataDirty, log } = state
  const lowest = log.first
  const blocks = await log.save()
  if (log.first !== lowest) {
    // The oldest had to go: nothing below the new start is complete any more.
    state.known = higher(state.known, log.first)
    for (const [key, from] of timelines) timelines.set(key, higher(from, log.first))
  }
  const record = {
    ...{ version: VERSION, generation, room, members, reads, cursor, known: state.known, metadataDirty, blocks },
    ...{ timelines: [...timelines], stale: [...stale], lookups: [...lookups] },
  }
  await files.write(ROOM_FILE, JSON.stringify(record))
  await log.forgetReplaced()
}

export async function loadRoomState(files: RoomFiles, name: () => string): Promise<RoomState | null> {
  const record = asRecord(parseJson((await files.read(ROOM_FILE)) ?? ''))
  const room = asRecord(record?.room)
  const blocks = readList(record?.blocks, readBlock)
  const generation = readName(record?.generation)
  const { cursor, known } = record ?? {}
  if (record?.version !== VERSION || !room || !blocks || !generation) return null
  if (!isChatCursor(cursor) || !isChatCursor(known) || !Array.isArray(record.members)) return null
  return {
    ...{ generation, cursor, known, room: room as unknown as ChatRoom, members: record.members as ChatMember[] },
    ...(Array.isArray(record.reads) && { reads: record.reads as ChatReadMark[] }),
    timelines: new Map(readList(record.timelines, readPair) ?? []),
    stale: new Set(readList(record.stale, (id) => readText(id)) ?? []),
    lookups: new Map(readList(record.lookups, readPair) ?? []),
    metadataDirty: readFlag(record.metadataDirty) ?? true,
    log: new MessageLog(files, blocks, name),
  }
}

function readBlock(value: unknown): LogBlock | null {
  const file = readName(asRecord(value)?.file)
  const first = asRecord(value)?.first
  return file && isChatCursor(first) ? { file, first } : null
}
const readPair = (value: unknown): [string, string] | null =>
  Array.isArray(value) && typeof value[0] === 'string' && isChatCursor(value[1]) ? [value[0], value[1]] : null
