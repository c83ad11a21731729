export function getPreferredLocales(): string[] {
  return ['en']
}

export function getTimeZone(): string {
  return 'UTC'
}
