export interface DeviceInfo {
  /** The name that the user or the maker gave the device, or null. */
  deviceName: string | null
  platform: 'android' | 'web'
  appVersion: string
  buildNumber: string
  osVersion: string
  /** The package name; null in a browser. */
  appId: string | null
}
