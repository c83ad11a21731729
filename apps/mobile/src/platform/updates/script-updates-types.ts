/** The scripts that run now: those that came with the app, or an update of them. */
export interface RunningBundle {
  updateId: string | null
  createdAt: Date | null
  channel: string | null
  runtimeVersion: string | null
  isEmbeddedLaunch: boolean
  /** The chosen update could not be started: an older one runs instead. */
  isEmergencyLaunch: boolean
  emergencyLaunchReason: string | null
}

interface OfferedBundle {
  manifest?: { id?: string }
}
export type BundleCheck = OfferedBundle & { isAvailable: boolean }
export type BundleFetch = OfferedBundle & { isNew: boolean }

export interface BundleClient {
  checkForUpdateAsync(): Promise<BundleCheck>
  fetchUpdateAsync(): Promise<BundleFetch>
  /** Starts the app anew, with the newest scripts that it has. */
  reloadAsync(): Promise<void>
}

/** New scripts without a new package. */
export interface ScriptUpdates extends BundleClient {
  readonly isEnabled: boolean
  readonly running: RunningBundle
  /** For all requests until it is called again, also after a restart. Only headers that the build names. */
  setRequestHeaders(headers: Record<string, string>): void
}
