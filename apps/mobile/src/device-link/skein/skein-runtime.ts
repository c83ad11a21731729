import type { DeviceLinkSocket } from '../client/client-types'

export interface MobileSkeinSocketRequest {
  deviceId: string
  deviceName: string
  getAccessToken: () => Promise<string | null>
}

/** The peer network needs a native engine that this app does not bring yet. */
export const isMobileSkeinActive = (): boolean => false
export const openMobileSkeinSocket = async (_request: MobileSkeinSocketRequest): Promise<DeviceLinkSocket | null> =>
  null
export const loadExistingMobileSkeinModeIdentity = async (_deviceId: string): Promise<void> => {}
