import { isSkeinMediaReference } from 'tamber-shared/skein/media-keys'
import type { AccountFeature } from '@/auth/account-features'
import { mobileSkeinDeviceRequest } from './device-requests'
import { mobileSkeinMediaRequest } from './media/media-requests'
import { clearSkeinMedia } from './media/media-scope'

export const skeinOfAccount: AccountFeature = {
  clear: [clearSkeinMedia],
  peerNetwork: {
    isMediaReference: isSkeinMediaReference,
    requestMedia: mobileSkeinMediaRequest,
    requestDevices: mobileSkeinDeviceRequest,
  },
}
