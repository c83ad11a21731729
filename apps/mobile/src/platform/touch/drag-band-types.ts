import type { ComponentRef, Ref } from 'react'
import type { View, ViewProps } from 'react-native'

export interface DragBandProps extends ViewProps {
  ref?: Ref<ComponentRef<typeof View>>
  enabled: boolean
  /** Where drags count: its place and width in the view, and how much of it stays free above and below. */
  band: { left: number; width: number; top?: number; bottom?: number }
  onBegin(): void
  onMove(dx: number): void
  /** Cancelled, a drag leads back to where it began. */
  onEnd(dx: number): void
}

/** How far a touch goes aside before it is a drag, and up or down before it is none. */
export const BAND_SLOP = 8
