/*
 * Asks the update service, while the app is blocked, whether the forced update still applies, and
 * lifts, renews or keeps the block. The hook connects the rechecker to the store, a timer and the
 * app state, and both triggers pass the same gate against overlapping or too frequent checks. Each
 * check hands the block's revision on with its answer, so that the store can drop an answer that
 * was overtaken.
 */
import { useEffect } from 'react'
import { APP_BINARY_VERSION } from '@/auth/build-config'
import { appState } from '@/platform/device/app-state'
import { scriptUpdates } from '@/platform/updates/script-updates'
import { withTimeout } from '../bundles/startup-update'
import { fetchLatestRelease } from '../channels/latest-release'
import { resolveUpdateChannelForDevice } from '../channels/update-channel'
import { evaluateBundleUpdate, type ForcedUpdateTarget, parseLatestRelease } from '../packages/release-manifests'
import { compareVersions, isSupportedBundleVersion } from '../packages/versions'
import { clearForcedUpdate, enterForcedUpdate, getForcedUpdateRevision, getForcedUpdateTarget } from './forced-update'

export type ForcedRecheck = 'cleared' | 'still-forced' | 'error'

interface RecheckPorts {
  fetchLatest(): Promise<unknown>
  getCurrentRuntimeVersion(): string | null
  getCurrentVersion(): string | null
  onCleared(revision?: number): void
  onStillForced(target: ForcedUpdateTarget, revision?: number): void
  now(): number
  getRevision?(): number
  getHeldTarget?(): ForcedUpdateTarget | null
  isCurrent?(): boolean
  getAppState?(): string
}

const INTERVAL_MS = 30_000
const LATEST_TIMEOUT_MS = 10_000

/** Asks again whether the block still holds; only a sound answer lifts it. */
export function createForcedUpdateRechecker(
  ports: RecheckPorts,
  options: { minIntervalMs?: number; latestTimeoutMs?: number } = {},
) {
  const { minIntervalMs = INTERVAL_MS, latestTimeoutMs = LATEST_TIMEOUT_MS } = options
  // Counts from creation, so the first check waits a full interval: created at 0, a tick at 29999
  // gives null and one at 30000 runs.
  let lastRun = ports.now()
  let isAway = (ports.getAppState?.() ?? 'active') !== 'active'
  let isRunning = false

  async function recheck(): Promise<ForcedRecheck> {
    // Must be read before the fetch. If the block is cleared or entered anew meanwhile, the
    // revision moves on and the store ignores this answer.
    const revision = ports.getRevision?.()
    try {
      const latest = await withTimeout(ports.fetchLatest(), latestTimeoutMs)
      // After unmounting or a change of channel, neither callback may run for the old effect.
      if (ports.isCurrent?.() === false) return 'still-forced'
      if (latest === null) {
        ports.onCleared(revision)
        return 'cleared'
      }
      const release = parseLatestRelease(latest)
      const currentVersion = ports.getCurrentVersion()?.trim() ?? ''
      const currentRuntimeVersion = ports.getCurrentRuntimeVersion()?.trim()
      if (!release || !currentRuntimeVersion || !isSupportedBundleVersion(currentVersion)) return 'error'
      const heldVersion = ports.getHeldTarget?.()?.version
      // An answer behind the held version decides nothing: held 2.0.0 and an answer of 1.9.0 give
      // 'error', and the block stays. An equal version is evaluated.
      if (heldVersion && compareVersions(release.version, heldVersion) < 0) return 'error'
      const { forced, target } = evaluateBundleUpdate({ currentRuntimeVersion, currentVersion, latest })
      if (!forced || !target) {
        ports.onCleared(revision)
        return 'cleared'
      }
      ports.onStillForced(target, revision)
      return 'still-forced'
    } catch {
      return 'error'
    }
  }
  function start(): Promise<ForcedRecheck> | null {
    if (isRunning || ports.now() - lastRun < minIntervalMs) return null
    // Set at the start of a check, so a failed one also uses up the interval.
    lastRun = ports.now()
    isRunning = true
    return recheck().finally(() => {
      isRunning = false
    })
  }
  return {
    handleTick: start,
    handleAppStateChange(state: string): Promise<ForcedRecheck> | null {
      // After creation only 'background' marks the app as away, so a passing 'inactive' triggers
      // no check on return.
      if (state === 'background') isAway = true
      if (state !== 'active' || !isAway) return null
      // Reset even if start refuses because the interval has not passed; the timer then asks
      // later.
      isAway = false
      return start()
    },
  }
}

/** For as long as the blocked screen stands. */
export function useForcedUpdateRecheck(channel = resolveUpdateChannelForDevice()): void {
  useEffect(() => {
    let isCurrent = true
    const rechecker = createForcedUpdateRechecker({
      // The undefined values keep the defaults of fetchLatestRelease, among them a timeout of 8 s,
      // shorter than the 10 s given to withTimeout.
      fetchLatest: () => fetchLatestRelease('android', undefined, undefined, channel),
      getCurrentRuntimeVersion: () => scriptUpdates.running.runtimeVersion,
      getCurrentVersion: () => APP_BINARY_VERSION || null,
      onCleared: clearForcedUpdate,
      onStillForced: enterForcedUpdate,
      now: Date.now,
      getRevision: getForcedUpdateRevision,
      getHeldTarget: getForcedUpdateTarget,
      isCurrent: () => isCurrent,
      getAppState: appState.get,
    })
    const timer = setInterval(() => appState.get() === 'active' && rechecker.handleTick(), INTERVAL_MS)
    const stop = appState.subscribe(() => void rechecker.handleAppStateChange(appState.get()))
    return () => {
      isCurrent = false
      clearInterval(timer)
      stop()
    }
  }, [channel])
}
