import type { ReactNode, Ref } from 'react'
import type { StyleProp, ViewStyle } from 'react-native'

export interface ScrollMetrics {
  contentHeight: number
  offsetY: number
  viewportHeight: number
}

export interface ScrollAreaHandle {
  metrics(): ScrollMetrics
  scrollTo(offsetY: number, animated?: boolean): void
  /** Its place in the window. */
  measure(): Promise<{ top: number; bottom: number } | null>
}

/** Who moves the area: a finger or wheel, the run after a fling, or nobody. */
export type ScrollHand = 'drag' | 'coast' | 'rest'

/**
 * Content that scrolls up and down. What is on screen keeps its place while rows come in above it; a change of height
 * is told before it is drawn where the platform can, so that a list at its end is never seen elsewhere.
 */
export interface ScrollAreaProps {
  children: ReactNode
  /** Another one whenever rows come or go: only then the one being read could lose its place. */
  rowsKey: string
  onScroll(metrics: ScrollMetrics): void
  onResize(metrics: ScrollMetrics): void
  onHand(hand: ScrollHand): void
  accessibilityLabel?: string
  style?: StyleProp<ViewStyle>
  testID?: string
  ref?: Ref<ScrollAreaHandle>
}

export interface MeasuredRowProps {
  children: ReactNode
  onHeight(height: number): void
}
