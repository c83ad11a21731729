/*
 * Passes each call straight to Expo's store; `thisDeviceOnly` limits an item to this device while
 * it is unlocked, otherwise Expo's defaults apply.
 */
import * as ExpoSecureStore from 'expo-secure-store'
import type { SecureStore } from './secure-store-types'

export const secureStore: SecureStore = {
  getItem: (key) => ExpoSecureStore.getItemAsync(key),
  setItem: (key, value, options) =>
    ExpoSecureStore.setItemAsync(
      key,
      value,
      options?.thisDeviceOnly ? { keychainAccessible: ExpoSecureStore.WHEN_UNLOCKED_THIS_DEVICE_ONLY } : {},
    ),
  removeItem: (key) => ExpoSecureStore.deleteItemAsync(key),
}
