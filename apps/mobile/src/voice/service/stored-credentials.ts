/*
 * Deletes stored voice credentials, one entry per known host plus a few fixed keys.
 */
import { parseJson } from '@/lib/read-record'
import { secureStore } from '@/platform/storage/secure-store'
import { listMobileVoiceHistoryHosts, storageKeyForHostDevice } from '../history/voice-history'

const PREFIX = 'zqt.mobileVoiceCredential.v1'
const HOSTS_KEY = `${PREFIX}.hosts`
const LEGACY_KEYS = ['zqt.mobileVoiceServiceMode.v1', 'zqt.mobileVoiceLiteLlmSettings.v1']

async function readHosts(): Promise<string[]> {
  const hosts = parseJson((await secureStore.getItem(HOSTS_KEY)) ?? 'null')
  // A missing or malformed list counts as empty, and blank or non-string entries are dropped.
  return Array.isArray(hosts) ? hosts.flatMap((host) => (typeof host === 'string' ? host.trim() || [] : [])) : []
}

/** Earlier versions kept keys of voice services on the phone. None is needed any more, so none may lie there. */
export async function clearAllMobileVoiceCredentials(): Promise<void> {
  const remove = (key: string) => secureStore.removeItem(key).catch(() => undefined)
  // Either source may fail without stopping the other; the set removes hosts found in both.
  const known = await Promise.all([readHosts().catch(() => []), listMobileVoiceHistoryHosts().catch(() => [])])
  const hosts = [...new Set(known.flat())]
  await Promise.all(hosts.map((host) => remove(storageKeyForHostDevice(host, PREFIX))))
  // The host list goes after the entries it leads to, so an interrupted run can find them again.
  for (const key of [HOSTS_KEY, ...LEGACY_KEYS]) await remove(key)
}
