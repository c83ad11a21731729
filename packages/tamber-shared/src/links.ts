export const SHARE_INTAKE_PATH = '/incoming-share'
export const SESSION_LINK_DEVICE_KEY = 'device'

/** The device named in a link knows best; the same id may be listed by several computers. */
export function resolveSessionLinkDeviceId(ids: {
  linkedDeviceId?: string
  listedDeviceId?: string
  currentDeviceId?: string
}) {
  return ids.linkedDeviceId ?? ids.listedDeviceId ?? ids.currentDeviceId
}
