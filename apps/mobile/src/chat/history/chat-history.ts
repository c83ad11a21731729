/*
 * Keeps a copy of each room in memory and on disk and answers snapshots, pages and single messages
 * from it as far as it reaches. Such a read waits its turn in the room's queue, and `ensure` then
 * finds the copy, builds it from a snapshot if there is none, or reads on in the change log. Only
 * after that does the read itself run, fetching what the copy lacks and merging it into the log.
 * Cursor and messages are saved together, so after a failure the state in memory can be dropped
 * and work resumes from the last save.
 */
import {
  type ChatChangesReply,
  type ChatMessage,
  type ChatSnapshot,
  chatCursorAfter,
  compareChatCursors,
  isChatCursor,
} from 'tamber-shared/chat-records'
import { type Clock, systemClock } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord, parseJson } from '@/lib/read-record'
import { createSerialQueue } from '@/lib/serial-queue'
import { chatAccessLost } from '../client/chat-checks'
import { applyChanges, readChatMessage } from './apply-changes'
import type { ChatHistoryFiles } from './history-files'
import { DamagedLog } from './message-log'
import {
  buildRoomState,
  keepFrom,
  keptFrom,
  loadRoomState,
  type RoomState,
  rememberLookup,
  saveRoomState,
  timelineStart,
} from './room-state'

export interface ChatPageQuery {
  limit: number
  /** Only what was said before this place. */
  before?: string | null
  /** Only the answers to this message. */
  threadRootId?: string | null
}
export interface ChatHistoryOptions {
  /** Reads of the chat service alone. */
  api(path: string): Promise<unknown>
  /**
   * Asked again after waiting: once it is false, work in progress ends with OWNER_CHANGED.
   */
  current(): boolean
  newGeneration(): string
  files: ChatHistoryFiles
  clock?: Clock
}
export type ChatHistory = ReturnType<typeof createChatHistory>

const FRESH_MS = 30_000
const SNAPSHOT_MESSAGES = 100
const EXTRAS_FILE = 'extras'
/**
 * At 100 changes a read this is up to 2,000 changes; a copy further behind is built anew.
 */
const MAX_CATCH_UP = 20
/**
 * Counts attempts at one piece of work, the first included: damage found at the third goes to the
 * caller.
 */
const MAX_BUILDS = 3

const invalid = () => new CodedError('CHAT_RESPONSE_INVALID')

export const chatPagePath = (roomId: string, { limit, before, threadRootId }: ChatPageQuery): string =>
  `/conversations/${roomId}/messages?limit=${limit}${before ? `&before=${before}` : ''}${threadRootId ? `&threadRootId=${threadRootId}` : ''}`

/**
 * The phone's own copy of each room. It is brought up to date by what has changed since, and read anew only when that
 * cannot be told; one account has one of these, whoever looks.
 */
export function createChatHistory({ api, current, newGeneration, files, clock = systemClock }: ChatHistoryOptions) {
  // Sets this run's file names apart from those of earlier runs. The counter starts at zero each
  // time, so without the prefix a new file could overwrite one that the stored list still names.
  const writer = newGeneration()
  let written = 0
  const newFile = () => `${writer}-${++written}`
  const states = new Map<string, RoomState>()
  const syncedAt = new Map<string, number>()
  // Rooms whose log must be read before the next answer; those in `dirty` need members and read
  // marks as well.
  const invalidated = new Set<string>()
  const dirty = new Set<string>()
  const keptExtras = new Map<string, string>()
  const queues = new Map<string, ReturnType<typeof createSerialQueue>>()

  const check = () => {
    if (!current()) throw new CodedError('OWNER_CHANGED')
  }
  // A room never synced in this run counts as infinitely old.
  const isFresh = (id: string) =>
    !invalidated.has(id) && !dirty.has(id) && clock.now() - (syncedAt.get(id) ?? Number.NEGATIVE_INFINITY) < FRESH_MS
  const save = async (id: string, state: RoomState) => {
    check()
    // A full disk costs the copy its news, not the reader their group.
    await saveRoomState(files(id), state).catch(() => undefined)
    check()
  }

  function removeCopy(id: string): Promise<void> {
    // Forgotten along with the files, or the same extras would later be taken for already written.
    keptExtras.delete(id)
    return files(id).removeAll()
  }

  async function readSnapshot(id: string): Promise<ChatSnapshot> {
    const snapshot = asRecord(await api(`/conversations/${id}/snapshot`)) as unknown as ChatSnapshot | null
    const messages = snapshot?.messages
    // An answer about another room is refused as a whole, since its messages would be filed under
    // this one.
    if (!snapshot || !isChatCursor(snapshot.cursor) || asRecord(snapshot.room)?.id !== id || !Array.isArray(messages))
      throw invalid()
    // One damaged message costs itself, not the room.
    return { ...snapshot, messages: messages.filter((message) => readChatMessage(message) !== null) }
  }

  async function build(id: string): Promise<RoomState> {
    // Cleared before the request, not after it: an `invalidate` that arrives while the answer is
    // under way stays and makes the next read ask again.
    invalidated.delete(id)
    dirty.delete(id)
    const snapshot = await readSnapshot(id)
    check()
    // What stays of the old copy is written over, or never looked at again.
    await removeCopy(id).catch(() => undefined)
    check()
    const state = await buildRoomState(files(id), newFile, newGeneration(), snapshot, SNAPSHOT_MESSAGES)
    states.set(id, state)
    await save(id, state)
    syncedAt.set(id, clock.now())
    return state
  }

  /** Reads on in the room's log from where the copy stands. */
  async function catchUp(id: string, state: RoomState): Promise<RoomState> {
    invalidated.delete(id)
    // Freshness counts from before the first request, as the answer may be no newer than that.
    const began = clock.now()
    for (let reads = 0; ; reads++) {
      if (reads === MAX_CATCH_UP) return build(id)
      const path = `/changes?scope=conversation:${id}&after=${state.cursor}&limit=100`
      const reply = asRecord(await api(path)) as unknown as ChatChangesReply | null
      check()
      if (!reply || !isChatCursor(reply.cursor) || !Array.isArray(reply.changes)) throw invalid()
      const isNews = compareChatCursors(reply.cursor, state.cursor) > 0
      // More to come without a higher cursor would repeat the same request, so it ends here.
      if (reply.hasMore && !isNews) throw new CodedError('CHAT_SYNC_STALLED')
      if (isNews) {
        // The cursor moves only after the changes are in. Rounds aren't saved one by one: if a
        // later one fails, the state is dropped and all are read again from the saved cursor.
        if (!(await applyChanges(state, reply.changes))) return build(id)
        state.cursor = reply.cursor
      }
      if (!reply.hasMore) {
        // `readMetadata` saves by itself. Otherwise a last round without news still has to save
        // what earlier rounds brought.
        if (state.metadataDirty) await readMetadata(id, state)
        else if (isNews || reads > 0) await save(id, state)
        syncedAt.set(id, began)
        return state
      }
    }
  }

  async function readMetadata(id: string, state: RoomState): Promise<void> {
    // Taken off before the request, for the same reason as in `build`, and put back if the request
    // fails.
    dirty.delete(id)
    const { room, members, reads, messages } = await readSnapshot(id).catch((error) => {
      dirty.add(id)
      throw error
    })
    for (const message of messages) await state.log.merge(message)
    // The snapshot's cursor is left out on purpose: taking it over would skip changes in the log
    // that its messages need not show.
    Object.assign(state, { room, members, reads, metadataDirty: false })
    await save(id, state)
  }

  async function ensure(id: string): Promise<RoomState> {
    const state = states.get(id) ?? (await loadRoomState(files(id), newFile))
    check()
    if (!state) return build(id)
    states.set(id, state)
    // Makes `catchUp` read the members again even when the log has no news.
    if (dirty.has(id)) state.metadataDirty = true
    if (isFresh(id) && !state.metadataDirty) return state
    try {
      return await catchUp(id, state)
    } catch (error) {
      const code = errorCode(error)
      // With these two codes the log can't be continued from the stored cursor, so only a new
      // snapshot helps; other errors leave the copy as it is stored.
      if (code === 'RESET_REQUIRED' || code === 'CURSOR_AHEAD') return build(id)
      throw error
    }
  }

  /** One thing after the other for each room. After a failure the copy is read from the disk again. */
  function inOrder<Result>(id: string, work: (state: RoomState) => Promise<Result>): Promise<Result> {
    const enqueue = queues.get(id) ?? createSerialQueue()
    queues.set(id, enqueue)
    return enqueue(async () => {
      check()
      for (let attempt = 1; ; attempt++) {
        try {
          const result = await work(await ensure(id))
          check()
          return result
        } catch (error) {
          // The work may have stopped halfway through changing this state, so it must not be used
          // again.
          states.delete(id)
          syncedAt.delete(id)
          const isDamaged = error instanceof DamagedLog
          // Damage or lost access costs the files too. A failed removal is passed over so that the
          // first error is the one reported.
          if (isDamaged || chatAccessLost(error)) await removeCopy(id).catch(() => undefined)
          if (!isDamaged || attempt === MAX_BUILDS) throw error
        }
      }
    })
  }

  // Stops at `known`, because below it there may be gaps between messages. Answers in threads are
  // included.
  const view = async (state: RoomState): Promise<ChatSnapshot> => ({
    ...{ room: state.room, members: state.members, cursor: state.cursor, cacheGeneration: state.generation },
    ...(state.reads && { reads: state.reads }),
    messages: await state.log.below(null, state.known, SNAPSHOT_MESSAGES, () => true),
  })

  async function readPage(id: string, state: RoomState, query: ChatPageQuery): Promise<ChatMessage[]> {
    const reply = await api(chatPagePath(id, query))
    check()
    if (!Array.isArray(reply)) throw invalid()
    const messages: ChatMessage[] = []
    for (const entry of reply) {
      const message = readChatMessage(entry)
      if (!message) continue
      // The log may know a newer form than the page brought, and that one is returned.
      messages.push(await state.log.merge(message))
      state.stale.delete(message.id)
    }
    const { before, threadRootId = null, limit } = query
    // The kept stretch grows only if the page joins it. Kept from 80, a full page before 80 that
    // ends at 71 moves the start to 71; a page before 60 leaves it at 80, since 60 to 79 were not
    // read.
    const isConnected = !before || compareChatCursors(before, keptFrom(state, threadRootId)) >= 0
    // Fewer entries than asked for means the beginning was reached. The reply is counted with its
    // damaged entries, so a skipped one doesn't look like the end.
    const reaches = reply.length < limit ? '0' : (messages.at(-1)?.seq ?? '0')
    if (isConnected && compareChatCursors(reaches, keptFrom(state, threadRootId)) < 0)
      keepFrom(state, threadRootId, reaches)
    await save(id, state)
    return messages
  }

  /** Reactions and numbers of replies as they are now. */
  async function refresh(id: string, state: RoomState, messages: readonly ChatMessage[]): Promise<boolean> {
    const stale = messages.filter((message) => state.stale.has(message.id))
    for (const { id: messageId, seq, threadRootId } of stale) {
      // A page of one, asked from just above the message, has to begin with that message. If
      // another comes, the copy no longer matches the service and the caller builds it anew.
      const [fresh] = await readPage(id, state, { limit: 1, before: chatCursorAfter(seq), threadRootId })
      if (fresh?.id !== messageId) return false
    }
    return true
  }

  return {
    snapshot: (id: string): Promise<ChatSnapshot> => inOrder(id, view),

    page: (id: string, query: ChatPageQuery): Promise<ChatMessage[]> =>
      inOrder(id, async (state) => {
        const { before = null, threadRootId = null, limit } = query
        const from = keptFrom(state, threadRootId)
        const fits = (message: ChatMessage) => (message.threadRootId ?? null) === threadRootId
        const kept = () => state.log.below(before, timelineStart(state, threadRootId), limit, fits)
        const messages = await kept()
        // Too few messages are an answer only if the timeline is kept to its beginning. With 30 of
        // 50 found and a start at 80, older ones may exist that only the service knows.
        if (messages.length < limit && from !== '0') return readPage(id, state, query)
        const stale = messages.filter((message) => state.stale.has(message.id))
        if (stale.length === 0) return messages
        // Several at once come cheaper with their whole page.
        if (stale.length > 1) return readPage(id, state, query)
        // Read again after the refresh, because merging puts new objects in the log and `messages`
        // still holds the old ones.
        return (await refresh(id, state, stale)) ? kept() : readPage(id, await build(id), query)
      }),

    message: (id: string, messageId: string): Promise<ChatMessage> =>
      inOrder(id, async (state) => {
        // The log knows places only for runs loaded since the start; `lookups` is saved and still
        // finds a single message after a restart. The id is compared below, as a place alone
        // proves nothing.
        const place = state.log.placeOf(messageId) ?? state.lookups.get(messageId)
        const known = place && !state.stale.has(messageId) ? await state.log.at(place) : undefined
        if (known?.id === messageId) return known
        const message = readChatMessage(await api(`/conversations/${id}/messages/${encodeURIComponent(messageId)}`))
        if (message?.id !== messageId) throw invalid()
        const merged = await state.log.merge(message)
        state.stale.delete(messageId)
        rememberLookup(state, merged)
        await save(id, state)
        return merged
      }),

    /** What the copy says now of messages that somebody shows, and whether it is still the same copy. */
    projection: (id: string, messageIds: readonly string[]) =>
      inOrder(id, async (state) => {
        const messages: ChatMessage[] = []
        for (const messageId of messageIds) {
          // Ids without a known place are left out, so the result can be shorter than the list
          // asked for.
          const place = state.log.placeOf(messageId)
          const message = place && (await state.log.at(place))
          if (message && message.id === messageId) messages.push(message)
        }
        return { generation: state.generation, messages }
      }),

    /** The copy as it is, without asking anybody: for the moment before the first answer, and for times without network. */
    async kept(id: string, threadRootId: string | null = null) {
      // Shares the room's queue but goes around `ensure`, which would ask the service.
      const enqueue = queues.get(id) ?? createSerialQueue()
      queues.set(id, enqueue)
      return enqueue(async () => {
        check()
        const state = states.get(id) ?? (await loadRoomState(files(id), newFile))
        if (!state) return null
        try {
          const from = keptFrom(state, threadRootId)
          const fits = (message: ChatMessage) => (message.threadRootId ?? null) === threadRootId
          const messages = await state.log.below(null, timelineStart(state, threadRootId), SNAPSHOT_MESSAGES, fits)
          // Exactly 100 messages may have more below them, so `before` is then given even if the
          // next page turns out empty.
          const isAll = from === '0' && messages.length < SNAPSHOT_MESSAGES
          const extras = parseJson((await files(id).read(EXTRAS_FILE)) ?? '')
          // The next to come finds the copy in memory, and brings it up to date.
          if (!states.has(id)) states.set(id, state)
          return {
            snapshot: await view(state),
            messages,
            before: isAll ? null : (messages.at(-1)?.seq ?? null),
            extras,
          }
        } catch {
          // A damaged log only gives null here; removing and rebuilding it is left to `inOrder`.
          return null
        }
      })
    },
    /** What else belongs to the last view of a room. */
    async keepExtras(id: string, extras: unknown): Promise<void> {
      const text = JSON.stringify(extras)
      // Of a room that was just taken off the phone nothing is kept.
      if (keptExtras.get(id) === text || !states.has(id)) return
      keptExtras.set(id, text)
      await files(id).write(EXTRAS_FILE, text)
    },

    hasFreshMessages: (id: string): boolean => states.has(id) && isFresh(id),
    cursor: (id: string): string | undefined => states.get(id)?.cursor,

    /** Something was written or announced: the next read looks what. With `metadata` also members and read marks. */
    invalidate(id: string, metadata: boolean): void {
      // Only leaves a mark and requests nothing; the mark also ends the 30 seconds of freshness at
      // once.
      invalidated.add(id)
      if (metadata) dirty.add(id)
    },
    clear(id: string): Promise<void> {
      const enqueue = queues.get(id) ?? createSerialQueue()
      queues.set(id, enqueue)
      // Queued behind running work, which could otherwise save its files again after they were
      // removed.
      return enqueue(async () => {
        states.delete(id)
        syncedAt.delete(id)
        await removeCopy(id)
      })
    },
  }
}
