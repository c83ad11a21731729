import { useIsFocused, useRouter } from 'expo-router'
import { useEffect } from 'react'
import { newSessionRoute } from '../new-session-entry'
import { dismissNewSessionCreation } from './session-creations'
import { useNewSessionCreationTask } from './use-creation-task'

/** Leads back to the text of a task that its computer did not make, while the user looks at that task. */
export function useFailedCreationReturnToEdit(sessionId: string): void {
  const task = useNewSessionCreationTask(sessionId)
  const isFocused = useIsFocused()
  const router = useRouter()
  useEffect(() => {
    if (task?.status !== 'create-failed' || !isFocused) return
    const { deviceId, deviceName } = task
    dismissNewSessionCreation(sessionId)
    router.replace(newSessionRoute({ recoverySessionId: sessionId, deviceId, deviceName }) as never)
  }, [task, isFocused, sessionId, router])
}
