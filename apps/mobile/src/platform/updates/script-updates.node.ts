/*
 * Answers as an update client from one shared, mutable object: a test swaps its functions to
 * choose the outcome, then reads the reload count and the last headers from it.
 */
import type { BundleCheck, BundleFetch, ScriptUpdates } from './script-updates-types'

/** The update module that tests play. */
export const testScriptUpdates = {
  check: async (): Promise<BundleCheck> => ({ isAvailable: false }),
  fetch: async (): Promise<BundleFetch> => ({ isNew: false }),
  reloads: 0,
  headers: {} as Record<string, string>,
}

export const scriptUpdates: ScriptUpdates = {
  isEnabled: true,
  running: {
    updateId: 'running-update',
    createdAt: null,
    channel: '',
    runtimeVersion: '1.0.0',
    isEmbeddedLaunch: true,
    isEmergencyLaunch: false,
    emergencyLaunchReason: null,
  },
  // Looked up at each call, so a function that a test assigns later still takes effect.
  checkForUpdateAsync: () => testScriptUpdates.check(),
  fetchUpdateAsync: () => testScriptUpdates.fetch(),
  async reloadAsync() {
    testScriptUpdates.reloads += 1
  },
  setRequestHeaders(headers) {
    // Replaces the whole record: headers of an earlier call do not linger.
    testScriptUpdates.headers = headers
  },
}
