import { useEffect, useState } from 'react'
import {
  type AnimatedRef,
  makeMutable,
  type SharedValue,
  useAnimatedReaction,
  useAnimatedRef,
  useSharedValue,
} from 'react-native-reanimated'
import type { ViewRef } from '@/ui/view-ref'
import type { ResizeDrag } from '../resize/use-resize-drag'
import { composerPullTranslation, type PullThroughEvent } from './pull-through-rules'

/** Between a list of messages and the composer below it: one finger that scrolls the one and then pulls the other. */
export interface ComposerPullThroughBridge {
  /** True while the composer can be pulled. */
  armed: SharedValue<boolean>
  /** Of the last finger that was handed over; each has an id of its own. */
  event: SharedValue<PullThroughEvent>
  /** Marks the top of the composer. */
  grabberRef: AnimatedRef<ViewRef>
}

const NONE: PullThroughEvent = { id: 0, active: false, startY: 0, y: 0, successful: false }

export function useComposerPullThroughBridge(): ComposerPullThroughBridge {
  const grabberRef = useAnimatedRef<ViewRef>()
  const [bridge] = useState(() => ({ armed: makeMutable(false), event: makeMutable(NONE), grabberRef }))
  return bridge
}

interface PullThroughFollowerProps {
  bridge: ComposerPullThroughBridge
  drag: ResizeDrag
  armed: boolean
}

/** The composer's end of the bridge. */
export function PullThroughFollower({ bridge, drag, armed }: PullThroughFollowerProps) {
  useEffect(() => {
    bridge.armed.set(armed)
    return () => bridge.armed.set(false)
  }, [bridge, armed])
  const seen = useSharedValue(0)
  const isFollowing = useSharedValue(false)
  useAnimatedReaction(
    () => bridge.event.get(),
    (event) => {
      if (event.active && event.id > seen.get()) {
        seen.set(event.id)
        isFollowing.set(true)
        drag.begin(false)
      }
      if (!isFollowing.get() || event.id !== seen.get()) return
      drag.moveBy(composerPullTranslation(event))
      if (event.active) return
      isFollowing.set(false)
      drag.end(composerPullTranslation(event), event.successful)
    },
    [bridge, drag],
  )
  return null
}
