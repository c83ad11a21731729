/*
 * Runs the update check that a user starts by hand and turns its outcome into a phase and a
 * message. A package check comes first if one is given, and can end the run; otherwise the scripts
 * are checked, fetched and started through a client that the caller provides. Errors from these
 * steps become results, so the caller needs no error handling for them. The phase drives the
 * button and the message explains the result.
 */
import { errorMessage } from '@/lib/coded-error'
import type { BundleClient } from '@/platform/updates/script-updates-types'

export type ManualUpdateCheckResult =
  | { kind: 'bundle-update-available' | 'up-to-date' | 'ota-unavailable' | 'reloading' | 'restart-required' | 'busy' }
  | { kind: 'error'; reason: 'bundle-check' | 'ota-check'; detail?: string }
export type ManualUpdatePhase = 'idle' | 'checking' | 'downloading' | 'uptodate' | 'error'

interface CheckOptions {
  /**
   * Left out where packages can't be checked. Answers other than 'update-available', 'error' and
   * 'busy' let the run go on to the scripts.
   */
  checkBundleUpdate?: () => Promise<string>
  otaEnabled: boolean
  isConsented?: () => boolean
  withOtaClient: <Result>(operation: (client: BundleClient) => Promise<Result>) => Promise<Result>
  isEmergencyLaunch: () => boolean
  onPhase: (phase: 'checking' | 'downloading') => void
}

/** Looks for a new package, then for new scripts, and starts those. Every failure is a result. */
export async function runManualUpdateCheck(options: CheckOptions): Promise<ManualUpdateCheckResult> {
  const { checkBundleUpdate, otaEnabled, isConsented = () => true, onPhase } = options
  onPhase('checking')
  if (checkBundleUpdate) {
    const answer = await checkBundleUpdate().catch(() => 'error')
    if (answer === 'update-available') return { kind: 'bundle-update-available' }
    if (answer === 'error') return { kind: 'error', reason: 'bundle-check' }
    if (answer === 'busy') return { kind: 'busy' }
  }
  if (!otaEnabled || !isConsented()) return { kind: 'ota-unavailable' }
  // Lives outside the try so that the catch can tell a failed start from a failed check or
  // download.
  let hasNew = false
  try {
    return await options.withOtaClient(async (client): Promise<ManualUpdateCheckResult> => {
      if (!(await client.checkForUpdateAsync()).isAvailable) return { kind: 'up-to-date' }
      // Consent may have been taken back while the check was waiting, so it is asked for again
      // before anything is downloaded.
      if (!isConsented()) return { kind: 'ota-unavailable' }
      onPhase('downloading')
      hasNew = (await client.fetchUpdateAsync()).isNew
      if (!hasNew) return { kind: 'up-to-date' }
      await client.reloadAsync()
      return { kind: 'reloading' }
    })
  } catch (error) {
    // The new scripts are already fetched here and only the reload failed; after an emergency
    // launch the user is asked to restart.
    if (hasNew && options.isEmergencyLaunch()) return { kind: 'restart-required' }
    const detail = errorMessage(error).trim()
    // An empty detail is left out, and the message without a detail is used.
    return { kind: 'error', reason: 'ota-check', ...(detail && { detail }) }
  }
}

export const phaseAfter = ({ kind }: ManualUpdateCheckResult): ManualUpdatePhase => {
  if (kind === 'error') return 'error'
  // The app is about to restart, so the button stays busy until then.
  if (kind === 'reloading') return 'downloading'
  // 'ota-unavailable' and 'restart-required' end as 'uptodate' too; the message tells them apart.
  return kind === 'bundle-update-available' || kind === 'busy' ? 'idle' : 'uptodate'
}

interface MessageContext {
  isTestFlightBuild: boolean
  isGooglePlayInstallation: boolean
  t: (key: string, values?: Record<string, unknown>) => string
}

/** What to tell of a result; null where there is nothing to say. */
export function manualUpdateCheckMessage(
  result: ManualUpdateCheckResult,
  { isTestFlightBuild, isGooglePlayInstallation, t }: MessageContext,
): string | null {
  const text = (key: string, values?: Record<string, unknown>) => t(`settings.version.${key}`, values)
  /** Stores bring packages by themselves: there only the contents are spoken of. */
  const byStore = (other: string, ending: string) => {
    // TestFlight is asked first. For 'up-to-date' the key ends in testFlightNoContentUpdate,
    // googlePlayNoContentUpdate or, without a store, upToDate.
    if (isTestFlightBuild) return text(`testFlight${ending}`)
    return text(isGooglePlayInstallation ? `googlePlay${ending}` : other)
  }
  switch (result.kind) {
    case 'bundle-update-available':
      return text('bundleUpdateFound')
    case 'up-to-date':
      return byStore('upToDate', 'NoContentUpdate')
    case 'ota-unavailable':
      return byStore('bundleUpToDateNoOta', 'ContentUpdateUnavailable')
    case 'reloading':
      return text('downloadedRestarting')
    case 'restart-required':
      return text('downloadedRestartRequired')
    case 'busy':
      return null
    case 'error':
      if (result.reason === 'bundle-check') return text('bundleCheckFailed')
      return result.detail ? text('checkFailedDetail', { detail: result.detail }) : text('checkFailed')
  }
}
