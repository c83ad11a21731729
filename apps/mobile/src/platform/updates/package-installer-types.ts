/** Hands application packages to the system. */
export interface PackageInstaller {
  isSupported(): boolean
  /** The user allows this app to install others. */
  hasPermission(): Promise<boolean>
  /** Opens the system's settings for it. */
  requestPermission(): Promise<unknown>
  /** Fails unless the file is exactly this package. */
  verify?(path: string, sha256: string, size: number, buildNumber: number): Promise<void>
  install(path: string, installArgument: string): Promise<void>
  /** The store that has installed this app, or null. */
  installerPackageName?(): string | null
}
