import { getLocales } from 'expo-localization'

/** The user's languages as BCP 47 tags, the preferred one first. */
export function getPreferredLocales(): string[] {
  return getLocales().map((locale) => locale.languageTag)
}
