/*
 * Keeps one room, or one thread of it, on the screen and up to date. The constructor shows the
 * phone's kept copy, `follow` opens the feed and asks for a read, and reads go through the
 * coordinator to `load`, which shows the page, reports what was seen, settles the outbox and fills
 * in threads. Feed changes and a regular tick ask for further reads. Answers can arrive late, so
 * after a wait the code checks `isCurrent`, and `load` also checks `generation`, before it touches
 * the view.
 */
import type { BotGroupChatData } from 'tamber-shared/bot-groups/chat-data'
import { type ChatActor, type ChatChange, compareChatCursors } from 'tamber-shared/chat-records'
import { createRemoteSyncCoordinator, type RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { type Clock, every, systemClock, type Timer } from '@/lib/clock'
import { CodedError, errorCode } from '@/lib/coded-error'
import { asRecord } from '@/lib/read-record'
import { createStore } from '@/lib/store'
import { markRemoteResourceRead } from '@/resources/remote-resource-snapshot'
import type { DurableOutbox } from '@/sessions/outbox/records/durable-outbox'
import type { ChatAccount } from '../client/chat-account'
import { chatAccessLost } from '../client/chat-checks'
import type { SeenChatPage } from '../client/kept-pages'
import { type ChatFeedOptions, type ChatScopeCursor, subscribeChatServer } from '../feed/chat-feed'
import { settleChatOutbox } from '../outbox/settle-chat-outbox'
import { chatReadAt, chatReadSequence } from '../records/read-marks'
import { actorHead, mergeListChanges } from '../roster/actor-changes'
import { chatGroupView } from '../views/group-view'
import { chatThreadMetadata } from '../views/thread-views'
import type { BotGroupChatState } from './bot-group-chat'

export interface ChatGroupOptions {
  account: Pick<ChatAccount, 'client' | 'request' | 'current' | 'endpoint' | 'token' | 'userId'>
  roomId: string
  /**
   * With it the group stands for a single thread: reads, the kept copy and the settling of the
   * outbox are all given this root.
   */
  threadRootId?: string
  outbox: DurableOutbox
  socket: ChatFeedOptions['socket']
  isForeground(): boolean
  /** Takes everything of the room off the phone. */
  forget(isLost: boolean): Promise<void>
  clock?: Clock
}
export interface ChatGroupView {
  value: BotGroupChatState
  /** The last read reached the service. */
  online: boolean
  loadingOlder: boolean
  /**
   * Set together with a ready `value` and cleared when the group is left, so a page is held
   * exactly while the state is ready.
   */
  held: SeenChatPage | null
}

/**
 * Together the two set how long a dead socket can go unnoticed: up to 30 seconds to the next tick,
 * then 5 seconds of grace, so about 35 seconds plus the request.
 */
const TICK_MS = 30_000
const SILENCE_MS = 5_000
/**
 * Reads for these reasons fetch the actors anew and force the list state. 'changed' is not among
 * them, so ordinary news stays cheap.
 */
const FORCING = ['focus', 'visible', 'connected']

/** One group of the chat service while somebody looks at it: read, kept up to date, and as it was when nobody answers. */
export class ChatGroup {
  readonly view = createStore<ChatGroupView>({
    ...{ value: { kind: 'loading' }, online: false, loadingOlder: false, held: null },
  })
  readonly options: ChatGroupOptions
  private readonly clock: Clock
  private readonly coordinator = createRemoteSyncCoordinator((run) => this.load(run))
  /** Raised when the group leaves the screen for good: no read may bring it back. */
  private generation = 0
  /**
   * True only after a read from the service; the kept copy does not count. A failed read or a lost
   * feed lowers it again, while the page stays on the screen.
   */
  private isLoaded = false
  private isOver = false
  /**
   * The last list that could be read. Unforced reads use it again, and a forced one falls back to
   * it when the actors can't be fetched.
   */
  private actors: ChatActor[] = []
  /** Messages that were seen and of which the service does not know it yet. */
  private seen: ReadonlySet<string> | null = null
  private threadRetry: Timer | null = null
  private olderRead: Promise<void> | null = null

  constructor(options: ChatGroupOptions) {
    this.options = options
    this.clock = options.clock ?? systemClock
    if (options.roomId) void this.showKept()
  }

  get held(): SeenChatPage | null {
    return this.view.get().held
  }
  get hasLoaded(): boolean {
    return this.isLoaded
  }
  /**
   * Changes when the group is left, not with each read. Actions compare it before and after a wait
   * to notice that the group went away meanwhile.
   */
  get loads(): number {
    return this.generation
  }
  /**
   * Turns false for good after `end`, and also when the account is no longer the current one.
   * Leaving the group does not change it; `generation` covers that.
   */
  isCurrent = (): boolean => !this.isOver && this.options.account.current()

  /**
   * The default reason is a forcing one, so a reload without a reason also brings fresh actors and
   * list state.
   */
  reload = (reason = 'visible'): Promise<void> => this.coordinator.request({ reason })

  /** The group is gone for this user. */
  async leave(isLost: boolean): Promise<void> {
    // Raised before anything is awaited, so that a read still under way finds itself outdated and
    // can't show the page again while `forget` runs.
    this.generation++
    this.view.set((view) => ({ ...view, value: { kind: 'missing' }, online: true, loadingOlder: false, held: null }))
    await this.options.forget(isLost)
  }

  /** Puts a changed page on the screen, with all that follows from it. */
  show(held: SeenChatPage, changes: Partial<ChatGroupView> = {}): void {
    // `held` and `value` come after `changes` and are set together, so no caller can bring the
    // page and the group derived from it apart.
    this.view.set((view) => ({ ...view, ...changes, held, value: { kind: 'ready', group: this.groupOf(held) } }))
  }

  /** One page further back; who asks while it is read waits for the same. */
  loadOlder(): Promise<void> {
    // The promise is dropped once it settles, even after a failure, so the next call reads again.
    this.olderRead ??= this.readOlder().finally(() => {
      this.olderRead = null
    })
    return this.olderRead
  }
  private async readOlder(): Promise<void> {
    // Without `before` there is nothing older to ask for, and the loading sign does not appear.
    if (!this.held?.page.before) return
    this.view.set((view) => ({ ...view, loadingOlder: true }))
    const { client } = this.options.account
    try {
      // An older page is joined to the page it was asked for. If page A was held at the request
      // and a read has put B there since, the result is thrown away and the loop asks again for B.
      // It ends without a result when the group was left or B reaches back to the beginning.
      for (let held = this.held; held?.page.before && this.isCurrent(); ) {
        const page = await client.older(this.options.roomId, held.page)
        const now = this.held
        if (now === held && this.isCurrent()) {
          this.show({ ...held, page })
          void this.hydrate().catch(() => undefined)
          break
        }
        // What was read meanwhile is newer than what the older page was joined to.
        held = now
      }
    } finally {
      if (this.isCurrent()) this.view.set((view) => ({ ...view, loadingOlder: false }))
    }
  }

  /** The service hears of it as soon as it can be read: the first sight of a group is the phone's own copy. */
  async markRead(messageIds: readonly string[]): Promise<void> {
    // The ids replace those that still wait. If they can't be sent now, `load` tries again after
    // its next success.
    this.seen = new Set(messageIds)
    await this.tellSeen()
  }

  /** Follows the group until the returned function is called. */
  follow(): () => void {
    const { account, roomId, isForeground, socket } = this.options
    const { client } = account
    // These variables belong to one call of `follow`. `isEnded` reaches into work that is still
    // waiting, so a late answer can't open a feed after the stop.
    let stopFeed: (() => void) | null = null
    let isAvailable = false
    let isEnded = false
    let silence: Timer | null = null

    // Begins from nothing: the old feed and its silence check go first, then a read and a new
    // subscription follow. It runs at the beginning, on a tick without an available feed, and when
    // the feed has stayed silent.
    const start = async () => {
      stopFeed?.()
      stopFeed = null
      isAvailable = false
      this.clock.clearTimeout(silence)
      if (!isForeground() || isEnded) return
      // Not awaited, so the messages can come even when no endpoint for the feed is found.
      void this.reload('focus').catch(() => undefined)
      const baseUrl = await account.endpoint().catch(() => null)
      // Two starts can wait for the endpoint at once. The one that comes second finds `stopFeed`
      // set and gives way, so there is one subscription at a time.
      if (!baseUrl || isEnded || stopFeed || !this.isCurrent()) return
      stopFeed = subscribeChatServer({
        ...{ baseUrl, token: account.token, current: () => !isEnded && this.isCurrent(), socket, clock: this.clock },
        ready: (actorId) => this.subscriptions(actorId),
        // List state and history are fetched anew before the reload, so that the page shown is
        // read after both.
        reset: async () => {
          await client.resyncListState()
          await client.refreshHistory(roomId, true)
          await this.reload('connected')
        },
        changed: (changes, scope) => this.changed(changes, scope),
        available: () => {
          isAvailable = true
        },
        // The page stays visible, but seen marks and plan actions now wait for a fresh read, since
        // changes may be missed from here on.
        unavailable: () => {
          isAvailable = false
          this.isLoaded = false
          client.invalidateHistory(roomId)
        },
      })
    }
    /** A socket can be dead and look alive: whatever the service has, the feed must bring soon. */
    const tick = async () => {
      if (!isForeground()) return
      if (!isAvailable) return start()
      // The feed is there but the last read failed; without this the error would stand until the
      // next change.
      if (!this.isLoaded) return void this.reload('changed').catch(() => undefined)
      // Asks for one change after the phone's own cursor. If that stands at 41 and the answer says
      // 42, the feed gets 5 seconds to bring it; when the phone is still at 41 then, the feed is
      // taken for dead and started again. A failed request gives no cursor and changes nothing.
      const cursor = client.cursor(roomId)
      const path = `/changes?scope=conversation:${roomId}&after=${cursor}&limit=1`
      const next = asRecord(await account.request(path).catch(() => null))?.cursor
      if (isEnded || cursor === undefined || typeof next !== 'string' || compareChatCursors(next, cursor) <= 0) return
      this.clock.clearTimeout(silence)
      silence = this.clock.setTimeout(() => {
        const now = client.cursor(roomId)
        if (now === undefined || compareChatCursors(now, next) < 0) void start()
      }, SILENCE_MS)
    }

    void start()
    const stopTicks = every(TICK_MS, () => void tick(), this.clock)
    // `isEnded` is raised first, so a start that is still waiting stops at its next check.
    return () => {
      isEnded = true
      stopTicks()
      stopFeed?.()
      this.clock.clearTimeout(silence)
    }
  }

  /**
   * Reads still running show nothing after this. The feed and the ticks are not stopped here; the
   * function that `follow` returned does that.
   */
  end(): void {
    this.isOver = true
    this.coordinator.setContext('ended')
    this.clock.clearTimeout(this.threadRetry)
  }

  private groupOf({ page, self, actors }: SeenChatPage): BotGroupChatData {
    return { ...chatGroupView(page, self, actors), ...this.options.account.client.lifecycleCapabilities() }
  }

  /** What the phone still knows of the group, until the service answers. */
  private async showKept(): Promise<void> {
    const { account, roomId, threadRootId } = this.options
    const kept = await account.client.keptPage(roomId, threadRootId).catch(() => null)
    // Looked up after the wait, because a read may have been faster. The kept copy fills only a
    // loading or failed view and never covers a fresh page or a group that is gone. `online` stays
    // as it was.
    const { kind } = this.view.get().value
    if (kept && this.isCurrent() && (kind === 'loading' || kind === 'error')) this.show(kept)
  }

  private async subscriptions(actorId: string): Promise<ChatScopeCursor[]> {
    const { account, roomId } = this.options
    const { client, request } = account
    const { supportsListRemoval } = client.lifecycleCapabilities()
    // The head of the user's log is taken before the page is read, so a list change that happens
    // during the read comes after this cursor and is still told.
    const own = supportsListRemoval ? [{ scope: `actor:${actorId}`, cursor: await actorHead(request, actorId) }] : []
    client.invalidateHistory(roomId, true)
    await this.reload('connected')
    // The feed goes on from the cursor of the page just read, so nothing falls between the two. A
    // kept page has a cursor as well, which is why `isLoaded` must hold too.
    const cursor = this.held?.page.snapshot.cursor
    if (!this.isLoaded || !cursor) throw new CodedError('CHAT_READ_FAILED')
    return [{ scope: `conversation:${roomId}`, cursor }, ...own]
  }

  /** The service may forget a change once the phone's copy has it. */
  private async changed(changes: readonly ChatChange[], scope: string): Promise<void> {
    const { account, roomId } = this.options
    // Done before the filter, because changes to the list count even when they concern another
    // room.
    mergeListChanges(account.client.personalList, changes)
    // The user's own log tells of every room; what is new in this one its own log tells.
    const isAboutThis = ({ type, entityId }: ChatChange) =>
      type === 'read.changed' ? entityId === roomId : type !== 'conversation.changed' || !scope.startsWith('actor:')
    // A 'conversation.changed' from an `actor:` scope is dropped, while the same type from the
    // room's own scope counts. A batch in which nothing is left ends here, but one that came empty
    // still refreshes.
    const news = changes.filter(isAboutThis)
    if (news.length === 0 && changes.length > 0) return
    const hasReads = news.some(({ type }) => type === 'read.changed')
    try {
      // A failure passes on to the feed, so the batch does not count as taken. The reload is asked
      // for in both cases.
      await account.client.refreshHistory(roomId, hasReads)
    } finally {
      void this.reload('changed').catch(() => undefined)
    }
  }

  private async load({ reasons, isStale }: RemoteSyncRun): Promise<void> {
    const { account, roomId, threadRootId } = this.options
    const { client } = account
    const generation = this.generation
    // Taken before the first request, since the page can't be expected to hold what was sent after
    // it.
    const startedAt = this.clock.now()
    // An answer is dropped when the coordinator calls the run stale, when the group or account has
    // ended, or when the group was left since the run began.
    const isDue = () => !isStale() && this.isCurrent() && generation === this.generation
    const isForced = reasons.some((reason) => FORCING.includes(reason))
    try {
      // Must come before the check for a hidden room below, which relies on the list being up to
      // date.
      await client.syncListState(isForced)
      // In a thread only messages that belong to one count here, so the `seq` handed to `load` is
      // not taken from a message without a thread.
      const shown = this.held?.page.messages.filter((message) => !threadRootId || message.threadRootId) ?? []
      const [page, self, actors] = await Promise.all([
        client.load(roomId, shown.at(-1)?.seq, threadRootId),
        client.me(),
        isForced || this.actors.length === 0 ? client.actors().catch(() => this.actors) : this.actors,
      ])
      if (!isDue()) return
      if (client.personalList.hidden(roomId)) return await this.leave(false)
      this.actors = actors
      // Has to be set before `tellSeen`, which does nothing until a read has succeeded.
      this.isLoaded = true
      // The thread parts of the held page are carried over, so previews don't vanish until
      // `hydrate` has read them again.
      const { threadSources, threadRoots, previewMessages } = this.held?.page ?? {}
      const threads = threadSources && { threadSources, threadRoots, previewMessages }
      const held = { page: { ...page, ...threads }, self, actors }
      this.show(held, { online: true })
      void this.tellSeen()
      // Caught on its own: trouble with the phone's storage or outbox must not turn a good read
      // into a failed one.
      await this.settle(held, startedAt).catch(() => undefined)
      void this.hydrate().catch(() => undefined)
    } catch (error) {
      if (!isDue()) return
      // What was read before stays good for use until a read has failed.
      this.isLoaded = false
      if (chatAccessLost(error)) return await this.leave(true)
      const message =
        errorCode(error) === 'CHAT_ENDPOINT_UNAVAILABLE' ? 'CHAT_ENDPOINT_UNAVAILABLE' : 'CHAT_READ_FAILED'
      // A page that is already there stays and is only marked offline. The error takes the whole
      // view when there is nothing to show.
      this.view.set((view) => ({
        ...view,
        online: false,
        value: view.value.kind === 'ready' ? view.value : { kind: 'error', message },
      }))
    }
  }

  private async settle(held: SeenChatPage, startedAt: number): Promise<void> {
    const { account, roomId, threadRootId, outbox } = this.options
    // The page is kept before the outbox is settled. If keeping fails, the outbox is left alone,
    // so no message leaves it without being in the phone's copy.
    await account.client.keepPage(roomId, held)
    const { shares } = chatThreadMetadata(held.page, held.self)
    // `shares` goes by the id of the reply, so these are the replies the user has shared, not the
    // messages that show them.
    const own = Object.entries(shares).filter(([, share]) => share.bySelf)
    await settleChatOutbox(outbox, roomId, {
      messageIds: new Set(held.page.messages.map(({ id }) => id)),
      sharedBySelfIds: new Set(own.map(([id]) => id)),
      ...{ startedAt, threadRootId },
    })
  }

  private async tellSeen(): Promise<void> {
    const { held, seen } = this
    const { account, roomId } = this.options
    if (!held || !seen || !this.isLoaded) return
    // Cleared before the wait, so a second call meanwhile does not send the same ids.
    this.seen = null
    const { page, self } = held
    try {
      await account.client.markRead(roomId, page, seen)
      if (!this.isCurrent()) return
      const readAt = chatReadAt(page.snapshot, self)
      await markRemoteResourceRead(account.userId, '', roomId, readAt, chatReadSequence(page.snapshot))
    } catch {
      // `??=` puts the ids back only if no newer ones arrived during the attempt.
      this.seen ??= seen
    }
  }

  /** Threads are filled in behind the sight of the group; what can't be read now is asked for later. */
  private async hydrate(): Promise<void> {
    const { held, clock } = this
    if (!held || !this.isCurrent()) return
    const page = await this.options.account.client.hydrateThreads(this.options.roomId, held.page)
    // The held page may have changed during the wait, so the threads are laid on the present one
    // and the older messages are not brought back.
    const now = this.held
    if (!now || !this.isCurrent()) return
    const { threadSources, threadRoots, previewMessages = [], threadRetryAt } = page
    clock.clearTimeout(this.threadRetry)
    // A time already past gives a wait of 0: with a retry at 10,000 and the clock at 12,000 the
    // difference is -2,000, and the next try comes at once. The earlier timer is cleared above, so
    // only one is pending.
    if (threadRetryAt)
      this.threadRetry = clock.setTimeout(
        () => void this.hydrate().catch(() => undefined),
        Math.max(0, threadRetryAt - clock.now()),
      )
    const isNews = previewMessages.length + Object.keys({ ...threadSources, ...threadRoots }).length > 0
    if (!isNews) return
    // Sources and roots are merged by key, with the new ones winning, so threads that were not
    // read this time stay. The previews are replaced as a whole.
    const threads = {
      threadSources: { ...now.page.threadSources, ...threadSources },
      threadRoots: { ...now.page.threadRoots, ...threadRoots },
      previewMessages,
    }
    this.show({ ...now, page: { ...now.page, ...threads } })
  }
}
