import { keyValueStore } from '@/platform/storage/key-value-store'
import { isSupportedLocale, type LocalePreference } from './locales'

const KEY = 'zqt-tamber.mobile.language-preference.v1'

export async function readLanguagePreference(): Promise<LocalePreference> {
  const stored = await keyValueStore.getItem(KEY).catch(() => null)
  return isSupportedLocale(stored) ? stored : 'system'
}

/** A choice that cannot be stored stays in force until the app ends. */
export async function saveLanguagePreference(preference: LocalePreference): Promise<void> {
  const write = preference === 'system' ? keyValueStore.removeItem(KEY) : keyValueStore.setItem(KEY, preference)
  await write.catch(() => undefined)
}
