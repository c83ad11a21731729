/*
 * Holds the hooks behind the handheld page: what the device offers, saving with an alert on
 * failure, and capturing a key. Capture ends through `stop` in each case, be it a key, the
 * timeout, a second press or leaving the page.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { showAlert } from '@/platform/device/alerts'
import { type HandheldModule, handheldModule, pickSecondaryDisplay } from './handheld-module'
import { type HandheldSettings, handheldKeyLabel, updateHandheldSettings } from './handheld-settings'

const CAPTURE_TIMEOUT_MS = 10_000

/** What the device has besides its own screen; looked at once, when the settings open. */
export function useHandheldDevice() {
  const [device] = useState(() => {
    const module = handheldModule()
    return {
      module,
      secondaryDisplay: module && pickSecondaryDisplay(module.getDisplays()),
      gamepad: module?.getGamepads()[0] ?? null,
    }
  })
  return device
}

/** Stores a change, and says when that failed. */
export function useSaveHandheldSettings() {
  const { t } = useTranslation()
  // Takes any write, not just patches, so that the reset can share the alert.
  const report = useCallback(
    (work: Promise<void>) => {
      work.catch(() => showAlert({ title: t('settings.handheld.saveFailed') }))
    },
    [t],
  )
  const save = useCallback((patch: Partial<HandheldSettings>) => report(updateHandheldSettings(patch)), [report])
  return { report, save }
}

/** Lets the user choose the voice key by pressing it. */
export function useKeyCapture(module: HandheldModule | null, onKey: (key: Partial<HandheldSettings>) => void) {
  const [isCapturing, setCapturing] = useState(false)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  // Holds the newest callback, so that a new `onKey` does not resubscribe the listener, whose
  // cleanup would end a running capture.
  const latest = useRef(onKey)
  latest.current = onKey

  // Harmless when nothing is being captured, which lets the cleanup and the reset call it without
  // asking.
  const stop = useCallback(() => {
    clearTimeout(timer.current)
    setCapturing(false)
    module?.setCapturing(false).catch(() => undefined)
  }, [module])
  const start = () => {
    if (!module || isCapturing) return
    setCapturing(true)
    // If the module refuses, the row leaves its waiting state at once; the timer set below still
    // runs and ends in a harmless `stop`.
    module.setCapturing(true).catch(() => setCapturing(false))
    clearTimeout(timer.current)
    timer.current = setTimeout(stop, CAPTURE_TIMEOUT_MS)
  }
  useEffect(() => {
    if (!module) return
    const subscription = module.addListener('onKeyCaptured', ({ keyCode, name }) => {
      // Stops before reporting, so one capture's timer cannot fire after its key was taken.
      stop()
      latest.current({ voiceKeyCode: keyCode, voiceKeyName: handheldKeyLabel(keyCode, name) })
    })
    return () => {
      subscription.remove()
      stop()
    }
  }, [module, stop])
  return { isCapturing, start, stop }
}
