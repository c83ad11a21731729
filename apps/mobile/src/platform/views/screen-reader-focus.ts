import type { ComponentRef } from 'react'
import { AccessibilityInfo, type View } from 'react-native'

/** Where somebody who has the screen read out goes on. */
export function moveScreenReaderTo(view: ComponentRef<typeof View> | null): void {
  if (view) AccessibilityInfo.sendAccessibilityEvent(view, 'focus')
}
