/*
 * Holds one session's history as a snapshot that is replaced on each change and announced to
 * listeners. Page reads, reads of the rows behind open work and the read of the device copy all
 * end in publish. Each notes a counter when it starts and drops its result if the counter has
 * moved since; going inactive, a reset and the fallback move it. One page read runs at a time, and
 * a page that is taken starts the detail reads of open work and tells the computer what is held
 * open.
 */
import { historyWorkSummaries, workReference } from 'tamber-shared/history/history-items'
import { readHistoryItem } from 'tamber-shared/history/read-history'
import { asRecord } from 'tamber-shared/read-record'
import type {
  HistoryDetailPage,
  HistoryRow,
  HistoryViewItem,
  HistoryViewPage,
  HistoryWorkReference,
  HistoryWorkSummary,
} from 'tamber-shared/records'
import { isHistoryViewUnavailable } from '@/device-link/provider/calls/history-view-availability'
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { createDeferred } from '@/lib/deferred'
import { Listeners } from '@/lib/listeners'
import { createSerialQueue } from '@/lib/serial-queue'
import { describeHistoryView, type HistoryViewChange, type HistoryViewDiagnostic } from './history-view-diagnostic'
import type { HistoryViewSnapshot, HistoryWorkDetail } from './history-view-types'
import { appendDetailRows, keepUnchangedItems, trimCollapsedDetails } from './reads/history-details'
import {
  prependHistoryPage,
  readContinuousHistoryPage,
  readHistoryWorkDetails,
  retainHistoryViewPrefix,
} from './reads/history-page-reads'
import { nextHistoryCacheReceipt } from './reads/history-receipts'
import { locateHistoryRow } from './reads/locate-history-row'

/** The computer's history channels, for one session. */
export interface HistoryViewTransport {
  /** Null when the computer has no history views. */
  page(cursor?: string): Promise<HistoryViewPage | null | undefined>
  details(reference: HistoryWorkReference, cursor?: string): Promise<HistoryDetailPage>
  /** Tells which work is held open. */
  expanded(references: HistoryWorkReference[]): Promise<unknown>
  diagnostic?(record: HistoryViewDiagnostic): void
  /** False: somebody else asks for reads after the view was away. */
  refreshOnResume?: boolean
}

interface PageRead {
  older: boolean
  generation: number
  promise: Promise<void>
}
/**
 * Compared by identity: a read whose object is no longer in detailReads knows that it was dropped
 * or replaced, even when the key is the same.
 */
interface DetailRead {
  promise: Promise<void>
}

const REFRESH_DELAY_MS = 500
/**
 * The Map and Set are shared by all views and must not be changed in place; setExpanded and
 * keepDetail copy before they add. Each user has to state error itself.
 */
const NOTHING_READ = {
  items: [],
  details: new Map<string, HistoryWorkDetail>(),
  expanded: new Set<string>(),
  nextCursor: null,
  hasMore: false,
  loading: false,
  ready: false,
}

/**
 * One session's history as its computer folds it: pages of items, and the rows behind the work that somebody opened.
 * Whatever was begun before the view was put away, reset or cut off from the network changes nothing afterwards.
 */
export class HistoryViewController {
  private readonly transport: HistoryViewTransport
  private readonly inTurn: ReturnType<typeof createSerialQueue>
  private readonly clock: Clock
  private readonly listeners = new Listeners()
  private snapshot: HistoryViewSnapshot = { ...NOTHING_READ, error: null }
  /**
   * Raised by supersede; page reads, detail reads, intents and locate compare it with the number
   * they began with.
   */
  private generation = 0
  /**
   * Separate from generation, because a change of network does not end a read of the device copy.
   */
  private cacheGeneration = 0
  /** For which generation the copy on the device is being read. */
  private restoring: number | null = null
  /**
   * Running reads by work key. Taking an entry out cancels its read, whose isCurrent then turns
   * false.
   */
  private readonly detailReads = new Map<string, DetailRead>()
  private readonly holds = new Map<string, number>()
  private active = true
  private networkAvailable = true
  private pageRead: PageRead | null = null
  /**
   * readPage waits for this before it takes the computer's answer. It starts out settled, so
   * without a device copy nothing is held up.
   */
  private cacheRead: Promise<void> = Promise.resolve()
  private intentVersion = 0
  private scheduled: Timer | null = null
  private latestStartedAt = 0
  private latestOkStartedAt = 0

  /** Views that share `inTurn` tell the computer one after the other what they hold open. */
  constructor(transport: HistoryViewTransport, inTurn = createSerialQueue(), clock: Clock = systemClock) {
    this.transport = transport
    this.inTurn = inTurn
    this.clock = clock
  }

  getSnapshot = (): HistoryViewSnapshot => this.snapshot
  subscribe = (listener: () => void): (() => void) => this.listeners.add(listener)
  isActive = (): boolean => this.active && this.networkAvailable
  canReloadDetails = (): boolean => this.networkAvailable && this.snapshot.ready && !this.snapshot.error
  isLoadingOlder = (): boolean => this.snapshot.loading && this.pageRead?.older === true
  isReadingLatest = (): boolean => this.pageRead?.older === false
  latestReadStartedAt = (): number => this.latestStartedAt
  latestReadOkStartedAt = (): number => this.latestOkStartedAt

  // Pages

  refresh = (older = false, force = false): Promise<void> => {
    if (String(this.snapshot.error).includes('UNSUPPORTED_CAPABILITY')) return Promise.resolve()
    const { generation, pageRead } = this
    // A call for the same direction in the same generation joins the running read. A forced or
    // different one waits for its end and asks again, unless the view has moved on or, without
    // force, an error is left.
    if (pageRead) {
      if (!force && pageRead.older === older && pageRead.generation === generation) return pageRead.promise
      return pageRead.promise.then(() => {
        const isWanted = this.isActive() && this.generation === generation && (force || !this.snapshot.error)
        return isWanted ? this.refresh(older) : undefined
      })
    }
    const { promise, resolve } = createDeferred<void>()
    // Set before readPage runs, because that publishes loading before its first await and
    // listeners may ask isLoadingOlder.
    this.pageRead = { older, generation, promise }
    this.readPage(older).finally(() => {
      // Cleared before resolve, so that waiters who call refresh again don't find the finished
      // read.
      this.pageRead = null
      resolve()
    })
    return promise
  }

  /** The computer's history changed: reads again soon, once for many changes. */
  invalidate = (): void => {
    // Changes at 0, 200 and 400 ms give one read at 500 ms: the first sets the timer and the
    // others return here.
    if (!this.isActive() || this.scheduled) return
    this.scheduled = this.clock.setTimeout(() => {
      this.scheduled = null
      // That read may have begun before the change, so its end sets the timer anew instead of
      // counting as the answer.
      if (this.pageRead) void this.pageRead.promise.then(this.invalidate)
      else void this.refresh()
    }, REFRESH_DELAY_MS)
  }

  private async readPage(older: boolean): Promise<void> {
    const held = this.snapshot
    if (!this.isActive() || held.loading || (older && !held.hasMore)) return
    const { generation } = this
    const isCurrent = () => this.isActive() && generation === this.generation
    const readReceipt = nextHistoryCacheReceipt()
    const startedAt = this.clock.now()
    if (!older) this.latestStartedAt = startedAt
    this.publish({ loading: true, error: null })
    try {
      const answer = await this.transport.page((older && held.nextCursor) || undefined)
      // The copy on the device may reach further back, to where somebody was reading.
      await this.cacheRead
      if (!isCurrent()) return
      if (!answer) throw new Error('[CHANNEL_NOT_ALLOWED] History view is unavailable')
      const readOlder = (cursor: string) => this.transport.page(cursor)
      // Takes this.snapshot instead of held, because the device copy may have come in while
      // cacheRead was awaited.
      const page = older ? answer : await readContinuousHistoryPage(answer, this.snapshot, readOlder, isCurrent)
      if (!page) return
      this.takePage(page, older ? null : { stale: false, readReceipt })
      if (!older) this.latestOkStartedAt = startedAt
      this.loadExpandedDetails(historyWorkSummaries(this.snapshot.items))
      this.sendIntent()
    } catch (error) {
      if (!isCurrent()) return
      if (isHistoryViewUnavailable(error)) this.fallBack(error)
      else this.publish({ loading: false, error })
    }
  }

  /** `latest`: what else is known of the newest page; null for an older one. */
  private takePage(page: HistoryViewPage, latest: Partial<HistoryViewSnapshot> | null): void {
    const held = this.snapshot
    // With A, B, C, D held and C, D, E fetched with more before them, A and B stay in front and
    // paging goes on from the held cursor, not from the one before C.
    const merged = latest
      ? retainHistoryViewPrefix(page, held)
      : { ...page, items: prependHistoryPage(page, held.items) }
    const items = keepUnchangedItems(merged.items, held.items)
    const keys = new Set(historyWorkSummaries(items).map(({ key }) => key))
    // Work that left the items has its read cancelled, or the read would put rows back into
    // details after they were trimmed.
    for (const key of this.detailReads.keys()) if (!keys.has(key)) this.detailReads.delete(key)
    const { hasMore, nextCursor } = merged
    const details = this.trimmedDetails(held.expanded, items)
    const change = { items, details, hasMore, nextCursor, ready: true, loading: false, ...latest }
    this.publish(change, latest ? 'latest' : 'older')
  }

  /** The computer has no history views: whoever shows the session reads its messages instead. */
  private fallBack(error: unknown): void {
    // Both counters move, so neither a running read nor the device copy can fill the emptied view
    // again.
    this.supersede()
    this.cacheGeneration++
    this.cancelScheduled()
    this.publish({ ...NOTHING_READ, error }, 'fallback')
  }

  /** A piece of work as it is now, sent by the computer while it grows. */
  applyWorkPatch = (data: unknown): void => {
    if (!this.isActive()) return
    const patch = asRecord(data)
    const item = readHistoryItem(patch?.item)
    const { items, ready } = this.snapshot
    const at = items.findIndex(({ key }) => key === item?.key)
    const held = items[at]
    // A patch builds on one exact revision: with r4 held, one based on r4 replaces the item, while
    // one based on r5 leads to a new page read. A running or planned page read rules the patch out
    // too, as do held children.
    const fits =
      !this.pageRead &&
      !this.scheduled &&
      ready &&
      held?.type === 'work' &&
      !held.children &&
      item?.type === 'work' &&
      held.summary.revision === patch?.baseRevision &&
      held.summary.firstMessageId === item.summary.firstMessageId
    if (!fits) {
      this.invalidate()
      return
    }
    this.publish({ items: items.map((other, index) => (index === at ? item : other)) })
    this.loadExpandedDetails(historyWorkSummaries([item]))
  }

  // Open work

  setExpanded = (key: string, open: boolean): void => {
    const { expanded, items } = this.snapshot
    if (expanded.has(key) === open) return
    const next = new Set(expanded)
    if (open) {
      next.add(key)
      this.publish({ expanded: next })
    } else {
      next.delete(key)
      // Taken out before trimming, because trimCollapsedDetails spares rows that are still being
      // read.
      this.detailReads.delete(key)
      this.publish({ expanded: next, details: this.trimmedDetails(next, items) })
    }
    this.sendIntent()
    if (open) this.loadExpandedDetails(historyWorkSummaries(items).filter((summary) => summary.key === key))
  }

  /** Keeps the work open until the returned function is called. */
  retainExpanded = (keys: readonly string[]): (() => void) => {
    for (const key of keys) {
      // Two holders of one key count 1, then 2; the first release goes back to 1 and leaves it
      // open, the second reaches 0 and closes it.
      this.holds.set(key, (this.holds.get(key) ?? 0) + 1)
      this.setExpanded(key, true)
    }
    let released = false
    return () => {
      if (released) return
      released = true
      for (const key of keys) {
        const count = (this.holds.get(key) ?? 0) - 1
        if (count > 0) this.holds.set(key, count)
        else {
          this.holds.delete(key)
          this.setExpanded(key, false)
        }
      }
    }
  }

  private sendIntent(): void {
    if (!this.networkAvailable) return
    const { generation } = this
    // Intents 4, 5 and 6 queued behind a busy turn send once: 4 and 5 find that 6 is the newest
    // and return.
    const version = ++this.intentVersion
    const isNewest = () => version === this.intentVersion && generation === this.generation
    void this.inTurn(async () => {
      if (!isNewest() || !this.networkAvailable) return
      // Read when the turn comes, so the list shows the state of that moment. An inactive view
      // sends an empty list: it holds nothing open.
      const { expanded, items } = this.snapshot
      const open = this.active ? historyWorkSummaries(items).filter(({ key }) => expanded.has(key)) : []
      try {
        await this.transport.expanded(open.map(workReference))
      } catch {
        // The page read that follows ends in sendIntent, which is how a failed intent is sent
        // again.
        if (this.active && isNewest()) this.invalidate()
      }
    })
  }

  private loadExpandedDetails(summaries: readonly HistoryWorkSummary[]): void {
    for (const summary of summaries) if (this.snapshot.expanded.has(summary.key)) void this.loadDetails(summary)
  }

  loadDetails = (
    summary: HistoryWorkSummary,
    { allowCollapsed = false }: { allowCollapsed?: boolean } = {},
  ): Promise<void> => {
    const { key, revision } = summary
    if (!this.isActive() || !(allowCollapsed || this.snapshot.expanded.has(key))) return Promise.resolve()
    const running = this.detailReads.get(key)
    // Joined even for another revision: readDetails compares revisions at its end and reads again
    // if needed.
    if (running) return running.promise
    const held = this.snapshot.details.get(key)
    if (held?.complete && held.revision === revision) return Promise.resolve()
    const { promise, resolve } = createDeferred<void>()
    const read: DetailRead = { promise }
    // Must come before readDetails, whose isCurrent looks for this object at once; without it the
    // page loop would end before the first request.
    this.detailReads.set(key, read)
    void this.readDetails(summary, read, held, allowCollapsed).finally(resolve)
    return promise
  }

  private async readDetails(
    summary: HistoryWorkSummary,
    read: DetailRead,
    held: HistoryWorkDetail | undefined,
    allowCollapsed: boolean,
  ): Promise<void> {
    const { key, revision, lastMessageId } = summary
    const { generation } = this
    const isCurrent = () =>
      this.isActive() &&
      generation === this.generation &&
      this.detailReads.get(key) === read &&
      (allowCollapsed || this.snapshot.expanded.has(key))
    let rows: HistoryRow[] = []
    const update = (change: Partial<HistoryWorkDetail>) => {
      const shown = this.snapshot.details.get(key)
      // locate writes through keepDetail too, so whole rows may have come meanwhile; a partial
      // state must not replace them.
      if (shown?.complete && shown.revision === revision && !change.complete) return
      // An older copy stays in sight until the new one is whole.
      const showsNew = rows.length > 0 && (change.complete || !held?.messages.length)
      const messages = showsNew ? rows : (held?.messages ?? [])
      const detail = { messages, revision, lastMessageId, loading: true, complete: false, error: null, ...change }
      this.keepDetail(key, detail, change.complete ? 'details' : undefined)
    }
    update({})
    try {
      await readHistoryWorkDetails({
        readPage: (cursor) => this.transport.details(workReference(summary), cursor ?? undefined),
        isCurrent,
        onPage: (page) => {
          rows = appendDetailRows(rows, page)
          update({})
        },
      })
      // readHistoryWorkDetails also returns when the read is no longer wanted, so without this
      // check part of the rows would count as complete.
      if (isCurrent()) update({ loading: false, complete: true })
    } catch (error) {
      if (isCurrent()) update({ loading: false, error })
    }
    if (this.detailReads.get(key) !== read) return
    // Asked before the delete, since isCurrent needs the entry.
    const wasCurrent = isCurrent()
    this.detailReads.delete(key)
    const now = historyWorkSummaries(this.snapshot.items).find((other) => other.key === key)
    // Work that grew during the read is read again; the await keeps the first promise open until
    // that is done too.
    if (wasCurrent && now && now.revision !== revision) await this.loadDetails(now, { allowCollapsed })
  }

  private keepDetail = (key: string, detail: HistoryWorkDetail, source?: HistoryViewChange): void =>
    this.publish({ details: new Map(this.snapshot.details).set(key, detail) }, source)

  private trimmedDetails(expanded: ReadonlySet<string>, items: readonly HistoryViewItem[]) {
    const { details } = this.snapshot
    // Without a network nothing that is let go can be read again.
    if (!this.networkAvailable) return details
    return trimCollapsedDetails(details, expanded, items, (key) => this.detailReads.has(key))
  }

  /** See `locateHistoryRow`. */
  locate = (clientId: string, createdAt: string): Promise<HistoryRow | null> => {
    const { generation } = this
    const history = {
      getSnapshot: this.getSnapshot,
      isCurrent: () => this.active && generation === this.generation,
      canRead: () => this.networkAvailable,
      readOlder: () => this.refresh(true),
      readDetails: (work: HistoryWorkReference, cursor?: string) => this.transport.details(work, cursor),
      keepDetail: this.keepDetail,
    }
    return locateHistoryRow(history, clientId, createdAt)
  }

  // Coming and going

  /** Shows the copy on the device until the computer has answered. */
  restoreCachedView = (read: () => Promise<HistoryViewSnapshot | null>): Promise<void> => {
    // Asked for again meanwhile, it is the same read that the computer's answer has to wait for.
    if (this.restoring !== this.cacheGeneration) this.cacheRead = this.readCache(read)
    return this.cacheRead
  }
  private async readCache(read: () => Promise<HistoryViewSnapshot | null>): Promise<void> {
    const isNeeded = () => !this.snapshot.ready && !isHistoryViewUnavailable(this.snapshot.error)
    const { cacheGeneration } = this
    if (!isNeeded()) return
    this.restoring = cacheGeneration
    const cached = await read().catch(() => null)
    // restoring is left alone here: a newer read may have set it to its own generation.
    if (cacheGeneration !== this.cacheGeneration) return
    this.restoring = null
    if (!cached || !isNeeded()) return
    const { loading, error } = this.snapshot
    this.publish({ ...cached, loading, error, stale: true }, 'cache')
  }

  setNetworkAvailable = (available: boolean): void => {
    if (available === this.networkAvailable) return
    this.networkAvailable = available
    this.supersede()
    this.cancelScheduled()
    const { details, ready } = this.snapshot
    // The detail reads were just dropped and won't end their own loading flags, so that happens
    // here. Losing the network marks shown history as stale, and its return leaves that until a
    // newest page is taken.
    this.publish({
      loading: false,
      details: new Map(
        [...details].map(([key, detail]) => [key, detail.loading ? { ...detail, loading: false } : detail]),
      ),
      ...(!available && { stale: ready }),
    })
    if (available && this.active) this.resume()
  }

  setActive = (active: boolean): void => {
    if (active === this.active) {
      if (active && !this.snapshot.ready) this.resume()
      return
    }
    this.cancelScheduled()
    this.active = active
    // Comes before sendIntent, which notes the generation: an intent noted earlier would be
    // dropped as outdated.
    this.supersede()
    if (!active) this.cacheGeneration++
    this.publish({ loading: false, ...(!active && { stale: this.snapshot.ready }) })
    this.sendIntent()
    if (active) this.resume()
  }

  reset = (): void => {
    this.supersede()
    this.cacheGeneration++
    this.publish({ ...NOTHING_READ, error: null, stale: false, readReceipt: undefined }, 'reset')
    this.sendIntent()
    if (this.isActive()) void this.refresh()
  }

  private resume(): void {
    if (this.transport.refreshOnResume !== false) void this.refresh()
  }
  /**
   * Callers must publish loading as false themselves: the page read that is dropped here returns
   * without touching it.
   */
  private supersede(): void {
    this.generation++
    this.detailReads.clear()
  }
  private cancelScheduled(): void {
    this.clock.clearTimeout(this.scheduled)
    this.scheduled = null
  }

  private publish(change: Partial<HistoryViewSnapshot>, source?: HistoryViewChange): void {
    const before = this.snapshot
    this.snapshot = { ...before, ...change }
    try {
      if (source) this.transport.diagnostic?.(describeHistoryView(source, this.snapshot, before.items.length))
    } catch {
      // The view does not depend on who watches it.
    }
    this.listeners.emit()
  }
}

/** The view for whoever shows it. */
export type HistoryView = Pick<HistoryViewController, keyof HistoryViewController>
