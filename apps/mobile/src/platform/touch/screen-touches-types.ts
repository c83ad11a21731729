/*
 * Describes what a watcher of the whole screen is told. After the last finger lifts, `end` reports
 * 0 fingers; `cancel` carries no touch.
 */
import type { ComponentProps } from 'react'
import type { View } from 'react-native'

export interface ScreenTouch {
  pageX: number
  pageY: number
  timestamp: number
  /** Fingers on the screen after this event. */
  fingers: number
}

export interface ScreenTouchWatcher {
  start(touch: ScreenTouch): void
  move(touch: ScreenTouch): void
  end(touch: ScreenTouch): void
  cancel(): void
}

export type ScreenTouchHandlers = Partial<ComponentProps<typeof View>>
