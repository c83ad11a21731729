/*
 * Lets one downward finger scroll a message list and then pull the composer beneath it. A native
 * gesture scrolls while a manual one watches the same touches in worklets, passing from idle
 * through tracking to handedOff. From the handover on, finger positions go into `bridge.event`,
 * and React state freezes the list until the pull ends. The bridge's armed and active flags also
 * decide whether the watcher is enabled.
 */
import { type ComponentProps, useState } from 'react'
import { ScrollView } from 'react-native'
import {
  GestureDetector,
  GestureStateManager,
  useManualGesture,
  useNativeGesture,
  useSimultaneousGestures,
} from 'react-native-gesture-handler'
import { measure, useAnimatedReaction, useSharedValue } from 'react-native-reanimated'
import { scheduleOnRN } from 'react-native-worklets'
import { deviceInfo } from '@/platform/device/device-info'
import type { ComposerPullThroughBridge } from './pull-through-bridge'
import { resolvePullThroughAttach, shouldHandOffToComposer } from './pull-through-rules'

interface ComposerPullThroughScrollViewProps extends ComponentProps<typeof ScrollView> {
  bridge: ComposerPullThroughBridge
}

/** Messages above a composer: a finger that scrolls them down into the composer goes on to pull that down. */
export function ComposerPullThroughScrollView({ bridge, ...list }: ComposerPullThroughScrollViewProps) {
  const [isFrozen, setFrozen] = useState(false)
  const [isWatched, setWatched] = useState(false)
  // `busy` counts beside `armed` so that on Android a pull already running keeps its watcher even
  // if the composer is disarmed midway.
  const follow = (armed: boolean, busy: boolean) =>
    setWatched(resolvePullThroughAttach({ android: deviceInfo.platform === 'android', armed, busy }))
  useAnimatedReaction(
    () => ({ armed: bridge.armed.get(), busy: bridge.event.get().active }),
    (now, before) => {
      // `before` is null on the first run, so the starting state gets reported too. Later only a
      // change of either flag crosses to the React side; the event changes with each move of a
      // pull, and those moves must not cause renders.
      if (now.armed !== before?.armed || now.busy !== before.busy) scheduleOnRN(follow, now.armed, now.busy)
    },
  )
  const scrolling = useNativeGesture({})
  const watching = usePullThroughWatch(bridge, isWatched, setFrozen)
  return (
    <GestureDetector gesture={useSimultaneousGestures(scrolling, watching)} touchAction="pan-y">
      <ScrollView {...list} scrollEnabled={list.scrollEnabled !== false && !isFrozen} />
    </GestureDetector>
  )
}

const IDLE = { phase: 'idle' as 'idle' | 'tracking' | 'handedOff', composerTop: 0, previousY: 0 }

/** Only looks on while the list scrolls; it never takes the finger from it. */
function usePullThroughWatch(bridge: ComposerPullThroughBridge, enabled: boolean, freeze: (frozen: boolean) => void) {
  const touch = useSharedValue(IDLE)
  // Resets the touch before looking at the old phase, which makes a second call harmless: it finds
  // idle and leaves the event alone. Without a position, as on a cancel, the event keeps its last
  // `y`.
  const finish = (y: number | undefined, successful: boolean) => {
    'worklet'
    const { phase } = touch.get()
    touch.set(IDLE)
    if (phase !== 'handedOff') return
    const event = bridge.event.get()
    bridge.event.set({ ...event, active: false, y: y ?? event.y, successful })
    scheduleOnRN(freeze, false)
  }
  const abandon = () => {
    'worklet'
    finish(undefined, false)
  }
  return useManualGesture({
    enabled,
    onTouchesDown: ({ allTouches, numberOfTouches, handlerTag }) => {
      'worklet'
      // A second finger lands here as well: it ends a running pull as unsuccessful, and the count
      // of two then fails the gesture.
      abandon()
      const [finger] = allTouches
      const composer = numberOfTouches === 1 && bridge.armed.get() ? measure(bridge.grabberRef) : null
      // Watching starts only for a finger that lands above the composer. One that lands on it, or
      // a composer that cannot be measured, is left alone.
      if (!finger || !composer || finger.absoluteY >= composer.pageY) {
        GestureStateManager.fail(handlerTag)
        return
      }
      touch.set({ phase: 'tracking', composerTop: composer.pageY, previousY: finger.absoluteY })
    },
    onTouchesMove: ({ allTouches, numberOfTouches }) => {
      'worklet'
      const { phase, composerTop, previousY } = touch.get()
      const y = allTouches[0]?.absoluteY
      if (phase === 'idle') return
      if (numberOfTouches !== 1 || y === undefined) {
        abandon()
        return
      }
      const event = bridge.event.get()
      if (phase === 'handedOff') {
        bridge.event.set({ ...event, y })
        return
      }
      // With the composer's top at 700, a move from 690 to 705 hands over; one from 720 to 705
      // does not, since it goes up.
      const isHandedOff = bridge.armed.get() && shouldHandOffToComposer({ y, previousY, composerTop })
      touch.set({ phase: isHandedOff ? 'handedOff' : 'tracking', composerTop, previousY: y })
      if (!isHandedOff) return
      // The raised id tells the follower that this is a new pull. `startY` is the composer's top,
      // not where the finger landed, so the way spent scrolling is not counted: at 705 the pull
      // measures 5.
      bridge.event.set({ id: event.id + 1, active: true, startY: composerTop, y, successful: false })
      scheduleOnRN(freeze, true)
    },
    onTouchesUp: ({ changedTouches, handlerTag }) => {
      'worklet'
      finish(changedTouches[0]?.absoluteY, true)
      // Must come after `finish`: the `abandon` that runs on finalizing then finds idle and cannot
      // turn the successful release into a failed one.
      GestureStateManager.fail(handlerTag)
    },
    onTouchesCancel: abandon,
    onFinalize: abandon,
  })
}
