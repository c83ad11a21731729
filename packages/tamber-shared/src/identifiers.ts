/** Device ids. No ":" and no ".", so that "share:…" and "guest:…" can never be a device. */
export const DEVICE_ID = /^[A-Za-z0-9_-]{1,128}$/
export const IDENTIFIER = /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/
export const KEY_PATTERN = /^[A-Za-z0-9_-]{42}[AEIMQUYcgkosw048]$/
export const INVITATION_TOKEN = /^[A-Za-z0-9_-]{43}$/

function checked(pattern: RegExp, value: unknown): string {
  if (typeof value !== 'string' || !pattern.test(value)) throw new Error('Invalid identifier')
  return value
}
export const sharedTaskDeviceId = (value: unknown) => checked(DEVICE_ID, value)
export const sharedTaskIdentifier = (value: unknown) => checked(IDENTIFIER, value)
export const providerShareIdentifier = sharedTaskIdentifier
