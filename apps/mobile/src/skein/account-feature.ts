import { isSkeinMediaReference } from 'tamber-shared/skein/media-keys'
import type { AccountFeature } from '@/auth/account-features'
import { clearMobileSkeinDirectories } from '@/device-link/skein/directory-cache'
import { mobileSkeinDeviceRequest } from './device-requests'
import { mobileSkeinMediaRequest } from './media/media-requests'
import { clearSkeinMedia } from './media/media-scope'

export const skeinOfAccount: AccountFeature = {
  clear: [clearSkeinMedia, clearMobileSkeinDirectories],
  peerNetwork: {
    isMediaReference: isSkeinMediaReference,
    requestMedia: mobileSkeinMediaRequest,
    requestDevices: mobileSkeinDeviceRequest,
  },
}
