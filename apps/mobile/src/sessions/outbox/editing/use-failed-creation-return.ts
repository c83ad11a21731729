/*
 * Watches a creation task and, once it has failed on a focused screen with nothing being sent,
 * starts returnNewSessionToEdit and passes its target on. The newest options are kept in a ref,
 * because the steps after a wait have to see the current render and not the one that started them.
 * A second ref holds the key of the failure already dealt with.
 */
import { useEffect, useRef } from 'react'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import type { NewSessionCreationTask } from '../../new-session/creation-tasks'
import { type ReturnToEditOptions, type ReturnToEditTarget, returnNewSessionToEdit } from './return-to-edit'

interface FailedCreationOptions extends Pick<ReturnToEditOptions, 'getToken' | 'stashDraft'> {
  task: NewSessionCreationTask | null | undefined
  focused: boolean
  sending?: boolean
  connectionEpoch: number
  beforeNavigate?: () => unknown
  onReady: (target: ReturnToEditTarget) => unknown
  onError: (error: unknown) => void
}

/**
 * startedAt belongs to the key so that a new try of the same session that fails again counts as a
 * new failure.
 */
const failureKey = (task: NewSessionCreationTask | null | undefined) =>
  JSON.stringify([task?.deviceId, task?.sessionId, task?.startedAt])

/** Leads back to the draft when a session could not be created: once for each failure, while the user looks at it. */
export function useFailedCreationReturnToEdit(options: FailedCreationOptions): void {
  const latest = useRef(options)
  latest.current = options
  const handled = useRef<string | null>(null)
  const isMounted = useRef(false)
  useEffect(() => {
    // Set in the effect and not just at the start, since React may clean up and run effects again
    // with the same refs.
    isMounted.current = true
    return () => {
      isMounted.current = false
    }
  }, [])
  const { task, focused, sending = false, connectionEpoch } = options
  const key = failureKey(task)
  const hasFailed = task?.status === 'create-failed'

  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection or a draft that is ready deserves another try
  useEffect(() => {
    const failed = latest.current.task
    if (!hasFailed || !focused || sending || !failed?.sessionId || !failed.deviceId || handled.current === key) return
    const owner = getMobileAuthOwner()
    const isCurrent = () =>
      isMounted.current &&
      latest.current.focused &&
      failureKey(latest.current.task) === key &&
      isMobileAuthOwnerCurrent(owner)
    // Gives up only its own claim; by now another failure may hold the ref.
    const release = () => {
      if (handled.current === key) handled.current = null
    }
    returnNewSessionToEdit({
      sessionId: failed.sessionId,
      deviceId: failed.deviceId,
      isCurrent,
      getToken: () => latest.current.getToken(),
      stashDraft: latest.current.stashDraft,
      async onReady(target) {
        // Several runs for one failure can overlap when the dependencies change. The claim is made
        // here, before the first wait of this callback, so only the first run to get ready
        // navigates.
        if (!isCurrent() || handled.current === key) return
        handled.current = key
        try {
          await latest.current.beforeNavigate?.()
          if (isCurrent()) await latest.current.onReady(target)
          else release()
        } catch (error) {
          release()
          throw error
        }
      },
    }).catch((error) => {
      // An error that arrives after the user has left, or for an older failure, is dropped.
      if (isCurrent()) latest.current.onError(error)
    })
  }, [key, hasFailed, focused, sending, connectionEpoch, task?.readyForEdit])
}
