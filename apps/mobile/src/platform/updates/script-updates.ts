/*
 * Fits the Expo updates module to the app's own interface. What runs now is read once, when this
 * module loads; the methods call the library each time.
 */
import * as Updates from 'expo-updates'
import type { ScriptUpdates } from './script-updates-types'

export const scriptUpdates: ScriptUpdates = {
  isEnabled: Updates.isEnabled,
  running: {
    updateId: Updates.updateId,
    createdAt: Updates.createdAt,
    channel: Updates.channel,
    runtimeVersion: Updates.runtimeVersion,
    isEmbeddedLaunch: Updates.isEmbeddedLaunch,
    isEmergencyLaunch: Updates.isEmergencyLaunch,
    emergencyLaunchReason: Updates.emergencyLaunchReason,
  },
  checkForUpdateAsync: async () => {
    // Passes on just the fields that the interface names; a rejected call rejects here too, as
    // nothing catches it.
    const { isAvailable, manifest } = await Updates.checkForUpdateAsync()
    return { isAvailable, manifest }
  },
  fetchUpdateAsync: async () => {
    const { isNew, manifest } = await Updates.fetchUpdateAsync()
    return { isNew, manifest }
  },
  reloadAsync: () => Updates.reloadAsync(),
  setRequestHeaders: (headers) => Updates.setUpdateRequestHeadersOverride(headers),
}
