/*
 * Looks for new scripts and a new package when the app returns from the background, bound to one
 * update channel while a component holds it. The checker gets its clock, requests and handlers as
 * ports and itself remembers just the last start, whether the app was away and whether a check is
 * running. The two checks run side by side, and each turns its own failure into a result, so one
 * cannot spoil the other.
 */
import { useEffect } from 'react'
import { IS_OTA_SELFHOST } from '@/auth/build-config'
import { REVIEW_MODE } from '@/auth/session-realm'
import { appState } from '@/platform/device/app-state'
import { scriptUpdates } from '@/platform/updates/script-updates'
import type { BundleClient } from '@/platform/updates/script-updates-types'
import { runSelfHostedOtaRequest } from './bundles/self-hosted-request'
import { withTimeout } from './bundles/startup-update'
import type { UpdateChannel } from './channels/update-channel'
import { downloadAndroidBundleUpdate, promptBundleUpdate } from './packages/open-update'
import type { BundleUpdateEvaluation } from './packages/release-manifests'
import { canCheckPackages, evaluateRelease, fetchRelease } from './packages/running-app'

type Client = Pick<BundleClient, 'checkForUpdateAsync' | 'fetchUpdateAsync'>
export interface ResumeCheckResult {
  ota: 'skipped' | 'up-to-date' | 'fetched' | 'error'
  bundle: 'skipped' | 'up-to-date' | 'forced' | 'update-available' | 'error'
}

interface ResumeCheckPorts {
  otaEnabled: boolean
  withOtaClient<Result>(operation: (client: Client) => Promise<Result>): Promise<Result>
  bundleCheckEnabled: boolean
  fetchLatest(): Promise<unknown>
  evaluateLatest(latest: unknown): BundleUpdateEvaluation
  onForcedUpdate(evaluation: BundleUpdateEvaluation): void
  onAvailableUpdate(evaluation: BundleUpdateEvaluation): void
  now(): number
  /**
   * Asked again after each wait. Once it is false, an answer that still arrives counts as skipped
   * and reaches no handler.
   */
  isCurrent(): boolean
}

const INTERVAL_MS = 300_000
const REQUEST_MS = 10_000
/**
 * Longer than a request, as it covers the download of the scripts.
 */
const FETCH_MS = 60_000

/** Looks for updates when the user comes back, every five minutes at most. */
export function createResumeUpdateChecker(ports: ResumeCheckPorts, minIntervalMs = INTERVAL_MS) {
  // Counts from creation, so the first check also has to wait: with five minutes, a return at
  // minute 4 does nothing and one at minute 6 looks.
  let lastRun = ports.now()
  let wasAway = false
  let isRunning = false

  async function checkScripts(): Promise<ResumeCheckResult['ota']> {
    if (!ports.otaEnabled) return 'skipped'
    try {
      return await ports.withOtaClient(async (client) => {
        // withOtaClient decides when this runs, so the checker may already be out of date before
        // the first request.
        if (!ports.isCurrent()) return 'skipped'
        const { isAvailable } = await withTimeout(client.checkForUpdateAsync(), REQUEST_MS)
        if (!ports.isCurrent()) return 'skipped'
        if (!isAvailable) return 'up-to-date'
        const { isNew } = await withTimeout(client.fetchUpdateAsync(), FETCH_MS)
        // The fetch is not undone here; just its result is dropped.
        if (!ports.isCurrent()) return 'skipped'
        return isNew ? 'fetched' : 'up-to-date'
      })
    } catch {
      return 'error'
    }
  }
  async function checkPackage(): Promise<ResumeCheckResult['bundle']> {
    if (!ports.bundleCheckEnabled) return 'skipped'
    try {
      const latest = await withTimeout(ports.fetchLatest(), REQUEST_MS)
      if (!ports.isCurrent()) return 'skipped'
      const evaluation = ports.evaluateLatest(latest)
      // Without a target there is nothing to offer, so this counts as up to date even when an
      // update is called for.
      if (!evaluation.needsUpdate || !evaluation.target) return 'up-to-date'
      if (evaluation.forced) {
        ports.onForcedUpdate(evaluation)
        return 'forced'
      }
      ports.onAvailableUpdate(evaluation)
      return 'update-available'
    } catch {
      return 'error'
    }
  }
  return {
    handleAppStateChange(state: string): Promise<ResumeCheckResult> | null {
      // Other states, such as a brief inactive, do not count as having been away.
      if (state === 'background') wasAway = true
      if (state !== 'active' || !wasAway) return null
      // Cleared before the interval is tested, so a return that comes too early uses up its
      // absence and the next check needs another trip to the background.
      wasAway = false
      if (isRunning || ports.now() - lastRun < minIntervalMs) return null
      // Set at the start and not on success, so a failed check also waits the full interval before
      // the next.
      lastRun = ports.now()
      isRunning = true
      return Promise.all([checkScripts(), checkPackage()])
        .then(([ota, bundle]) => ({ ota, bundle }))
        .finally(() => {
          isRunning = false
        })
    },
  }
}

export function useResumeUpdateCheck(channel: UpdateChannel): void {
  // A new channel gets a new checker, whose interval starts afresh.
  useEffect(() => {
    const bundleCheckEnabled = canCheckPackages()
    if (REVIEW_MODE || !(IS_OTA_SELFHOST || bundleCheckEnabled)) return
    let isCurrent = true
    const checker = createResumeUpdateChecker({
      otaEnabled: IS_OTA_SELFHOST && scriptUpdates.isEnabled,
      withOtaClient: (operation) => runSelfHostedOtaRequest(channel, operation),
      bundleCheckEnabled,
      fetchLatest: () => fetchRelease(channel),
      evaluateLatest: evaluateRelease,
      onForcedUpdate: promptBundleUpdate,
      onAvailableUpdate: downloadAndroidBundleUpdate,
      now: Date.now,
      isCurrent: () => isCurrent,
    })
    const stop = appState.subscribe(() => void checker.handleAppStateChange(appState.get()))
    return () => {
      // Makes a check that is still running drop its findings; unsubscribing alone would only
      // prevent new ones.
      isCurrent = false
      stop()
    }
  }, [channel])
}
