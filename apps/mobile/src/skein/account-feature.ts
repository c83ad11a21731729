/*
 * Gives the account its skein part: what to clear, how to recognise a media reference, and who
 * answers media and device requests. Both request handlers load their module on the first call and
 * pass the arguments on unchanged.
 */
import { isSkeinMediaReference } from 'tamber-shared/skein/media-keys'
import type { AccountFeature } from '@/auth/account-features'
import { clearMobileSkeinDirectories } from '@/device-link/skein/directory-cache'
import { clearSkeinMedia } from './media/media-scope'

export const skeinOfAccount: AccountFeature = {
  clear: [clearSkeinMedia, clearMobileSkeinDirectories],
  peerNetwork: {
    isMediaReference: isSkeinMediaReference,
    requestMedia: async (...request) => (await import('./media/media-requests')).mobileSkeinMediaRequest(...request),
    requestDevices: async (...request) => (await import('./device-requests')).mobileSkeinDeviceRequest(...request),
  },
}
