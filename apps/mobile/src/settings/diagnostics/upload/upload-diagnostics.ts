/*
 * Runs one diagnostics upload with the app's real device, network and consent functions filled in.
 * The target text is fixed when the module loads: the build's setting first, then a sandbox target
 * if the service is on loopback, otherwise empty. `diagnosticUploadConfigured` parses that same
 * text, so it answers no exactly where an upload would end as `unavailable` for want of a target.
 */
import { isLoopbackUrl } from 'tamber-shared/secure-url'
import { APP_BINARY_VERSION, AUTH_REGION } from '@/auth/build-config'
import { serviceOrigin } from '@/platform/device/app-address'
import { randomBytes } from '@/platform/device/crypto'
import { deviceInfo } from '@/platform/device/device-info'
import { httpRequest } from '@/platform/network/http'
import { hydratePrivacyConsent } from '../../privacy/privacy-consent'
import { diagnosticSnapshot } from '../local-diagnostics'
import { type DiagnosticUploadResult, uploadDiagnosticSnapshot } from './upload-snapshot'
import { parseDiagnosticUploadTarget } from './upload-target'

const isOnThisMachine = isLoopbackUrl(serviceOrigin)
/** JSON text with `region`, `project`, `logstore` and `endpointHost`; the build's setting names it. */
const RAW_TARGET =
  process.env.EXPO_PUBLIC_DIAGNOSTIC_UPLOAD_TARGET ||
  // The sandbox has a log service of its own.
  (isOnThisMachine
    ? `{"region":"${AUTH_REGION}","project":"sandbox","logstore":"mobile","endpointHost":"local.log.aliyuncs.com"}`
    : '')

let isUploading = false

export const diagnosticUploadConfigured = (): boolean => parseDiagnosticUploadTarget(RAW_TARGET, AUTH_REGION) !== null

/** One upload at a time; a second call meanwhile has failed at once. */
export async function uploadMobileDiagnostics(): Promise<DiagnosticUploadResult> {
  if (isUploading) return { kind: 'failed' }
  isUploading = true
  try {
    // The `await` keeps the flag up until the upload has settled; returning the bare promise would
    // run `finally` at once and let a second upload in.
    return await uploadDiagnosticSnapshot({
      rawTarget: RAW_TARGET,
      region: AUTH_REGION,
      consent: hydratePrivacyConsent,
      snapshot: diagnosticSnapshot,
      randomBytes,
      fetch: (url, { signal, ...init }) =>
        httpRequest(isOnThisMachine ? serviceOrigin + new URL(url).pathname : url, {
          ...(init as { method: string; headers: Record<string, string>; body: string; redirect: RequestRedirect }),
          signal,
        }),
      appVersion: APP_BINARY_VERSION,
      platform: 'android',
      osVersion: deviceInfo.osVersion,
    })
  } finally {
    isUploading = false
  }
}
