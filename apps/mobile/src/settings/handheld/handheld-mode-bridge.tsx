/*
 * Carries the stored settings to the native module and the module's voice key presses to the
 * keyboard code. The outer component looks the module up once and mounts the inner one only if
 * there is one, so the effects there need no null checks.
 */
import { useEffect, useState } from 'react'
import { log } from '@/lib/log'
import { useTheme } from '@/theme/theme-provider'
import { dispatchHandheldVoiceKey } from '@/ui/keyboard/voice-key'
import { type HandheldModule, handheldModule } from './handheld-module'
import { hydrateHandheldSettings, useHandheldSettings } from './handheld-settings'
import { createDisplayMover } from './secondary-display'

/** Keeps a handheld's keys and displays in step with the settings. Draws nothing. */
export function HandheldModeBridge() {
  const [module] = useState(handheldModule)
  return module ? <HandheldMode module={module} /> : null
}

function HandheldMode({ module }: { module: HandheldModule }) {
  const { colors } = useTheme()
  const { hydrated, settings } = useHandheldSettings()
  const { enabled, voiceKeyCode, useSecondaryDisplay } = settings
  const [moveToSecondary] = useState(() => createDisplayMover(module))
  const focusColor = colors.inputCaret

  useEffect(() => {
    void hydrateHandheldSettings()
    const subscription = module.addListener('onVoiceKey', ({ phase }) => dispatchHandheldVoiceKey(phase))
    return () => subscription.remove()
  }, [module])
  useEffect(() => {
    // Until the stored settings are read, the state holds the defaults, and sending those would
    // switch a handheld's mode off for a moment.
    if (!hydrated) return
    module.configure({ enabled, voiceKeyCode, focusColor }).catch((error: unknown) => {
      log('warn', 'lifecycle', '[handheld] configure failed', { error: String(error) })
    })
  }, [module, hydrated, enabled, voiceKeyCode, focusColor])
  useEffect(() => {
    // Both settings must be on; turning the mode off therefore also brings the app back from the
    // second display.
    if (hydrated) moveToSecondary(enabled && useSecondaryDisplay)
  }, [moveToSecondary, hydrated, enabled, useSecondaryDisplay])
  return null
}
