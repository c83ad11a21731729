import type { Localizer } from './presentation-localizer'

export type PresentationLocalizer = Pick<Localizer, 'translate'>

/** The localized text, or the one that the caller brings along. */
export function presentationText(
  localizer: PresentationLocalizer | undefined,
  key: string,
  fallback: string,
  values?: Record<string, unknown>,
): string {
  return localizer?.translate(key, fallback, values) ?? fallback
}
