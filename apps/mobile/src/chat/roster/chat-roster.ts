/*
 * Keeps the user's group list current and cached. Following it opens a change feed and a timer,
 * which both ask the coordinator for a refresh with a reason. A refresh reads the list, reuses
 * rooms whose head is unchanged, publishes the rows in the store and then writes the cache. After
 * waiting, a run checks whether it is still due, so that a stale run or an ended roster does not
 * overwrite newer state.
 */
import type { ChatChange, ChatRoom, ChatSnapshot } from 'tamber-shared/chat-records'
import { createRemoteSyncCoordinator, type RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { type Clock, every, systemClock } from '@/lib/clock'
import { errorCode } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { createStore } from '@/lib/store'
import {
  cacheChatRoster,
  hideCachedChatRooms,
  peekCachedChatRoster,
  readCachedChatRoster,
} from '@/resources/cached-chat'
import { markRemoteResourceRead } from '@/resources/remote-resource-snapshot'
import type { ChatRosterRow } from '@/resources/snapshot-record'
import type { ChatAccount } from '../client/chat-account'
import { chatAccessLost, refusedStatus } from '../client/chat-checks'
import { type ChatFeedOptions, subscribeChatServer } from '../feed/chat-feed'
import { chatReadAt, chatReadSequence } from '../records/read-marks'
import { actorHead, mergeListChanges } from './actor-changes'

export interface ChatRosterState {
  rooms: readonly ChatRosterRow[]
  /** All rooms that the service knows of, listed or not. */
  serverIds: ReadonlySet<string>
  /**
   * True until cached rows, a finished refresh or a failed one have been shown.
   */
  loading: boolean
  /**
   * Set only for the reason 'visible', so polls and feed changes work without showing it.
   */
  refreshing: boolean
  error: 'CHAT_LIST_FAILED' | 'CHAT_ENDPOINT_UNAVAILABLE' | null
}
/**
 * The result of the last successful read of a room, together with the head at which it was read.
 * An equal head later allows its reuse.
 */
interface KnownRoom {
  head: unknown
  snapshot: ChatSnapshot
  activity: { phase: string } | undefined
}
export interface ChatRosterOptions {
  account: Pick<ChatAccount, 'client' | 'request' | 'current' | 'endpoint' | 'token' | 'userId' | 'realm'>
  socket: ChatFeedOptions['socket']
  isForeground(): boolean
  /** The user is no longer in this room. */
  forget(roomId: string): Promise<void>
  clock?: Clock
}

/**
 * At each tick follow() polls, or starts the feed again if it is not available.
 */
const TICK_MS = 30_000
const AT_ONCE = 4
/** Everything is asked for anew: nobody knows what was missed. */
const WHOLE = ['visible', 'connected']

/** The user's groups at the chat service, as home lists them: only what has changed is read again. */
export class ChatRoster {
  readonly state = createStore<ChatRosterState>({
    ...{ rooms: [], serverIds: new Set(), loading: true, refreshing: false, error: null },
  })
  private readonly options: ChatRosterOptions
  private readonly clock: Clock
  private readonly coordinator = createRemoteSyncCoordinator((run) => this.refresh(run))
  private known = new Map<string, KnownRoom>()
  private isOver = false
  /** How far the log of the user's own changes was handled: after a pause it goes on from there. */
  private cursor: string | null = null

  constructor(options: ChatRosterOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    const { userId, realm } = options.account
    const cached = peekCachedChatRoster(userId, realm)
    // Cached rows are shown before any request is made. The options have to be set by now, because
    // show() takes the personal list from them.
    if (cached) this.show(cached.items, { loading: false }, cached.ids)
  }

  request = (reason = 'visible'): Promise<void> => this.coordinator.request({ reason })

  /** Keeps the list true until the returned function is called. */
  follow(): () => void {
    const { account, isForeground, socket } = this.options
    const { client, request } = account
    let stopFeed: (() => void) | null = null
    let isAvailable = false
    let isEnded = false
    const start = async () => {
      stopFeed?.()
      stopFeed = null
      isAvailable = false
      // Nothing is opened in the background. The feed then counts as unavailable, so the next tick
      // tries again.
      if (!isForeground() || isEnded) return
      void this.request('focus').catch(() => undefined)
      const baseUrl = await account.endpoint().catch(() => null)
      // Another start may have subscribed while this one waited for the endpoint. A second
      // subscription would overwrite the first one's stop function and leave that feed running.
      if (!baseUrl || isEnded || stopFeed || !this.isCurrent()) return
      stopFeed = subscribeChatServer({
        ...{ baseUrl, token: account.token, current: () => !isEnded && this.isCurrent(), socket, clock: this.clock },
        ready: async (actorId) => {
          const scope = `actor:${actorId}`
          if (this.cursor !== null) return { scope, cursor: this.cursor }
          // The head is taken before the full refresh: a change that falls between the two is then
          // delivered once more instead of being lost.
          const cursor = await actorHead(request, actorId)
          await this.request('connected')
          return { scope, cursor }
        },
        reset: async () => {
          await client.resyncListState()
          await this.request('connected')
        },
        changed: (changes) => this.changed(changes),
        // Kept on the roster and not inside follow(), so a restarted feed goes on from here.
        handled: (_, cursor) => {
          this.cursor = cursor
        },
        available: () => {
          isAvailable = true
        },
        unavailable: () => {
          isAvailable = false
        },
      })
    }
    const tick = () => (isAvailable ? void this.request('poll').catch(() => undefined) : void start())
    void start()
    const stopTicks = every(TICK_MS, tick, this.clock)
    const stopList = client.personalList.subscribe(() => this.hide())
    return () => {
      // Set first, so that a start still waiting for its endpoint does not subscribe afterwards.
      isEnded = true
      stopTicks()
      stopList()
      stopFeed?.()
    }
  }

  end(): void {
    this.isOver = true
    this.coordinator.setContext('ended')
  }

  private isCurrent = () => !this.isOver && this.options.account.current()

  /**
   * The one way by which rows reach the store, so hidden rooms are filtered out in one place. Ids
   * are only added to `serverIds`: a room that leaves the list is still known as one of the
   * service's.
   */
  private show(rooms: readonly ChatRosterRow[], changes: Partial<ChatRosterState>, ids: Iterable<string> = []): void {
    const { personalList } = this.options.account.client
    this.state.set((state) => ({
      ...state,
      ...changes,
      rooms: rooms.filter(({ item }) => !personalList.hidden(item.ref.id)),
      serverIds: new Set([...state.serverIds, ...ids, ...personalList.ids()]),
    }))
  }

  /** What the user has hidden, here or on another device, goes at once. */
  private hide(): void {
    if (!this.isCurrent()) return
    const { client, userId, realm } = this.options.account
    // Showing the same rows again is enough, since show() applies the hidden state anew.
    this.show(this.state.get().rooms, {})
    void hideCachedChatRooms(userId, realm, client.personalList.ids().filter(client.personalList.hidden))
  }

  private async changed(changes: readonly ChatChange[]): Promise<void> {
    const { client } = this.options.account
    mergeListChanges(client.personalList, changes)
    for (const { type, entityId } of changes) {
      // If the head stays the same when only a read mark moves, readRooms() would reuse the old
      // snapshot. Forgetting the known room forces a new read.
      if (type !== 'read.changed' || typeof entityId !== 'string') continue
      client.invalidateHistory(entityId, true)
      this.known.delete(entityId)
    }
    await this.request('changed')
  }

  private async refresh({ reasons, isStale }: RemoteSyncRun): Promise<void> {
    const { account } = this.options
    const { client, userId, realm } = account
    const isDue = () => !isStale() && this.isCurrent()
    if (!userId || !this.isCurrent()) return
    this.state.set((state) => ({ ...state, refreshing: reasons.includes('visible') }))
    try {
      const cached = await readCachedChatRoster(userId, realm)
      if (!isDue()) return
      // Cached rows are used only while nothing has been shown, so they never replace fresher
      // ones.
      if (cached && this.state.get().loading) this.show(cached.items, { loading: false }, cached.ids)
      // True as soon as one reason is neither 'changed' nor 'poll': ['poll', 'focus'] gives true,
      // ['poll', 'changed'] gives false.
      await client.syncListState(reasons.some((reason) => reason !== 'changed' && reason !== 'poll'))
      const [rooms, self] = await Promise.all([client.list(), client.me()])
      if (!isDue()) return
      const listed = new Set(rooms.map(({ id }) => id))
      // Cached rooms that the list no longer names are checked one after another. Rooms that the
      // user has hidden are skipped, as their absence says nothing about access. Archived rooms
      // are still in `listed`, so archiving is not taken for loss.
      for (const { item } of cached?.items ?? [])
        if (!listed.has(item.ref.id) && !client.personalList.hidden(item.ref.id)) await this.forgetIfLost(item.ref.id)
      const isWhole = reasons.some((reason) => WHOLE.includes(reason))
      const { rows, known, hasFailed } = await this.readRooms(rooms, self, isWhole, cached?.items ?? [], isDue)
      if (!isDue()) return
      // Replaced as a whole, not added to: rooms that left the list drop out, and a room whose
      // read failed is not in it and is therefore read again next time.
      this.known = known
      const done = { loading: false, refreshing: false, error: hasFailed ? ('CHAT_LIST_FAILED' as const) : null }
      this.show(
        rows,
        done,
        rooms.map(({ id }) => id),
      )
      // Taken back from the store, so the cache gets the rows without hidden rooms and the full
      // set of ids.
      const { rooms: shown, serverIds } = this.state.get()
      await cacheChatRoster(userId, realm, shown, [...serverIds])
    } catch (error) {
      if (!isDue()) return
      noteFailure('group-list', error)
      const isLost = chatAccessLost(error)
      const code = errorCode(error) === 'CHAT_ENDPOINT_UNAVAILABLE' ? 'CHAT_ENDPOINT_UNAVAILABLE' : 'CHAT_LIST_FAILED'
      // Only lost access empties the list. After any other failure the rows stay, together with an
      // error code.
      this.show(isLost ? [] : this.state.get().rooms, { loading: false, refreshing: false, error: code })
      // The cache has to be emptied too, or the next start would show the old rows again.
      if (isLost) await cacheChatRoster(userId, realm, [], [...this.state.get().serverIds])
    }
  }

  /** A list may lag behind; only a room that can't be read any more is gone. */
  private async forgetIfLost(roomId: string): Promise<void> {
    // chatAccessLost serves as the rejection handler, so its verdict on the error becomes the
    // result. A room that fails for another reason, such as a broken connection, is kept.
    const isLost = await this.options.account.client.snapshot(roomId, true).then(() => false, chatAccessLost)
    if (isLost) await this.options.forget(roomId)
  }

  private async readRooms(
    rooms: readonly ChatRoom[],
    self: string,
    isWhole: boolean,
    cached: readonly ChatRosterRow[],
    isDue: () => boolean,
  ) {
    const { client, userId } = this.options.account
    const rows: ChatRosterRow[] = []
    const known = new Map<string, KnownRoom>()
    let hasFailed = false
    // It reads what was said as markdown. Home shows the rows of the last time before anybody needs that.
    const { chatRoomRow } = await import('../views/room-row')
    const readOne = async (room: ChatRoom): Promise<void> => {
      const { id, head } = room
      const before = this.known.get(id)
      try {
        // An undefined head proves nothing, so such a room is read anew in every run, as are all
        // rooms when the whole list is asked for.
        const isSame = !isWhole && before !== undefined && head !== undefined && before.head === head
        if (!isSame) client.invalidateHistory(id, isWhole || head === undefined)
        const snapshot = isSame ? before.snapshot : await client.snapshot(id)
        const activity = isSame ? before.activity : await client.rosterActivity(id, snapshot)
        known.set(id, { head, snapshot, activity })
        // The snapshot can say archived where the list did not yet; the room then stays known but
        // gets no row.
        if (!snapshot.room.archived) rows.push(chatRoomRow(room, snapshot, self, activity))
        if (!isSame)
          await markRemoteResourceRead(userId, '', id, chatReadAt(snapshot, self), chatReadSequence(snapshot))
      } catch (error) {
        // A room without access is left out and does not count as a failure. Any other error costs
        // only this room its fresh row, while the rest of the list goes on.
        if (chatAccessLost(error)) return
        noteFailure('group-detail', error)
        hasFailed = true
        rows.push(fallbackRow(chatRoomRow(room), cached))
      }
    }
    const waiting = rooms.filter(({ archived }) => !archived)
    // All workers take from the one `waiting` list. Nothing is awaited between test and shift(),
    // so no room is read twice: with ten rooms, four start and the other six go to whichever
    // worker is free. Rows are added as reads finish, so their order is not that of the list.
    const readNext = async () => {
      for (let next = waiting.shift(); next && isDue(); next = waiting.shift()) await readOne(next)
    }
    await Promise.all(Array.from({ length: AT_ONCE }, readNext))
    return { rows, known, hasFailed }
  }
}

const noteFailure = (source: string, error: unknown) =>
  log('warn', 'recovery', 'companion-roster-refresh', { source, status: refusedStatus(error) })

/** A room that can't be read now shows what was last known of it, under the name that it has. */
function fallbackRow(bare: ChatRosterRow, cached: readonly ChatRosterRow[]): ChatRosterRow {
  const before = cached.find(({ item }) => item.ref.id === bare.item.ref.id)
  if (!before) return bare
  // Reference, revision and title come from the current list entry, everything else from the
  // cached row, so a renamed room shows its new name even when its messages can't be read.
  const { ref, revision, display } = bare.item
  return {
    ...before,
    item: { ...before.item, ref, revision, display: { ...before.item.display, title: display.title } },
  }
}
