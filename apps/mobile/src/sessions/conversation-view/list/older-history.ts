/*
 * Asks the source for earlier messages and scrolls the list back to the row being read once they
 * are drawn. check decides whether a page is due, load notes an anchor row and asks for the page,
 * and itemsChanged recognises its arrival by a changed progressKey, so the source must be up to
 * date by then. Verification then scrolls to the anchor, frame by frame, until it holds; finish
 * ends the request and checks again, which may start the next page. Comparing with the current
 * request keeps late callbacks from ending a newer one.
 */
import type { Clock, Timer } from '@/lib/clock'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import type { Frames } from './frames'
import {
  captureMobileHistoryAnchor,
  type HistoryCorrection,
  isMobileHistoryAnchorSettled,
  type MessageListLayoutState,
  type MobileHistoryAnchor,
  mobileHistoryAnchorCorrectionStatus,
  mobileMessageHistoryAnchorIdentity,
  resolveMobileHistoryAnchorOffset,
} from './history-anchor'
import { distanceFromEnd, type MessageListMetrics } from './list-metrics'
import { historyPrefetchThreshold } from './message-list-edges'
import { MOBILE_ANCHOR_VERIFY_TOLERANCE, shouldAutoLoadEarlier } from './scroll-decisions'

const THROTTLE_MS = 120
/**
 * Pages that may be loaded without the user asking for them; the count is never refilled.
 */
const AUTO_FILL_LOADS = 3
const VERIFY_DEADLINE_MS = 800
const MAX_VERIFY_FRAMES = 48
const SETTLED_FRAMES = 2

/** What the caller tells of its history. */
export interface OlderHistorySource {
  /**
   * Its absence turns loading off. A returned promise may fail: that ends the request just as
   * success does.
   */
  onLoadEarlier?: () => unknown
  action: { visible: boolean; disabled: boolean }
  /** How far back the history reaches; null while unknown. */
  progressKey: string | null
}

/** The list as the loading of older history sees it. */
export interface OlderHistoryList {
  source(): OlderHistorySource
  isActive(): boolean
  isRevealed(): boolean
  layout(): (MessageListLayoutState & { data: readonly MessageRenderItem[] }) | null
  metrics(): MessageListMetrics
  scrollSequence(): number
  scrollTo(offsetY: number): void
  leaveEnd(): void
  /** Somebody scrolls it right now. */
  isInHand(): boolean
  /**
   * Without this no anchor is kept and no frame is checked; a request then waits for its promise
   * alone.
   */
  ownsAnchor: boolean
  clock: Clock
  frames: Frames
}

interface HistoryPrependRequest {
  generation: number
  anchor?: MobileHistoryAnchor
  pageCommitted: boolean
  promiseSettled: boolean
  pendingCorrection: HistoryCorrection | null
  startProgressKey: string | null
  userInitiated: boolean
  userControlledAfterCommit: boolean
  verifyDeadlineAt: number
}

/** Asks for older history, one page at a time, and keeps the row that is being read in its place when it arrives. */
export class OlderHistory {
  /** From the request for a page until the list stands still with it. */
  reading = false
  userScrolledForOlder = false
  private request: HistoryPrependRequest | null = null
  private generation = 0
  /**
   * The progressKey of the last request. The same key is not asked for again, so a failed page is
   * not retried until the history has changed.
   */
  private attempted: string | null = null
  private autoFillLoads = AUTO_FILL_LOADS
  private deferred = false
  private lastCheckAt = 0
  private putOff: MessageListMetrics | null = null
  private timer: Timer | null = null
  private frame: number | null = null
  private readonly list: OlderHistoryList

  constructor(list: OlderHistoryList) {
    this.list = list
  }

  /** The user wants more, perhaps before it can be asked for. */
  wantOlder(): void {
    this.userScrolledForOlder = true
    if (this.list.source().action.disabled) this.deferred = true
  }

  /** Whoever scrolls on while the page is fetched reads another row by now; after it has come they need no help. */
  userTookControl(): void {
    const { request } = this
    if (!request) return
    if (!request.pageCommitted) {
      request.anchor = this.captureAnchor()
      return
    }
    request.userControlledAfterCommit = true
    // The frame has to go first, since finishWhenDone leaves a request alone while one is pending.
    this.cancelFrame()
    this.finishWhenDone(request)
  }

  /** The reader goes to the end: what is on its way still comes, and holds nothing in place. */
  leave(): void {
    this.userScrolledForOlder = false
    this.generation++
    this.request = null
    this.reading = false
    this.cancelFrame()
  }

  check(metrics?: MessageListMetrics): void {
    const { list } = this
    const { onLoadEarlier, action, progressKey } = list.source()
    if (!list.isActive() || !onLoadEarlier || this.reading) return
    const initialAutoFillAllowed = list.isRevealed() && !this.userScrolledForOlder && this.autoFillLoads > 0
    const deferred = this.deferred && this.userScrolledForOlder
    if (!this.userScrolledForOlder && !initialAutoFillAllowed && !deferred) return
    if (progressKey && progressKey === this.attempted) return
    // A wish from a time when loading was disabled is granted as soon as it is possible, wherever
    // the list stands by now. If the action is no longer visible, the wish is dropped.
    if (deferred) {
      if (!action.visible) this.deferred = false
      if (!action.visible || action.disabled || !progressKey) return
      this.deferred = false
      this.load()
      return
    }
    const atTop = metrics !== undefined && metrics.offsetY <= MOBILE_ANCHOR_VERIFY_TOLERANCE
    // A check at the very top is not put off, as no further scroll event may follow there.
    if (metrics && !atTop && this.isThrottled(metrics)) return
    this.clearTimer()
    const layout = list.layout()
    if (!layout) return
    const now = metrics ?? list.metrics()
    const agreed = shouldAutoLoadEarlier({
      userScrolledForOlder: this.userScrolledForOlder,
      initialAutoFillAllowed,
      atStart: now.offsetY <= MOBILE_ANCHOR_VERIFY_TOLERANCE,
      atEnd: distanceFromEnd(now) <= MOBILE_ANCHOR_VERIFY_TOLERANCE,
      nearStart: now.offsetY <= historyPrefetchThreshold(now.viewportHeight),
      actionVisible: action.visible,
      actionDisabled: action.disabled,
      progressKey,
      lastAttemptedProgressKey: this.attempted,
    })
    if (!agreed) return
    if (initialAutoFillAllowed) this.autoFillLoads--
    this.load()
  }

  /** After the rows have changed. */
  itemsChanged(): void {
    const { request } = this
    if (!request || !this.reading) return
    if (this.list.source().progressKey !== request.startProgressKey) {
      // Asked only when the page first shows up, so that later row changes do not undo what
      // userTookControl has set.
      if (!request.pageCommitted) request.userControlledAfterCommit = this.list.isInHand()
      request.pageCommitted = true
      if (this.list.ownsAnchor) this.verify(request.generation)
    }
    this.finishWhenDone(request)
  }

  dispose(): void {
    this.leave()
    this.clearTimer()
  }

  private isThrottled(metrics: MessageListMetrics): boolean {
    const { clock } = this.list
    // After a check at 1000, one at 1050 waits 1000 + 120 - 1050 = 70 ms. Further ones replace the
    // metrics but not the timer, so the newest offset is looked at when it fires.
    const rest = this.lastCheckAt + THROTTLE_MS - clock.now()
    if (rest <= 0) {
      this.lastCheckAt = clock.now()
      return false
    }
    this.putOff = metrics
    this.timer ??= clock.setTimeout(() => {
      const kept = this.putOff
      this.clearTimer()
      this.lastCheckAt = 0
      if (kept) this.check(kept)
    }, rest)
    return true
  }

  private clearTimer(): void {
    this.list.clock.clearTimeout(this.timer)
    this.timer = null
    this.putOff = null
  }

  private cancelFrame(): void {
    if (this.frame !== null) this.list.frames.cancel(this.frame)
    this.frame = null
  }

  private captureAnchor(): MobileHistoryAnchor | undefined {
    const layout = this.list.ownsAnchor ? this.list.layout() : null
    return layout ? captureMobileHistoryAnchor(layout, keyOf, mobileMessageHistoryAnchorIdentity) : undefined
  }

  private load(): void {
    const { list } = this
    const { onLoadEarlier, progressKey } = list.source()
    if (!onLoadEarlier) return
    this.attempted = progressKey
    const request: HistoryPrependRequest = {
      generation: ++this.generation,
      anchor: this.captureAnchor(),
      pageCommitted: false,
      promiseSettled: false,
      pendingCorrection: null,
      startProgressKey: progressKey,
      userInitiated: this.userScrolledForOlder,
      userControlledAfterCommit: false,
      verifyDeadlineAt: 0,
    }
    // Both are set before the source is called, because it may change the rows at once, and
    // itemsChanged ignores rows without a request.
    this.request = request
    this.reading = true
    if (request.userInitiated) list.leaveEnd()
    const settled = () => {
      request.promiseSettled = true
      // The rows of the page are drawn a moment after it was stored.
      list.frames.request(() => list.frames.request(() => this.finishWhenDone(request)))
    }
    try {
      Promise.resolve(onLoadEarlier()).then(settled, settled)
    } catch {
      settled()
    }
  }

  private finishWhenDone(request: HistoryPrependRequest): void {
    // A pending frame means that verification is still running and will end the request itself.
    if (this.request !== request || !request.promiseSettled || this.frame !== null) return
    this.finish(request.generation)
  }

  private finish(generation: number): void {
    const { request } = this
    if (request?.generation !== generation || !this.reading) return
    this.reading = false
    this.check()
  }

  private verify(generation: number): void {
    const { request, list } = this
    if (request?.generation !== generation || request.userControlledAfterCommit || this.frame !== null) return
    // Later row changes start no new deadline: the 800 ms count from the first verification of
    // this request.
    request.verifyDeadlineAt ||= list.clock.now() + VERIFY_DEADLINE_MS
    // The platform moves the list first, as the rows are drawn.
    this.frame = list.frames.request(() => this.verifyStep(request, 0, 0, undefined))
  }

  /**
   * Takes one reading per frame. With the list at 400 and the anchor now asking for 2400, the
   * first step scrolls there, and the following ones count the readings that hold. Two in a row
   * finish the request; one that does not hold sets the count back to 0.
   */
  private verifyStep(request: HistoryPrependRequest, number: number, settled: number, previous?: number): void {
    this.frame = null
    if (this.request !== request) return
    const { list } = this
    const mayGoOn = list.clock.now() < request.verifyDeadlineAt && number < MAX_VERIFY_FRAMES
    const next = (count: number, target?: number) => {
      if (mayGoOn) this.frame = list.frames.request(() => this.verifyStep(request, number + 1, count, target))
      else this.giveUp(request)
    }
    const layout = list.layout()
    const target = layout && request.anchor ? resolveMobileHistoryAnchorOffset(request.anchor, layout) : undefined
    // Without a layout or an offset for the anchor there is nothing to compare, so it tries again
    // until the bound.
    if (target === undefined) {
      next(0)
      return
    }
    const { offsetY } = list.metrics()
    const isOff = Math.abs(offsetY - target) > MOBILE_ANCHOR_VERIFY_TOLERANCE
    const status =
      request.pendingCorrection &&
      mobileHistoryAnchorCorrectionStatus(
        request.pendingCorrection,
        { nativeOffset: offsetY, nativeScrollSequence: list.scrollSequence() },
        MOBILE_ANCHOR_VERIFY_TOLERANCE,
      )
    // The last correction is still on its way, so no second scroll is sent.
    if (status === 'waiting' && isOff) {
      next(0, target)
      return
    }
    request.pendingCorrection = null
    const isSettled = isMobileHistoryAnchorSettled(offsetY, target, previous, MOBILE_ANCHOR_VERIFY_TOLERANCE)
    const count = isSettled ? settled + 1 : 0
    // Noted before the scroll, so that the sequence number is the one from before it. At the bound
    // nothing is scrolled, as no later frame would check the result.
    if (isOff && mayGoOn) {
      request.pendingCorrection = { requestedAfterNativeScrollSequence: list.scrollSequence(), targetOffset: target }
      list.scrollTo(target)
    }
    if (count >= SETTLED_FRAMES) this.finish(request.generation)
    else next(count, target)
  }

  /**
   * Leaves the list at whatever offset it has reached. The request still has to end, because check
   * asks for no further page while reading is true.
   */
  private giveUp(request: HistoryPrependRequest): void {
    console.warn('[message-list] history prepend anchor did not settle before the retry bound')
    request.pendingCorrection = null
    this.finish(request.generation)
  }
}

const keyOf = ({ key }: { key: string }) => key
