import { haptics } from '@/platform/device/haptics'
import { findNativeModule } from '@/platform/device/native-module'

interface HapticsModule {
  play(kind: HapticKind): Promise<void>
}

/** A choice changed, or an action took effect. */
export type HapticKind = 'selection' | 'commit'

export function playHaptic(kind: HapticKind): void {
  try {
    const module = findNativeModule<HapticsModule>('ZephynHaptics')
    if (module) module.play(kind).catch(() => undefined)
    else if (kind === 'selection') haptics.selection()
    else haptics.impact()
  } catch {
    // A missing tick is no reason to fail the tap.
  }
}
