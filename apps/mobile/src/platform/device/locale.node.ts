/**
 * Gives English as the only language, whatever the machine is set to.
 */
export function getPreferredLocales(): string[] {
  return ['en']
}
