/** Phones are in the account's list of devices too, but nobody controls them. */
export function isMobilePlatform(platform: unknown): boolean {
  return platform === 'ios' || platform === 'android'
}
