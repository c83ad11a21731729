/*
 * Picks the text to show: a fitting translation if a fallback exists too, else the plain string or
 * the fallback, else an empty string.
 */
import { CLASSICAL_LOCALE_BASE, isClassicalLocale } from '@/i18n/locales'
import { asRecord, own, readName, readText } from '@/lib/read-record'

/** A text that a computer sends in the languages it has. */
export type RemoteText = string | { fallback: string; translations?: Record<string, string> }

export function resolveRemoteText(value: unknown, locale?: string): string {
  const record = asRecord(value)
  const translations = asRecord(record?.translations) ?? {}
  // For 'de-AT' this tries 'de-AT', then 'de'; a classical locale's base comes in between.
  const tags = locale ? [locale, isClassicalLocale(locale) && CLASSICAL_LOCALE_BASE[locale], locale.split('-')[0]] : []
  for (const tag of tags) {
    const text = tag ? readName(own(translations, tag)) : null
    if (text && readText(record?.fallback) !== null) return text
  }
  return readText(value) ?? readText(record?.fallback) ?? ''
}
