/*
 * Describes the running scripts for the settings: as a list of rows, and as one short word. Both
 * read the same RunningBundle and shorten its update id in the same way. Missing or blank values
 * become a dash in the rows, while the short form falls back to a translated word.
 */
import { i18n } from '@/i18n/i18n'
import type { RunningBundle } from '@/platform/updates/script-updates-types'
import type { MobileSettingsRow } from '../../overview/settings-overview'

/** Changed by hand where somebody must see which scripts run. */
export const OTA_VERIFY_MARKER = 'ota-check-20260707-2'
const NONE = '—'

const text = (key: string) => i18n.t(`settings.updateInfo.${key}`)
/**
 * At most eight characters; a missing id gives an empty string, which both callers replace.
 */
const shortId = ({ updateId }: RunningBundle) => updateId?.trim().slice(0, 8) ?? ''

function localMinute(date: Date): string {
  const two = (value: number) => String(value).padStart(2, '0')
  // getMonth counts from 0, so January gives 0 + 1 and is padded to '01'.
  const day = [date.getFullYear(), two(date.getMonth() + 1), two(date.getDate())].join('-')
  return `${day} ${two(date.getHours())}:${two(date.getMinutes())}`
}

function sourceOf({ isEmbeddedLaunch, isEmergencyLaunch }: RunningBundle): string {
  // Embedded scripts win over the emergency flag, which is only looked at for others.
  if (isEmbeddedLaunch) return text('sourceEmbedded')
  return text(isEmergencyLaunch ? 'sourceEmergencyFallback' : 'sourceOta')
}

/** Which scripts run, and where they came from. */
export function buildMobileUpdateInfoRows(running: RunningBundle): MobileSettingsRow[] {
  // The || also replaces a value that is empty after trimming, which ?? would let through.
  const row = (id: string, key: string, value: string | null | undefined) => ({
    id,
    label: text(key),
    value: value?.trim() || NONE,
  })
  return [
    row('source', 'source', sourceOf(running)),
    row('updateId', 'updateId', shortId(running)),
    row('updatedAt', 'updatedAt', running.createdAt && localMinute(running.createdAt)),
    row('channel', 'channel', running.channel),
    row('runtimeVersion', 'runtime', running.runtimeVersion),
    row('otaMarker', 'otaMarker', OTA_VERIFY_MARKER),
    ...(running.isEmergencyLaunch
      ? [row('emergencyLaunch', 'emergencyLaunch', running.emergencyLaunchReason?.trim() || text('emergencyLaunchYes'))]
      : []),
  ]
}

/** One word for the scripts that run. */
export function currentMobileOtaVersion(running: RunningBundle): string {
  // The order matters: embedded scripts are named as such even if they have an id.
  if (running.isEmbeddedLaunch) return text('embedded')
  return shortId(running) || text(running.isEmergencyLaunch ? 'embeddedFallback' : 'unknown')
}
