/*
 * Starts native analytics once consent allows it, and sets or clears the user only after a
 * successful start. Callers share the promise in `started`, which keeps its outcome, failures
 * included; a refusal for lack of consent is not kept.
 */
import { asRecord, readText } from '@/lib/read-record'
import { appExtra } from '@/platform/device/app-extra'
import { deviceInfo } from '@/platform/device/device-info'
import { hydrateAnalyticsConsent, isAnalyticsAllowed } from './analytics-consent'
import { clearOxbowUser as clearNativeUser, initializeOxbow, setOxbowUserId } from './oxbow-native'

export type OxbowStart =
  { ok: true } | { ok: false; reason: 'not_consented' | 'native_unavailable' | 'native_error' | 'missing_config' }

/** The analytics service's settings of this build. */
function readConfig() {
  const oxbow = asRecord(asRecord(appExtra.zephyn)?.oxbow)
  const text = (key: string) => readText(oxbow?.[key])?.trim() ?? ''
  return {
    clientId: text('clientId'),
    clientToken: text('clientToken'),
    region: text('region'),
    channel: text('channel'),
  }
}

/** Held for the rest of the process once analytics was tried. */
let started: Promise<OxbowStart> | null = null

export function resolveOxbowChannel(channel?: string, platform: 'android' | 'ios' = 'android'): string {
  // A blank channel counts as none: "  " gives 'NPKG' by default and 'AppStore' for 'ios'.
  return channel?.trim() || (platform === 'ios' ? 'AppStore' : 'NPKG')
}

export function resolveOxbowRegion(region?: string): 'cn' | 'global' {
  // " Global " gives 'global'; anything else, also a missing region, gives 'cn'.
  return region?.trim().toLowerCase() === 'global' ? 'global' : 'cn'
}

export function getMobileOxbowVersion(): string {
  return deviceInfo.appVersion || '0.0.0'
}

/** Starts analytics when the user has consented; without consent a later call tries again. */
export async function initMobileOxbow(): Promise<OxbowStart> {
  if (started) return started
  await hydrateAnalyticsConsent()
  // `started` is looked at again because another call may have set it during the wait. From here
  // to the assignment nothing is awaited, so concurrent calls cannot start twice.
  if (!started && !isAnalyticsAllowed()) return { ok: false, reason: 'not_consented' }
  started ??= start()
  return started
}

async function start(): Promise<OxbowStart> {
  const { clientId, clientToken, region, channel } = readConfig()
  if (!clientId || !clientToken) return { ok: false, reason: 'missing_config' }
  const properties = { zqt_surface: 'mobile', zqt_platform: 'android', zqt_app_version: getMobileOxbowVersion() }
  try {
    const isAvailable = await initializeOxbow({
      clientId,
      clientToken,
      region: resolveOxbowRegion(region),
      channel: resolveOxbowChannel(channel),
      properties,
    })
    return isAvailable ? { ok: true } : { ok: false, reason: 'native_unavailable' }
  } catch {
    return { ok: false, reason: 'native_error' }
  }
}

export async function setOxbowUser(userId: string): Promise<void> {
  await hydrateAnalyticsConsent()
  // Consent is asked for separately, since `started` stays successful after consent is withdrawn.
  // A failure to set the user is swallowed.
  if (isAnalyticsAllowed() && (await initMobileOxbow()).ok) await setOxbowUserId(userId).catch(() => undefined)
}

export async function clearOxbowUser(): Promise<void> {
  // Waits for a start under way but never begins one. Consent is not asked for, so the user can
  // still be cleared after it was withdrawn.
  if ((await started)?.ok) await clearNativeUser().catch(() => undefined)
}

export const stopMobileOxbowReporting = clearOxbowUser
