/*
 * Decides whether the running app may ask for a newer package, fetches the announced release and
 * compares it with what is installed. The edition picks both the source and the comparison, so
 * what fetchRelease brings belongs in evaluateRelease of the same build. The answer travels as
 * unknown, and making sense of its shape is left to the evaluators.
 */
import { APP_BINARY_VERSION, IS_OTA_SELFHOST } from '@/auth/build-config'
import { IS_TESTFLIGHT_BUILD, REVIEW_MODE } from '@/auth/session-realm'
import { withDeadline } from '@/lib/abort'
import { deviceInfo } from '@/platform/device/device-info'
import { httpRequest } from '@/platform/network/http'
import { isGooglePlayInstallation } from '@/platform/updates/package-installer'
import { scriptUpdates } from '@/platform/updates/script-updates'
import { IS_QUENMAR_BUILD, QUENMAR_ANDROID_MANIFEST_URL } from '@/theme/edition'
import { fetchLatestRelease } from '../channels/latest-release'
import type { UpdateChannel } from '../channels/update-channel'
import {
  type BundleUpdateEvaluation,
  evaluateBundleUpdate,
  evaluateQuenmarAndroidRelease,
  shouldCheckBundleUpdate,
} from './release-manifests'

const TIMEOUT_MS = 8_000

/** The edition looks where its packages are announced; without such a place there is nothing to ask. */
export const canCheckPackages = (): boolean =>
  (!IS_QUENMAR_BUILD || (QUENMAR_ANDROID_MANIFEST_URL !== '' && deviceInfo.platform === 'android')) &&
  shouldCheckBundleUpdate({
    isSelfHosted: IS_OTA_SELFHOST || IS_QUENMAR_BUILD,
    isReviewMode: REVIEW_MODE,
    isTestFlightBuild: IS_TESTFLIGHT_BUILD,
    isGooglePlayInstallation: isGooglePlayInstallation(),
  })

export async function fetchQuenmarAndroidRelease(): Promise<unknown> {
  // The changing query value and the no-cache header keep a stored copy of the manifest from
  // answering for the present one. As ?t= is simply appended, the address must not carry a query
  // of its own.
  const response = await httpRequest(`${QUENMAR_ANDROID_MANIFEST_URL}?t=${Date.now()}`, {
    headers: { accept: 'application/json', 'cache-control': 'no-cache' },
    timeoutMs: TIMEOUT_MS,
  })
  // A bad status becomes a rejection, so that callers report a failed check instead of evaluating
  // an error body.
  if (!response.ok) throw new Error(`Quenmar release request failed: ${response.status}`)
  return response.json()
}

/** An answer that stops half-way must not keep the next check waiting for ever. */
export const fetchRelease = (channel: UpdateChannel): Promise<unknown> =>
  withDeadline(
    IS_QUENMAR_BUILD ? fetchQuenmarAndroidRelease() : fetchLatestRelease('android', undefined, undefined, channel),
    TIMEOUT_MS,
  )

export function evaluateRelease(release: unknown): BundleUpdateEvaluation {
  const { appVersion: version, buildNumber, appId } = deviceInfo
  if (IS_QUENMAR_BUILD)
    return evaluateQuenmarAndroidRelease(release, { version, buildNumber, appId }, QUENMAR_ANDROID_MANIFEST_URL)
  const { runtimeVersion } = scriptUpdates.running
  // An empty binary version is passed on as null, so the evaluator gets "unknown" rather than a
  // text to compare.
  return evaluateBundleUpdate({
    currentRuntimeVersion: runtimeVersion,
    currentVersion: APP_BINARY_VERSION || null,
    latest: release,
  })
}
