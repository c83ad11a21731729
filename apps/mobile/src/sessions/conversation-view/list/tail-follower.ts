/*
 * Keeps a list at its end in two ways: new content is answered at once with a corrected offset,
 * and a check some frames later repeats the correction until the list really stands there. A seek
 * comes first and blocks both until it is over, then hands on to the check. The check runs as a
 * chain of timers and frames sharing one generation number, so starting over makes the old chain
 * harmless. The host is read afresh at each step, because the user may take the list in between.
 */
import { type Clock, systemClock, type Timer } from '@/lib/clock'
import { type Frames, screenFrames } from './frames'
import { type MessageListMetrics, mobileMessageListEndOffset } from './list-metrics'
import {
  createMobileFollowEndPinState,
  evaluateMobileAnchorVerify,
  evaluateMobileFollowEndContentSizePin,
  isMobileMvcpSettling,
  MOBILE_ANCHOR_VERIFY_TOLERANCE,
} from './scroll-decisions'

export interface MobileTailFollowerSnapshot {
  stickToLatest: boolean
  userControllingScroll: boolean
  /** Holds its place in older history; the end is not sought. */
  preservingHistory: boolean
  /**
   * Clock time until which corrections hold off, so that they don't cut an animation short.
   */
  animatedScrollUntil: number
  /**
   * Until shortly after this time a check counts as a wait, not as a failed try.
   */
  layoutSettleAt: number
  metrics: MessageListMetrics
}
export interface SeekRequest {
  animated: boolean
}
export interface MobileTailFollowerHost {
  read(): MobileTailFollowerSnapshot
  // biome-ignore lint/suspicious/noConfusingVoidType: a seek is over at once or when its promise settles
  seekEnd(request: SeekRequest): Promise<unknown> | void
  correctOffset(offsetY: number): void
  onSettled?(): void
  onMeasurementOscillation?(): void
}
export interface MobileTailFollower {
  /** Goes to the end and checks that the list got there. Unless forced, a list in the user's hand stays. */
  requestEnd(request: SeekRequest, force?: boolean): void
  contentChanged(): void
  reconcile(): void
  reset(): void
}

const mustStop = (list: MobileTailFollowerSnapshot) =>
  !list.stickToLatest || list.userControllingScroll || list.preservingHistory

/** Keeps a list at its end while it grows, and lets go the moment someone else takes it. */
export function createMobileTailFollower(
  host: MobileTailFollowerHost,
  { clock = systemClock, frames = screenFrames }: { clock?: Clock; frames?: Frames } = {},
): MobileTailFollower {
  /** Raised by everything that starts anew; a timer or frame of an older one does nothing. */
  let generation = 0
  // True from the start of a check until it settles, gives up or has to stop, also while it waits
  // for a timer or frame.
  let verifying = false
  let frame: number | null = null
  let wait: { timer: Timer; until: number; resume: () => void } | null = null
  // A fresh object for each seek, compared by identity, so that a late promise can't end a newer
  // seek.
  let seek: object | null = null
  let pin = createMobileFollowEndPinState()

  // The later of two pauses: the running animation and the rest after swinging heights.
  const holdEnd = (list: MobileTailFollowerSnapshot) => Math.max(list.animatedScrollUntil, pin.suppressedUntil)

  function cancelPending(): void {
    if (frame !== null) frames.cancel(frame)
    clock.clearTimeout(wait?.timer)
    frame = null
    wait = null
  }

  // Also forgets the swinging heights, so a pause for them ends and a later one may be reported
  // again.
  function startOver(): void {
    generation++
    verifying = false
    cancelPending()
    seek = null
    pin = createMobileFollowEndPinState()
  }

  // Leads to the next verify, after any pause. The counts travel along as arguments, so a new
  // check begins at zero.
  function schedule(run: number, attempts: number, waitRounds: number): void {
    const list = host.read()
    if (mustStop(list)) {
      verifying = false
      return
    }
    const delay = holdEnd(list) - clock.now()
    if (delay > 0) {
      const resume = () => {
        // Runs through schedule again, since the pause may have grown meanwhile.
        if (run === generation) schedule(run, attempts, waitRounds)
      }
      const timer = clock.setTimeout(() => {
        wait = null
        resume()
      }, delay)
      wait = { timer, until: clock.now() + delay, resume }
      return
    }
    // The first frame draws what changed, the second one shows where the list came to rest.
    frame = frames.request(() => {
      if (run !== generation) return
      frame = frames.request(() => verify(run, attempts, waitRounds))
    })
  }

  function verify(run: number, attempts: number, waitRounds: number): void {
    if (run !== generation) return
    frame = null
    const list = host.read()
    if (mustStop(list)) {
      verifying = false
      return
    }
    const now = clock.now()
    // A pause that began while the frames were drawn sends the check back without using up a try.
    if (holdEnd(list) > now) {
      schedule(run, attempts, waitRounds)
      return
    }
    const verdict = evaluateMobileAnchorVerify({
      ...list,
      attempts,
      waitRounds,
      listVisible: true,
      preserveVisibleContentPosition: isMobileMvcpSettling(now, list.layoutSettleAt),
    })
    if (verdict === 'settled' || verdict === 'give-up') {
      verifying = false
      if (verdict === 'settled') host.onSettled?.()
      return
    }
    // Only a correction counts as an attempt and only a wait as a round; twelve of the first or
    // sixty of the second end in giving up.
    if (verdict === 'retry') host.correctOffset(mobileMessageListEndOffset(list.metrics))
    // The host may have called back into the follower while correcting, and a chain begun there
    // must not get a second one beside it.
    if (run !== generation) return
    schedule(run, attempts + (verdict === 'retry' ? 1 : 0), waitRounds + (verdict === 'wait' ? 1 : 0))
  }

  function reconcile(): void {
    if (seek) return
    if (verifying) {
      // A running check is left alone unless its pause has become shorter. If it waits until 300
      // and the pause now ends at 100, the timer is replaced.
      if (!wait || holdEnd(host.read()) >= wait.until) return
      const { timer, resume } = wait
      clock.clearTimeout(timer)
      wait = null
      resume()
      return
    }
    verifying = true
    schedule(++generation, 0, 0)
  }

  return {
    reconcile,
    reset: startOver,
    requestEnd(request, force = false) {
      const list = host.read()
      // Force overrides only the user's hand, not a list that has let go of its end or holds its
      // place in history.
      if (!list.stickToLatest || list.preservingHistory || (list.userControllingScroll && !force)) return
      startOver()
      const token = {}
      // Set before seekEnd is called, so content changes during the seek do not interfere.
      seek = token
      const finish = () => {
        if (seek !== token) return
        seek = null
        reconcile()
      }
      let seeking: ReturnType<MobileTailFollowerHost['seekEnd']> | undefined
      try {
        seeking = host.seekEnd(request)
      } catch {
        // Nothing moved; the check that follows puts the list where it belongs.
      }
      // A rejected seek is followed by the same check as a finished one.
      if (seeking) seeking.then(finish, finish)
      else finish()
    },
    contentChanged() {
      if (seek) return
      const list = host.read()
      const { metrics } = list
      if (mustStop(list) || metrics.contentHeight <= 0 || metrics.viewportHeight <= 0) return
      const now = clock.now()
      // During an animation the height is not judged here; the check waits and corrects
      // afterwards.
      if (list.animatedScrollUntil <= now) {
        const { shouldScroll, trippedNow } = evaluateMobileFollowEndContentSizePin(pin, {
          now,
          contentHeight: metrics.contentHeight,
        })
        if (trippedNow) host.onMeasurementOscillation?.()
        const end = mobileMessageListEndOffset(metrics)
        const isOff = Math.abs(metrics.offsetY - end) > MOBILE_ANCHOR_VERIFY_TOLERANCE
        // Content that fits the viewport is not moved here.
        if (shouldScroll && metrics.contentHeight > metrics.viewportHeight && isOff) host.correctOffset(end)
      }
      reconcile()
    },
  }
}
