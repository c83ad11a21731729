import { useSyncExternalStore } from 'react'
import {
  getNewSessionCreationTask,
  type NewSessionCreationTask,
  subscribeNewSessionCreationTasks,
} from './session-creations'

/** The creation of this task, for as long as its computer does not have it. */
export const useNewSessionCreationTask = (sessionId: string): NewSessionCreationTask | null =>
  useSyncExternalStore(subscribeNewSessionCreationTasks, () => getNewSessionCreationTask(sessionId))
