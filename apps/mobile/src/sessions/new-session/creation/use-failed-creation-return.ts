import { useIsFocused, useRouter } from 'expo-router'
import { useEffect } from 'react'
import { newSessionRoute } from '../new-session-entry'
import { dismissNewSessionCreation } from './session-creations'
import { useNewSessionCreationTask } from './use-creation-task'

/**
 * Leads back to the text of a task that its computer did not make, while the user looks at that task. What is being sent
 * behind it comes along, so that it has to be in the outbox first.
 */
export function useFailedCreationReturnToEdit(sessionId: string, isSending: boolean): void {
  const task = useNewSessionCreationTask(sessionId)
  const isFocused = useIsFocused()
  const router = useRouter()
  useEffect(() => {
    if (task?.status !== 'create-failed' || !isFocused || isSending) return
    const { deviceId, deviceName } = task
    dismissNewSessionCreation(sessionId)
    router.replace(newSessionRoute({ recoverySessionId: sessionId, deviceId, deviceName }) as never)
  }, [task, isFocused, isSending, sessionId, router])
}
