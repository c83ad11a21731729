/** A session that the phone is creating together with its first message. */
export interface NewSessionCreationTask {
  sessionId: string
  deviceId: string
  deviceName: string
  status: string
  startedAt: number
  readyForEdit?: 'memory' | 'durable'
  returningToEdit?: boolean
  error?: string
}

// The phone does not create sessions yet: there is no task, and nothing to take back from one.

export const getNewSessionCreationTask = (_sessionId: string): NewSessionCreationTask | null => null
/** Marks a failed task as returning to its draft; gives the undo, or null when the task is no such one. */
export const beginNewSessionReturnToEdit = (_sessionId: string): (() => void) | null => null
export const prepareNewSessionCreationForEdit = async (_sessionId: string): Promise<NewSessionCreationTask | null> =>
  null
export const markNewSessionDurableEditReady = (_sessionId: string, _deviceId: string): void => undefined
export const stashNewSessionDraftForEdit = (_task: NewSessionCreationTask): void => undefined
export const mergeNewSessionEditFollowUps = async (
  _sessionId: string,
  _deviceId: string,
  _getToken: () => Promise<string | null>,
): Promise<unknown> => null
export const dismissRecoveredPrecreatedSession = (_session: { sessionId: string; deviceId: string }): void => undefined
