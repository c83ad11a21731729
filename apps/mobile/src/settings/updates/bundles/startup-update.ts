/*
 * Holds the two ways to newer scripts: a short one at the start, which reloads into what it
 * fetched, and a patient one after an emergency launch, which only fetches. Both check, fetch and
 * ask the reload guard before and after the download, and both turn errors into an outcome.
 * Storage, update module and guard come in as ports.
 */
import { withDeadline } from '@/lib/abort'
import type { BundleClient } from '@/platform/updates/script-updates-types'

export type StartupOtaOutcome =
  'skipped' | 'emergency-launch' | 'up-to-date' | 'already-running' | 'reload-blocked' | 'reloading' | 'error'
export type EmergencyOtaRecovery = 'up-to-date' | 'unknown-id' | 'known-bad' | 'fetched' | 'error'

export interface StartupOtaPorts extends BundleClient {
  enabled: boolean
  isEmergencyLaunch(): boolean
  currentUpdateId(): string | null
  isReloadBlocked(updateId: string): Promise<boolean>
  recordReload(updateId: string): Promise<void>
}
interface Limits {
  checkTimeoutMs?: number
  fetchTimeoutMs?: number
}

/**
 * The app waits for the startup check and fetch, at most about 10.5 seconds for the two together.
 * The recovery runs beside the app and has a minute for its fetch.
 */
const CHECK_MS = 2_500
const STARTUP_FETCH_MS = 8_000
const RECOVERY_FETCH_MS = 60_000

export const withTimeout = <Result>(work: Promise<Result>, ms: number): Promise<Result> =>
  withDeadline(work, ms, undefined, () => new Error(`startup-ota-timeout(${ms}ms)`))

/** One short chance for newer scripts before the app goes on with those that it has. Never fails. */
export async function runStartupOtaUpdate(ports: StartupOtaPorts, limits: Limits = {}): Promise<StartupOtaOutcome> {
  const { checkTimeoutMs = CHECK_MS, fetchTimeoutMs = STARTUP_FETCH_MS } = limits
  if (!ports.enabled) return 'skipped'
  if (ports.isEmergencyLaunch()) return 'emergency-launch'
  // Gives the reason not to start an update, or null. A missing id can't be compared with anything
  // and so raises no objection.
  const objection = async (id: string | undefined): Promise<StartupOtaOutcome | null> => {
    if (!id) return null
    if (id === ports.currentUpdateId()) return 'already-running'
    return (await ports.isReloadBlocked(id)) ? 'reload-blocked' : null
  }
  try {
    const check = await withTimeout(ports.checkForUpdateAsync(), checkTimeoutMs)
    if (!check.isAvailable) return 'up-to-date'
    const offered = await objection(check.manifest?.id)
    if (offered) return offered
    const fetched = await withTimeout(ports.fetchUpdateAsync(), fetchTimeoutMs)
    if (!fetched.isNew) return 'up-to-date'
    // The fetch may bring another update than the check announced, so the same questions are asked
    // about what really came.
    const id = fetched.manifest?.id
    const brought = await objection(id)
    if (brought) return brought
    // Has to come before the reload, which ends these scripts. If recording fails, the outcome is
    // 'error' and there is no reload, so a reload of a known id is never left uncounted.
    if (id) await ports.recordReload(id)
    await ports.reloadAsync()
    return 'reloading'
  } catch {
    return 'error'
  }
}

/** After the chosen scripts could not be started: fetches others for the next start. Never fails. */
export async function runEmergencyOtaRecovery(
  ports: StartupOtaPorts,
  { checkTimeoutMs = CHECK_MS, fetchTimeoutMs = RECOVERY_FETCH_MS }: Limits = {},
): Promise<EmergencyOtaRecovery> {
  try {
    const check = await withTimeout(ports.checkForUpdateAsync(), checkTimeoutMs)
    if (!check.isAvailable) return 'up-to-date'
    const offered = check.manifest?.id
    // Without an id the guard can't tell whether these are the scripts that have just failed, so
    // they are not fetched.
    if (!offered) return 'unknown-id'
    if (await ports.isReloadBlocked(offered)) return 'known-bad'
    const fetched = await withTimeout(ports.fetchUpdateAsync(), fetchTimeoutMs)
    if (!fetched.isNew) return 'up-to-date'
    const id = fetched.manifest?.id ?? offered
    if (await ports.isReloadBlocked(id)) return 'known-bad'
    // The next start will run these scripts, so it is counted now as an attempt. A failed write is
    // ignored, since the download is already there.
    await ports.recordReload(id).catch(() => undefined)
    return 'fetched'
  } catch {
    return 'error'
  }
}
