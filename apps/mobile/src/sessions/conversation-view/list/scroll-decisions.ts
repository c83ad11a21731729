import { distanceFromEnd, type MessageListMetrics, mobileMessageListEndOffset } from './list-metrics'
import { DEFAULT_NEAR_BOTTOM_THRESHOLD, isNearMessageListBottom } from './message-list-edges'

/** Offsets this close count as the same place. */
export const MOBILE_ANCHOR_VERIFY_TOLERANCE = 1
/** What may cover the end of the list even when nobody says so. */
const OVERLAY_ALLOWANCE = 24
const REPIN_STEP = 1
const REPIN_DISTANCE = 32
const PIN_NOISE = 0.5
const REVERSAL_WINDOW_MS = 1000
const REVERSAL_COUNT = 6
const SUPPRESSION_MS = 300
const MAX_ATTEMPTS = 12
const MAX_WAIT_ROUNDS = 60
const POSITION_SETTLE_MS = 50
const DRAG_SLOP = 4

export function isNearMobileMessageListBottom(metrics: MessageListMetrics, bottomOverlayHeight: number): boolean {
  const overlay = Number.isFinite(bottomOverlayHeight)
    ? Math.max(OVERLAY_ALLOWANCE, Math.ceil(bottomOverlayHeight))
    : OVERLAY_ALLOWANCE
  return isNearMessageListBottom(metrics, DEFAULT_NEAR_BOTTOM_THRESHOLD + overlay)
}

/** Whether the list counts as being at its end after a scroll event. Growing content alone never leaves the end. */
export function resolveMobileNearBottomOnScroll(event: {
  wasNearBottom: boolean
  metrics: MessageListMetrics
  programmaticScrollInFlight: boolean
  scrollDelta: number
  bottomOverlayHeight: number
}): boolean {
  const { wasNearBottom, metrics, scrollDelta } = event
  if (event.programmaticScrollInFlight) return wasNearBottom
  if (metrics.contentHeight <= metrics.viewportHeight) return true
  if (wasNearBottom) return isNearMobileMessageListBottom(metrics, event.bottomOverlayHeight) || scrollDelta >= -1
  return scrollDelta > REPIN_STEP && distanceFromEnd(metrics) <= REPIN_DISTANCE
}

export interface MobileFollowEndPinState {
  lastObservedHeight: number
  lastDirection: -1 | 0 | 1
  reversalTimestamps: number[]
  suppressedUntil: number
  hasTripped: boolean
  lastPinnedHeight: number
}

export const createMobileFollowEndPinState = (): MobileFollowEndPinState => ({
  lastObservedHeight: 0,
  lastDirection: 0,
  reversalTimestamps: [],
  suppressedUntil: 0,
  hasTripped: false,
  lastPinnedHeight: 0,
})

/** Whether a new content height should pull the list to its end, or is a height that swings to and fro. */
export function evaluateMobileFollowEndContentSizePin(
  state: MobileFollowEndPinState,
  { now, contentHeight }: { now: number; contentHeight: number },
): { shouldScroll: boolean; suppressionStarted: boolean; trippedNow: boolean } {
  const change = contentHeight - state.lastObservedHeight
  let suppressionStarted = false
  let trippedNow = false
  if (Math.abs(change) > PIN_NOISE) {
    const direction = change > 0 ? 1 : -1
    if (state.lastDirection !== 0 && direction !== state.lastDirection) {
      const recent = state.reversalTimestamps.filter((time) => time > now - REVERSAL_WINDOW_MS)
      state.reversalTimestamps = [...recent, now]
      if (state.reversalTimestamps.length >= REVERSAL_COUNT && state.suppressedUntil <= now) {
        state.suppressedUntil = now + SUPPRESSION_MS
        suppressionStarted = true
        trippedNow = !state.hasTripped
        state.hasTripped = true
      }
    }
    state.lastDirection = direction
    state.lastObservedHeight = contentHeight
  }
  if (state.suppressedUntil > now) return { shouldScroll: false, suppressionStarted, trippedNow }
  const shouldScroll = Math.abs(contentHeight - state.lastPinnedHeight) > PIN_NOISE
  if (shouldScroll) state.lastPinnedHeight = contentHeight
  return { shouldScroll, suppressionStarted: false, trippedNow: false }
}

export type AnchorVerdict = 'settled' | 'wait' | 'retry' | 'give-up'

/** Whether a list that follows its end really stands there. */
export function evaluateMobileAnchorVerify(check: {
  stickToLatest: boolean
  listVisible: boolean
  metrics: MessageListMetrics
  userControllingScroll: boolean
  preserveVisibleContentPosition: boolean
  attempts: number
  waitRounds: number
}): AnchorVerdict {
  const { metrics } = check
  if (!check.stickToLatest || !check.listVisible) return 'settled'
  const isMeasured = metrics.contentHeight > 0 && metrics.viewportHeight > 0
  if (check.userControllingScroll || check.preserveVisibleContentPosition || !isMeasured)
    return check.waitRounds >= MAX_WAIT_ROUNDS ? 'give-up' : 'wait'
  const isAtEnd = Math.abs(metrics.offsetY - mobileMessageListEndOffset(metrics)) <= MOBILE_ANCHOR_VERIFY_TOLERANCE
  if (isAtEnd) return 'settled'
  return check.attempts >= MAX_ATTEMPTS ? 'give-up' : 'retry'
}

/** The platform still moves the list to keep what is on screen in its place. */
export const isMobileMvcpSettling = (now: number, layoutSettleAt: number): boolean =>
  layoutSettleAt > 0 && now < layoutSettleAt + POSITION_SETTLE_MS

/** A finger that pulls the list up from its end takes it over, whatever streams in below. */
export function shouldUnpinMobileFollowOnDrag(drag: {
  dragging: boolean
  dragStartOffsetY: number | null
  metrics: MessageListMetrics
}): boolean {
  return (
    drag.dragging &&
    drag.dragStartOffsetY !== null &&
    drag.metrics.offsetY < drag.dragStartOffsetY - DRAG_SLOP &&
    distanceFromEnd(drag.metrics) > DRAG_SLOP
  )
}

/** While someone reads older history only their own hand may bring the list back to its end. */
export const shouldPreserveMobileHistoryBrowseIntent = (scroll: {
  historyBrowseIntent: boolean
  userControllingScroll: boolean
}): boolean => scroll.historyBrowseIntent && !scroll.userControllingScroll

/** At most one load by itself for each stretch of history. */
export function shouldAutoLoadEarlier(list: {
  userScrolledForOlder: boolean
  initialAutoFillAllowed: boolean
  atStart: boolean
  atEnd: boolean
  nearStart: boolean
  actionVisible: boolean
  actionDisabled: boolean
  progressKey: string | null
  lastAttemptedProgressKey: string | null
}): boolean {
  const fillsItself = list.initialAutoFillAllowed && list.atStart && list.atEnd
  if (!list.userScrolledForOlder && !fillsItself) return false
  if (!list.actionVisible || list.actionDisabled || !list.nearStart) return false
  if (list.userScrolledForOlder && list.atEnd && !list.atStart) return false
  return Boolean(list.progressKey) && list.progressKey !== list.lastAttemptedProgressKey
}
