import { type Localizer, mobilePresentationLocalizer } from '@/i18n/presentation-localizer'

/** Builders of display records take one as their last argument; null gives the fallback texts. */
export type TextSource = Localizer | null

export function presentationText(
  localizer: TextSource | undefined,
  key: string,
  fallback: string,
  values?: Record<string, unknown>,
): string {
  return localizer?.translate(key, fallback, values) || fallback
}

export const presentationDate = (localizer: TextSource | undefined, date: Date): string =>
  localizer ? localizer.formatDate(date) : date.toLocaleDateString()

export const presentationTime = (localizer: TextSource | undefined, date: Date): string =>
  localizer ? localizer.formatTime(date) : date.toLocaleTimeString(undefined, { hour: '2-digit', minute: '2-digit' })

export const appTexts: TextSource = mobilePresentationLocalizer

/** The parts of a line that say something. */
export const joinParts = (parts: readonly (string | null | undefined | false)[]): string =>
  parts.filter(Boolean).join(' · ')
