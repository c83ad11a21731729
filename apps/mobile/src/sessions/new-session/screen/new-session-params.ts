/** What the route `sessions/new` may be opened with. */
export interface NewSessionParams extends Record<string, string | undefined> {
  deviceId?: string
  deviceName?: string
  /** The folder of the project in which the task is to begin. */
  workingDir?: string
  /** A ready-made first task, by its id. */
  suggestion?: string
  /** A text to begin with. */
  draft?: string
  /** The failed creation whose text comes back. */
  recoverySessionId?: string
}
