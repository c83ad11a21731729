/*
 * Gives fixed device facts, so that each run sees the same values.
 */
import type { DeviceInfo } from './device-info-types'

export const deviceInfo: DeviceInfo = {
  deviceName: 'Test phone',
  platform: 'android',
  appVersion: '1.0.0',
  buildNumber: '1',
  osVersion: '15',
  appId: 'com.zq.zirarivo',
}
