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

/** None are created from the phone yet. */
export const getNewSessionCreationTask = (_sessionId: string): NewSessionCreationTask | null => null
