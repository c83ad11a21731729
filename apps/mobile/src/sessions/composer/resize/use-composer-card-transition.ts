import { useRef } from 'react'
import { LayoutAnimation } from 'react-native'
import { motionDuration } from '@/theme/tokens'
import { getCachedReduceMotionEnabled } from '@/ui/motion/reduce-motion'

const fade = { type: 'easeInEaseOut', property: 'opacity' } as const
const TRANSITION = {
  duration: motionDuration.base,
  create: fade,
  update: { type: 'easeInEaseOut' },
  delete: fade,
} as const

/** Moves everything to its new place when the composer turns into a card or back. */
export function useComposerCardTransition(cardActive: boolean): void {
  const shown = useRef(cardActive)
  if (shown.current === cardActive) return
  shown.current = cardActive
  // While drawing: it holds for the layout that this very change brings.
  if (getCachedReduceMotionEnabled() === false) LayoutAnimation.configureNext(TRANSITION)
}
