/*
 * Describes the browser as a device: the version comes from the app's config, and the user agent
 * stands in for the system's version.
 */
import Constants from 'expo-constants'
import type { DeviceInfo } from './device-info-types'

export const deviceInfo: DeviceInfo = {
  deviceName: null,
  platform: 'web',
  appVersion: Constants.expoConfig?.version ?? '0.0.0',
  buildNumber: '0',
  osVersion: navigator.userAgent,
  appId: null,
}
