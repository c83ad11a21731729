/*
 * Reads the phone's facts from Expo once, when the module loads, and fills gaps in the versions.
 * The name falls back to the model, which may be null, too.
 */
import { applicationId, nativeApplicationVersion, nativeBuildVersion } from 'expo-application'
import { deviceName, modelName, osVersion } from 'expo-device'
import type { DeviceInfo } from './device-info-types'

export const deviceInfo: DeviceInfo = {
  deviceName: deviceName ?? modelName,
  platform: 'android',
  appVersion: nativeApplicationVersion ?? '0.0.0',
  buildNumber: nativeBuildVersion ?? '0',
  osVersion: osVersion ?? '',
  appId: applicationId,
}
