/*
 * Works out which banner explains why a conversation stopped, and drives the two answers to it:
 * going on, or putting it away. The banner is recomputed from the shown messages, the input queue
 * and the session, filtered by what the user has already dealt with. Errors are dealt with by
 * client id, interruptions by the turn they hit, and both records live in this hook's state. Going
 * on dismisses first and sends afterwards, so a failed send has to undo the dismissal.
 */
import { useCallback, useLayoutEffect, useRef, useState } from 'react'
import {
  CONTINUE_AFTER_APP_EXIT_PROMPT,
  CONTINUE_AFTER_ERROR_PROMPT,
} from 'tamber-shared/conversation/continuation-messages'
import { useTranslation } from '@/i18n/use-translation'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { useStore } from '@/lib/use-store'
import { deepValueEqual } from '../../store/record-equality'
import { useSessionInputProjection, useSessionRunning } from '../../store/use-session-store'
import { useSessionScreen } from '../session-screen-context'
import { continueSession } from './continue-session'
import { isInterruption } from './session-tail-banner'
import { findErrorTailClientId, resolveSessionTailBanner } from './tail-state'

/** Why the conversation stopped, and the ways on from there. */
export function useSessionTail() {
  const { place, transport, session, sync, conversation, errorLine } = useSessionScreen()
  const { sessionId } = place
  const { t } = useTranslation()
  const projection = useSessionInputProjection(sessionId)
  const isRunning = useSessionRunning(sessionId)
  // Of a failed turn the queue has a word too, and it comes first: neither appears before both are known.
  const isReadingQueue = useStore(sync.isReadingQueue)
  const [continuing, setContinuing] = useState(false)
  const [hidden, setHidden] = useState<ReadonlySet<string>>(new Set())
  /** The turn whose interruption the user has dealt with. */
  const [ackedTurn, setAckedTurn] = useState<unknown>(null)
  // An acknowledgement holds for one turn start. When a later turn brings another value, the
  // stored one no longer matches and an interruption can show again.
  const turn = session?.activeTurnStartedAt ?? null

  const state = useStore(
    conversation,
    (shown) =>
      resolveSessionTailBanner({
        ...{ projection, session },
        messages: shown?.messages ?? [],
        isFollowed: shown?.isFollowed === true,
        isSessionStreaming: isRunning,
        continuationInFlight: continuing || isReadingQueue,
        hiddenErrorClientIds: hidden,
        sessionMetadataSyncedForConnection: sync.isSyncedForConnection,
        interruptAcked: turn !== null && ackedTurn === turn,
      }),
    deepValueEqual,
  )

  // Put away in the queue's words, the failure must not come back in the conversation's.
  const queueError = useRef(projection.error)
  // A layout effect lets the hidden id take hold before the screen is painted, so the same failure
  // doesn't flash up from the conversation. The ref turns the value into an edge: an error that
  // becomes null counts, one that was null all along does not.
  useLayoutEffect(() => {
    const wasCleared = queueError.current !== null && projection.error === null
    queueError.current = projection.error
    const clientId = wasCleared && findErrorTailClientId(conversation.get()?.messages ?? [])
    if (clientId) setHidden((ids) => new Set(ids).add(clientId))
  }, [projection.error, conversation])

  const dismiss = useCallback(() => {
    if (state?.kind === 'error-tail') setHidden((ids) => new Set(ids).add(state.clientId))
    else setAckedTurn(turn)
  }, [state, turn])

  // The checks come before any change of state, so an unsynced session gets an error line while
  // its banner stays.
  const proceed = useCallback(async () => {
    if (!state || continuing) return
    if (!session || !sync.isSyncedForConnection) return errorLine.set(t('session.screen.sessionNotSyncedRetry'))
    setContinuing(true)
    dismiss()
    errorLine.set(null)
    const prompt = isInterruption(state) ? CONTINUE_AFTER_APP_EXIT_PROMPT : CONTINUE_AFTER_ERROR_PROMPT
    try {
      await continueSession({ place, transport, session }, prompt)
    } catch (error) {
      // Takes back what the dismissal hid, so that the user can try again. For an interruption the
      // filter keeps each id, and resetting the acknowledged turn below brings the banner back.
      setHidden((ids) => new Set([...ids].filter((id) => state.kind !== 'error-tail' || id !== state.clientId)))
      setAckedTurn(null)
      errorLine.set(humanizeRemoteError(error))
    } finally {
      setContinuing(false)
    }
  }, [state, continuing, session, sync.isSyncedForConnection, dismiss, errorLine, transport, place, t])

  return { state, busy: continuing, proceed, dismiss }
}
