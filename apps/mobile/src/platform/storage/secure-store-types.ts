/** Texts that nobody but this app may read. */
export interface SecureStore {
  getItem(key: string): Promise<string | null>
  /** `thisDeviceOnly`: readable only while the device is unlocked, and never part of a backup. */
  setItem(key: string, value: string, options?: { thisDeviceOnly?: boolean }): Promise<void>
  removeItem(key: string): Promise<void>
}
