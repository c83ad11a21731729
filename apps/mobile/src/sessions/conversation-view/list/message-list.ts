import { type Clock, systemClock } from '@/lib/clock'
import { createStore } from '@/lib/store'
import type { ScrollAreaHandle, ScrollHand } from '@/platform/touch/scroll-area-types'
import type { MessageRenderItem } from '../../conversation/items/render-items'
import { expandedBlocks } from '../../rich-text/markdown/expanded-blocks'
import { RichContentRuntime } from '../../rich-text/pages/rich-content-runtime'
import type { ReadingPosition } from '../../store/messages/reading-positions'
import { type Frames, screenFrames } from './frames'
import { hasNewMessage } from './has-new-message'
import {
  captureMobileHistoryAnchor,
  type MobileHistoryAnchor,
  mobileMessageHistoryAnchorIdentity,
  mobileMessageHistoryOnlyExpandedFirstWorkGroup,
} from './history-anchor'
import { messageListLayout } from './list-layout'
import { distanceFromEnd, type MessageListMetrics, mobileMessageListEndOffset } from './list-metrics'
import { MessageListVisibility } from './message-list-visibility'
import { OlderHistory, type OlderHistorySource } from './older-history'
import { PlaceRestoring } from './place-restoring'
import { ProcessDisclosureViewport } from './process-disclosure'
import { findReadingPlace, type SavedReadingPosition } from './reading-positions'
import {
  type DrawnRows,
  drawnRows,
  hasSameKeys,
  nextWindow,
  RowPlaces,
  type RowWindow,
  windowAround,
} from './row-window'
import { createScrollLog } from './scroll-debug-sampler'
import {
  MOBILE_ANCHOR_VERIFY_TOLERANCE,
  resolveMobileNearBottomOnScroll,
  shouldPreserveMobileHistoryBrowseIntent,
  shouldUnpinMobileFollowOnDrag,
} from './scroll-decisions'
import { createMobileTailFollower, type MobileTailFollower } from './tail-follower'

const SCROLL_MS = { animated: 400, atOnce: 100 }
const NO_METRICS: MessageListMetrics = { contentHeight: 0, offsetY: 0, viewportHeight: 0 }

/** What the screen tells the list on every draw. */
export interface MessageListFacts extends OlderHistorySource {
  remoteDeviceId: string
  bottomOverlayHeight: number
  /** Whether the list may move itself, and whether it is the one being looked at. */
  mayPosition: boolean
  isActive: boolean
  /** Reveals this row instead of going to the end or to where reading stopped. */
  focusKey?: string
}

/** Where one conversation's list stands, and everything that moves it. Draws nothing. */
export class MessageList {
  /** The button that leads to the end, and its dot. */
  readonly jump = createStore({ visible: false, hasNew: false })
  readonly revealed = createStore(false)
  /** False while everything fits the screen and there is nowhere to jump to. */
  readonly overflows = createStore(false)
  readonly window = createStore<RowWindow>({ first: null, last: null })
  readonly visibility = new MessageListVisibility()
  readonly richContent = new RichContentRuntime()
  readonly disclosure: ProcessDisclosureViewport
  readonly older: OlderHistory
  private readonly follower: MobileTailFollower
  private readonly reopening: PlaceRestoring
  private readonly heights = new Map<string, number>()
  private readonly drawnKeys = new Map<string, string>()
  private readonly logScroll = createScrollLog()
  private readonly conversation: string
  private readonly position: ReadingPosition | undefined
  private readonly screenHeight: number
  private readonly clock: Clock
  private readonly frames: Frames
  private places = new RowPlaces<MessageRenderItem>([], this.heights)
  private facts: MessageListFacts | null = null
  private view: ScrollAreaHandle | null = null
  private metrics = NO_METRICS
  private placed = false
  private nearBottom = true
  private hand: ScrollHand = 'rest'
  private dragStartOffsetY: number | null = null
  private scrollSequence = 0
  private programmaticUntil = 0
  private animatedUntil = 0
  private layoutSettleAt = 0

  constructor(
    conversation: string,
    options: {
      clock?: Clock
      frames?: Frames
      ownsAnchor?: boolean
      position?: ReadingPosition
      /** What the list can take at most. */
      screenHeight?: number
    } = {},
  ) {
    const { clock = systemClock, frames = screenFrames, ownsAnchor = false, screenHeight = 1_000 } = options
    this.screenHeight = screenHeight
    this.conversation = conversation
    this.position = options.position
    this.clock = clock
    this.frames = frames
    this.disclosure = new ProcessDisclosureViewport({
      read: () => this.metrics,
      suspendFollow: () => this.setNearBottom(false),
      onResume: () => this.setNearBottom(true),
    })
    this.older = new OlderHistory({
      source: () => this.facts ?? { action: { visible: false, disabled: true }, progressKey: null },
      isActive: () => this.facts?.isActive === true,
      isRevealed: () => this.revealed.get(),
      layout: () => this.layout(),
      metrics: () => this.metrics,
      scrollSequence: () => this.scrollSequence,
      scrollTo: (offsetY) => this.scrollTo(offsetY),
      leaveEnd: () => this.setNearBottom(false),
      isInHand: () => this.hand !== 'rest',
      ...{ ownsAnchor, clock, frames },
    })
    this.reopening = new PlaceRestoring({
      layout: () => this.layout(),
      offsetY: () => this.metrics.offsetY,
      mayPosition: () => this.facts?.mayPosition === true,
      scrollTo: (offsetY) => this.scrollTo(offsetY),
      onSettled: () => this.updateWindow(),
      ...{ clock, frames },
    })
    this.follower = createMobileTailFollower(
      {
        read: () => ({
          stickToLatest: this.nearBottom,
          userControllingScroll: this.hand !== 'rest',
          preservingHistory: this.older.reading,
          animatedScrollUntil: this.animatedUntil,
          layoutSettleAt: this.layoutSettleAt,
          metrics: this.metrics,
        }),
        seekEnd: ({ animated }) => this.scrollTo(mobileMessageListEndOffset(this.metrics), animated),
        correctOffset: (offsetY) => this.scrollTo(offsetY),
      },
      { clock, frames },
    )
  }

  /** For whoever scrolls it in the reader's place. */
  readonly reading = {
    scrollTo: (offsetY: number) => this.scrollTo(offsetY),
    metrics: () => this.metrics,
  }

  attach(view: ScrollAreaHandle | null): void {
    this.view = view
  }

  dispose(): void {
    this.follower.reset()
    this.older.dispose()
    this.richContent.clear()
    this.reopening.dispose()
  }

  tell(facts: MessageListFacts): void {
    this.facts = facts
    // It may have been left before it stood in its place.
    this.reopening.requestCorrection()
  }

  /** The places of the rows as they are about to be drawn; asked again with the same rows it answers the same. */
  placesOf(rows: readonly MessageRenderItem[], start = 0): RowPlaces<MessageRenderItem> {
    const { places } = this
    return rows === places.rows && start === places.start ? places : new RowPlaces(rows, this.heights, start)
  }

  /**
   * The key under which a row is drawn. When older activity joins the run of work at the top, that run gets another
   * key but stays the row that it was on screen.
   */
  drawnKey(key: string): string {
    return this.drawnKeys.get(key) ?? key
  }

  /** What is drawn now. Until the list stands, that is what its first picture shows: the rest comes behind it. */
  drawnRows(places: RowPlaces<MessageRenderItem>, window: RowWindow): DrawnRows<MessageRenderItem> {
    return drawnRows(places, this.placed ? window : this.openingWindow(places))
  }

  private openingWindow(places: RowPlaces<MessageRenderItem>): RowWindow {
    const stopped = findReadingPlace(this.position, places.rows)
    const top = stopped ? places.top(places.indexOf(stopped.key)) : places.end - this.screenHeight
    return windowAround(places, top, this.screenHeight, true)
  }

  /** Before the rows are drawn. */
  prepare(next: readonly MessageRenderItem[]): void {
    const { rows } = this.places
    const [before] = rows
    const [after] = next
    if (!before || !after || rows === next) return
    if (!mobileMessageHistoryOnlyExpandedFirstWorkGroup(rows, next)) return
    this.drawnKeys.set(after.key, this.drawnKey(before.key))
    expandedBlocks.renameBlock(before.key, after.key)
  }

  /** After the rows have been drawn. */
  itemsChanged(places: RowPlaces<MessageRenderItem>): void {
    const previous = this.places
    if (places === previous) return
    this.places = places
    const { offsetY } = this.metrics
    // To ask where the list stands costs a layout. It moved only if rows came or went.
    if (this.view && !hasSameKeys(previous.rows, places.rows))
      this.metrics = { ...this.metrics, offsetY: this.view.metrics().offsetY }
    // Room that is made or taken away above the first row moves only who reads at the very top.
    if (places.start !== previous.start && offsetY > 0) this.scrollTo(offsetY + places.start - previous.start)
    this.layoutSettleAt = this.clock.now()
    if (!this.nearBottom && hasNewMessage(previous.rows, places.rows))
      this.jump.set((jump) => ({ ...jump, hasNew: true }))
    if (!this.placed && places.rows.length > 0) this.reveal()
    else this.updateWindow()
    this.older.itemsChanged()
    this.older.check()
  }

  heightChanged(key: string, height: number): void {
    if (this.heights.get(key) === height) return
    this.heights.set(key, height)
    this.places.invalidate()
  }

  resized(metrics: MessageListMetrics): void {
    this.metrics = metrics
    this.overflows.set(metrics.contentHeight > metrics.viewportHeight + 1)
    if (!this.placed && this.places.rows.length > 0) this.reveal()
    this.updateWindow()
    if (this.reopening.isActive) this.reopening.requestCorrection()
    else {
      // At once, also when rows that fold make the height swing: the end must not lie hidden for a frame.
      const end = mobileMessageListEndOffset(metrics)
      if (end > metrics.offsetY && this.followsEnd()) this.scrollTo(end)
      this.follower.contentChanged()
    }
    this.older.check()
  }

  private followsEnd = () =>
    this.nearBottom && this.hand === 'rest' && !this.older.reading && this.clock.now() >= this.animatedUntil

  handMoved(hand: ScrollHand): void {
    const wasDragging = this.hand === 'drag'
    this.hand = hand
    if (hand === 'drag') {
      this.dragStartOffsetY ??= this.metrics.offsetY
      this.programmaticUntil = 0
      this.animatedUntil = 0
      this.reopening.stop()
      // At the very top there is nothing left to scroll, and no event that would tell of the wish.
      if (this.metrics.offsetY <= MOBILE_ANCHOR_VERIFY_TOLERANCE) this.older.wantOlder()
      this.older.check()
      return
    }
    if (wasDragging) this.scrolled(this.metrics, true)
    if (hand === 'rest') {
      this.dragStartOffsetY = null
      this.follower.reconcile()
    }
  }

  scrolled(metrics: MessageListMetrics, final = false): void {
    this.richContent.onScroll()
    const { facts } = this
    if (!facts?.mayPosition) return
    const dragging = this.hand === 'drag' || (final && this.dragStartOffsetY !== null)
    const userControls = dragging || this.hand === 'coast'
    const { offsetY: previousOffset } = this.metrics
    const delta = metrics.offsetY - previousOffset
    this.scrollSequence++
    const atEnd = distanceFromEnd(metrics) <= 1
    const resumed = this.disclosure.scroll(metrics.offsetY, previousOffset, userControls, atEnd)
    this.metrics = metrics
    this.updateWindow()
    this.reopening.finishOnArrival()
    if (!facts.isActive) return
    this.logScroll(
      {
        ...{ ...metrics, dragging, momentum: this.hand === 'coast', nearBottom: this.nearBottom },
        ...{ hostRef: facts.remoteDeviceId, sessionRef: this.conversation, itemCount: this.places.rows.length },
        ...{ initialAnchorDone: this.placed, reopening: this.reopening.isActive, readingOlder: this.older.reading },
      },
      final,
    )
    if (this.older.reading) {
      if (userControls) {
        this.older.userTookControl()
        this.savePosition(false)
      }
      return
    }
    if (userControls && delta < 0) this.older.wantOlder()
    this.decideNearBottom({ dragging, userControls, resumed, delta })
    this.older.check(metrics)
    if (!this.reopening.isActive) this.savePosition(this.nearBottom)
  }

  /** To the newest message, wherever the reader is. */
  toEnd(animated = true): void {
    this.disclosure.resume()
    this.older.leave()
    // Whoever asks for the end has let go of the list, even if it still glides.
    this.hand = 'rest'
    this.dragStartOffsetY = null
    this.reopening.stop()
    this.setNearBottom(true)
    this.window.set({
      first: windowAround(this.places, this.places.end, this.metrics.viewportHeight).first,
      last: null,
    })
    this.follower.requestEnd({ animated }, true)
  }

  /** Puts a row at the top of the screen. */
  showRow(key: string, anchor: MobileHistoryAnchor = { key, viewportOffset: 0 }): void {
    const index = this.places.indexOf(key)
    if (index < 0) return
    this.setNearBottom(false)
    this.reopening.begin(anchor)
    const { places } = this
    const { viewportHeight } = this.metrics
    // One of the last rows cannot come to the top: those above it stay in sight.
    const top = Math.min(places.top(index), places.end - viewportHeight)
    this.window.set(windowAround(places, top, viewportHeight, !this.revealed.get()))
    this.reopening.requestCorrection()
  }

  /** Scrolls so that an area of the window can be seen, such as the line that is being written in a message. */
  readonly revealArea = async ({ top, bottom }: { top: number; bottom: number }): Promise<void> => {
    const frame = await this.view?.measure()
    if (!frame) return
    const hiddenBelow = bottom - frame.bottom
    const hiddenAbove = frame.top - top
    if (hiddenBelow > 0) this.scrollTo(this.metrics.offsetY + hiddenBelow)
    else if (hiddenAbove > 0) this.scrollTo(Math.max(0, this.metrics.offsetY - hiddenAbove))
  }

  private layoutOf = (places: RowPlaces<MessageRenderItem>) =>
    messageListLayout(places, this.metrics, this.disclosure.footerHeight.get())

  private layout = () => (this.view && this.metrics.viewportHeight > 0 ? this.layoutOf(this.places) : null)

  private scrollTo(offsetY: number, animated = false): void {
    if (!this.view || Math.abs(offsetY - this.metrics.offsetY) < 0.5) return
    const now = this.clock.now()
    this.animatedUntil = animated ? now + SCROLL_MS.animated : 0
    this.programmaticUntil = now + (animated ? SCROLL_MS.animated : SCROLL_MS.atOnce)
    this.view.scrollTo(offsetY, animated)
    if (!animated) this.metrics = this.view.metrics()
  }

  private setNearBottom(nearBottom: boolean): void {
    this.nearBottom = nearBottom
    const { visible, hasNew } = this.jump.get()
    if (visible === nearBottom || (nearBottom && hasNew)) this.jump.set({ visible: !nearBottom, hasNew: false })
  }

  private decideNearBottom(scroll: {
    dragging: boolean
    userControls: boolean
    resumed: boolean
    delta: number
  }): void {
    const { dragging, userControls, resumed, delta } = scroll
    const { metrics, dragStartOffsetY } = this
    if (this.nearBottom && shouldUnpinMobileFollowOnDrag({ dragging, dragStartOffsetY, metrics })) {
      this.setNearBottom(false)
      return
    }
    const was = this.nearBottom
    const historyBrowseIntent = (this.older.userScrolledForOlder || this.disclosure.inspecting) && !was
    if (
      shouldPreserveMobileHistoryBrowseIntent({ historyBrowseIntent, userControllingScroll: userControls }) ||
      this.disclosure.inspecting
    ) {
      this.setNearBottom(false)
      return
    }
    const nearBottom =
      resumed ||
      (was && this.hand !== 'coast') ||
      resolveMobileNearBottomOnScroll({
        wasNearBottom: was,
        metrics,
        programmaticScrollInFlight: this.clock.now() < this.programmaticUntil,
        scrollDelta: delta,
        bottomOverlayHeight: this.facts?.bottomOverlayHeight ?? 0,
      })
    if (!was && nearBottom && delta > 0) this.older.userScrolledForOlder = false
    this.setNearBottom(nearBottom)
  }

  /** Puts the list in its place before anyone sees it. */
  private reveal(): void {
    if (this.placed || !this.view || this.metrics.viewportHeight <= 0) return
    this.placed = true
    const { focusKey } = this.facts ?? {}
    const stopped = findReadingPlace(this.position, this.places.rows)
    this.window.set(this.openingWindow(this.places))
    if (focusKey) this.showRow(focusKey)
    else if (stopped) this.showRow(stopped.key, stopped.anchor)
    else {
      this.setNearBottom(true)
      this.updateWindow()
      this.follower.requestEnd({ animated: false }, true)
    }
    const afterFrames = (work: () => void) => this.frames.request(() => this.frames.request(work))
    afterFrames(() => {
      this.revealed.set(true)
      afterFrames(() => this.updateWindow())
    })
  }

  private updateWindow(): void {
    const { viewportHeight, offsetY } = this.metrics
    const { places } = this
    if (places.rows.length === 0 || viewportHeight <= 0) return
    // A list that follows its end draws that end, also before it has scrolled there.
    const top = this.nearBottom ? Math.max(offsetY, places.end - viewportHeight) : offsetY
    if (!this.reopening.isActive)
      this.window.set((window) =>
        nextWindow(places, window, top, viewportHeight, !this.older.reading, !this.revealed.get()),
      )
    const first = places.indexAt(offsetY)
    const last = places.indexAt(offsetY + viewportHeight)
    this.visibility.update(places.rows.slice(first, last + 1).map(({ key }) => ({ key, isViewable: true })))
  }

  private savePosition(atEnd: boolean): void {
    const { contentHeight, viewportHeight } = this.metrics
    if (!this.placed || viewportHeight <= 0 || contentHeight < viewportHeight) return
    if (this.clock.now() < this.programmaticUntil) return
    const layout = this.layout()
    const anchor = layout && captureMobileHistoryAnchor(layout, keyOf, mobileMessageHistoryAnchorIdentity)
    if (anchor) this.position?.write({ anchor, atEnd } satisfies SavedReadingPosition)
  }
}

const keyOf = ({ key }: { key: string }) => key
