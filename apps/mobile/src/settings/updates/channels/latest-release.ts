import { OTA_SERVER_BASE_URL } from '@/auth/session-realm'
import { i18n } from '@/i18n/i18n'
import { httpRequest } from '@/platform/network/http'
import type { UpdateChannel } from './update-channel'

const TIMEOUT_MS = 8_000

/** The newest release of a channel, as the update service describes it; null when there is none. */
export async function fetchLatestRelease(
  platform = 'ios',
  timeoutMs = TIMEOUT_MS,
  baseUrl = OTA_SERVER_BASE_URL,
  channel: UpdateChannel = 'release',
): Promise<unknown> {
  if (!baseUrl) return null
  const named = channel === 'release' ? '' : `&channel=${channel}`
  const url = `${baseUrl}/latest?platform=${encodeURIComponent(platform)}${named}&t=${Date.now()}`
  const response = await httpRequest(url, {
    headers: { accept: 'application/json', 'cache-control': 'no-cache' },
    timeoutMs,
  })
  if (response.status === 404) return null
  if (!response.ok) throw new Error(i18n.t('update.latestRequestFailed', { status: response.status }))
  return response.json()
}

/** Whether there is anything to get on the beta channel. */
export const probeBetaChannel = (platform = 'ios', timeoutMs = TIMEOUT_MS, baseUrl = OTA_SERVER_BASE_URL) =>
  fetchLatestRelease(platform, timeoutMs, baseUrl, 'beta').then(
    (release) => release !== null,
    () => false,
  )
