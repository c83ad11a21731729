/*
 * Lets new content fade in while it slides up and, if wanted, grows. `CompanionEntering` asks
 * `noteCompanionEntrance` once per mount whether its item is new and hands the answer to
 * `CompanionFadeIn`, which mounts `Entrance` or returns the bare children. The ids that have
 * entered are kept at module level, so they outlast the components.
 */
import { type ReactNode, useEffect, useState } from 'react'
import Animated, { useAnimatedStyle, useSharedValue, withDelay, withTiming } from 'react-native-reanimated'
import { LruCache } from '@/lib/lru-cache'
import { motionDuration } from '@/theme/tokens'
import { easing } from '@/ui/motion/motion'
import { getCachedReduceMotionEnabled } from '@/ui/motion/reduce-motion'

interface CompanionFadeInProps {
  play: boolean
  /** How far below its place the content starts. */
  distance: number
  scaleFrom?: number
  duration?: number
  delay?: number
  children: ReactNode
}

/** Lets something new come in once. Where motion is not wanted it is simply there. */
export function CompanionFadeIn({ play, children, ...entrance }: CompanionFadeInProps) {
  // Decided at mount and then kept: a later change of `play` would otherwise swap the wrapper and
  // remount the children. A cached setting other than exactly `false` means no animation.
  const [animates] = useState(() => play && getCachedReduceMotionEnabled() === false)
  return animates ? <Entrance {...entrance}>{children}</Entrance> : children
}

function Entrance(props: Omit<CompanionFadeInProps, 'play'>) {
  const { distance, scaleFrom, duration = motionDuration.base, delay = 0, children } = props
  const progress = useSharedValue(0)
  useEffect(() => {
    progress.value = withDelay(delay, withTiming(1, { duration, easing: easing.out }))
  }, [progress, delay, duration])
  // Halfway, with a distance of 8 and `scaleFrom` 0.96, the content stands 4 below its place at a
  // scale of 0.98.
  const style = useAnimatedStyle(() => ({
    opacity: progress.value,
    transform: [
      { translateY: distance * (1 - progress.value) },
      { scale: scaleFrom === undefined ? 1 : scaleFrom + (1 - scaleFrom) * progress.value },
    ],
  }))
  return <Animated.View style={style}>{children}</Animated.View>
}

const FRESH_MS = 15_000
const MAX_REMEMBERED = 200
const entered = new LruCache<string, true>({ maxEntries: MAX_REMEMBERED })

/** True once for something that has just been written; what is opened again does not come in again. */
function noteCompanionEntrance(id: string, createdAt: unknown, now: number = Date.now()): boolean {
  const time =
    typeof createdAt === 'number' ? createdAt : typeof createdAt === 'string' ? Date.parse(createdAt) : Number.NaN
  // The comparison is negated so that an unreadable time, which is NaN, counts as not fresh. An
  // age of exactly 15,000 ms is too old; a time ahead of this clock gives a negative age and
  // counts as fresh.
  if (entered.has(id) || !(now - time < FRESH_MS)) return false
  entered.set(id, true)
  return true
}

interface CompanionEnteringProps {
  id: string
  createdAt: number | string | undefined
  kind: string
  children: ReactNode
}

export function CompanionEntering({ id, createdAt, kind, children }: CompanionEnteringProps) {
  // The call also records the id, so a second call would answer false; the state initializer keeps
  // later renders from asking again.
  const [enters] = useState(() => noteCompanionEntrance(id, createdAt))
  const isOwn = kind === 'send'
  return (
    <CompanionFadeIn play={enters} distance={isOwn ? 8 : 6} scaleFrom={isOwn ? 0.96 : undefined}>
      {children}
    </CompanionFadeIn>
  )
}
