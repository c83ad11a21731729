/*
 * Runs the clipboard sync for one computer as a loop of timed steps. The loop lives while the
 * setting is on, both devices support it, the app is active and the lease is controlling; a change
 * of these ends it or begins another. A step ticks `ClipboardSync` and sets the timer for the next
 * only when done, so the steps of a run never overlap. The baseline stays in a map outside the
 * component, while the count of failures starts anew with each run.
 */
import { useEffect, useState } from 'react'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { remotePresentation } from '@/platform/device/remote-presentation'
import type { DesktopState } from '../connection/desktop-state'
import { computerChoices } from '../preferences/stored-choices'
import type { DesktopRequester } from '../viewing/viewer-session'
import { clipboardSyncFailure, type SyncFailure } from './clipboard-failures'
import { type ClipboardBaseline, ClipboardSync, newBaseline, type SyncStage } from './clipboard-sync'

const TICK_MS = 1_500

/** In step since when, by computer: what is copied during a pause is carried over after it. */
const baselines = new Map<string, ClipboardBaseline>()

type SyncNotice = SyncFailure['notice'] | 'clipboardSyncSkipped'

/** Keeps the clipboards in step while the phone works the computer. The notice names what stands in the way. */
export function useClipboardSync(
  deviceId: string,
  { lease, capabilities }: DesktopState,
  request: DesktopRequester,
): { notice: SyncNotice | null; retry: () => void } {
  const isWanted = useStore(computerChoices(deviceId).clipboardSync)
  const isActive = useStore(appState) === 'active'
  const [notice, setNotice] = useState<SyncNotice | null>(null)
  const [retries, setRetries] = useState(0)
  const leaseId = lease?.lease
  const isSupported = capabilities?.clipboardSync === true && remotePresentation !== null
  const runs = isWanted && isSupported && isActive && lease?.controlling === true
  const inline = capabilities?.clipboardInline === true

  useEffect(() => {
    // Switched off, the computer loses its baseline: what is copied until it is on again is not
    // carried over.
    if (!isWanted) baselines.delete(deviceId)
    setNotice(null)
  }, [deviceId, isWanted])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another try is a new run
  useEffect(() => {
    if (!runs || !leaseId || !remotePresentation) return
    const { clipboardVersion, readClipboard, syncClipboard } = remotePresentation
    // The same object goes into the map and into the sync, which updates it in place, so a later
    // run continues from there.
    const baseline = baselines.get(deviceId) ?? newBaseline()
    baselines.set(deviceId, baseline)
    // Cleared by the cleanup; from then on `check` in the sync throws, and nothing more is shown
    // or scheduled.
    let isCurrent = true
    let failures = 0
    let isTold = false
    let timer: ReturnType<typeof setTimeout>
    const sync = new ClipboardSync(
      {
        ...{ lease: leaseId, inline, request, current: () => isCurrent },
        ...{ localVersion: clipboardVersion, readLocal: readClipboard, writeLocal: syncClipboard },
        // What was skipped or copied on both sides stays said until something has been carried again.
        trace: (stage: SyncStage) =>
          isCurrent && setNotice(stage === 'content-skipped' ? 'clipboardSyncSkipped' : null),
      },
      baseline,
    )
    const step = async () => {
      let delay: number | null = TICK_MS
      try {
        // Asked for once in a run, and again after the computer calls its clipboard unavailable.
        if (!isTold) await request({ op: 'clipboardSync', lease: leaseId, enabled: true })
        isTold = true
        await sync.tick()
        failures = 0
        // A round without an error ends only these two; a conflict or a skipped content stays
        // shown.
        const hasPassed = (shown: SyncNotice | null) =>
          shown === 'clipboardSyncFailed' || shown === 'clipboardSyncPermission'
        if (isCurrent) setNotice((shown) => (hasPassed(shown) ? null : shown))
      } catch (error) {
        if (!isCurrent) return
        const failure = clipboardSyncFailure(error, failures)
        failures += 1
        if (failure.code === 'DESKTOP_CLIPBOARD_UNAVAILABLE') isTold = false
        setNotice(failure.notice)
        delay = failure.delay
      }
      // Null stops the loop until `retry` or another change begins a new run.
      if (isCurrent && delay !== null) timer = setTimeout(() => void step(), delay)
    }
    void step()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [runs, leaseId, inline, deviceId, request, retries])

  useEffect(() => {
    if (leaseId && isSupported && !isWanted)
      request({ op: 'clipboardSync', lease: leaseId, enabled: false }).catch(() => undefined)
  }, [leaseId, isSupported, isWanted, request])
  return {
    notice,
    retry() {
      // Without a baseline the new run starts with a first look, which carries nothing.
      baselines.delete(deviceId)
      setNotice(null)
      setRetries((count) => count + 1)
    },
  }
}
