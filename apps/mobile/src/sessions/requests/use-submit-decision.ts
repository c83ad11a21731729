/*
 * Sends a decision on a pending request and keeps the session store in step with it. An ordinary
 * request is dismissed first, then sent, then confirmed or restored; a retained one stays until
 * `answerWithdrawnQuestion` says that it was settled. A ref holds the id under way and is asked
 * before anything starts.
 */
import { useEffect, useEffectEvent, useRef, useState } from 'react'
import type { PendingInteraction } from 'tamber-shared/records'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { canStartInteractionResolve, resolveInteractionResilient } from '../conversation/requests/interaction-decisions'
import {
  clearAskUserDraft,
  clearIssueConfirmDraft,
  clearPlanReviewDraft,
} from '../conversation/requests/interaction-drafts'
import { interactionKind, readRequestId } from '../conversation/requests/pending-interaction'
import { remoteSessionStore as store } from '../store/remote-session-store'
import { useSessionInputProjection, useSessionRunStatus } from '../store/use-session-store'
import { answerWithdrawnQuestion } from './questions/withdrawn-question'

export interface SubmitOptions {
  /** False keeps the card on screen while the decision travels. */
  optimisticDismiss?: boolean
  /** The round of the request that the decision settles; a later one shows again. */
  resolvedRevision?: number
}

interface Submission {
  deviceId: string
  sessionId: string
  item: PendingInteraction
  onError: (text: string | null) => void
}

/**
 * A kind that is not listed here has no draft to clear.
 */
const DRAFTS: Record<string, (requestId: string) => void> = {
  ask_user_question: clearAskUserDraft,
  plan_review: clearPlanReviewDraft,
  issue_confirm: clearIssueConfirmDraft,
}

/** The one way of every decision to the computer. The card leaves at once and comes back when the decision fails. */
export function useSubmitDecision({ deviceId, sessionId, item, onError }: Submission) {
  const transport = useMobileTamberTransport(deviceId)
  const wasPaused = useSessionInputProjection(sessionId).queuePaused
  const { isRunning } = useSessionRunStatus(sessionId)
  // A ref and not state, as a second press may come before the next render and must already see
  // the id.
  const submittingId = useRef<string | null>(null)
  const [busy, setBusy] = useState(false)
  const isRetained = item.retainedDraft === true
  // What went wrong with one request says nothing of the next.
  const forgetError = useEffectEvent(() => onError(null))
  // The empty list leaves the cleanup for the unmount; the effect event then calls the latest
  // `onError`.
  useEffect(() => () => forgetError(), [])

  // An ordinary request always counts as current, so its failure always restores the card. A
  // retained one must still be the very same object in the store, and the queue must not have been
  // paused since the render that this function belongs to.
  const isCurrent = () =>
    !isRetained ||
    (store.getVisiblePendingInteractions(sessionId).includes(item) &&
      (wasPaused || !store.getInputProjection(sessionId).queuePaused))

  const send = async (requestId: string, decision: object): Promise<boolean> => {
    if (!isRetained) {
      await resolveInteractionResilient(transport, sessionId, requestId, decision)
      return true
    }
    const onProjection = (projection: unknown) => store.setInputProjection(sessionId, projection)
    const answer = { transport, sessionId, requestId, item, decision, wasPaused, isRunning, isCurrent, onProjection }
    return answerWithdrawnQuestion(answer)
  }

  const submitDecision = async (decision: object, options: SubmitOptions = {}): Promise<void> => {
    const requestId = readRequestId(item) ?? ''
    if (!canStartInteractionResolve({ requestId, submittingRequestId: submittingId.current })) return
    const { resolvedRevision } = options
    // A retained request is never dismissed ahead of its answer, even when the options leave that
    // open.
    const isOptimistic = options.optimisticDismiss !== false && !isRetained
    submittingId.current = requestId
    setBusy(true)
    onError(null)
    if (isOptimistic) store.beginOptimisticInteractionDismiss(sessionId, requestId)
    try {
      // False comes only from a retained request. Its draft and its protection are then left
      // alone, while `finally` still frees the button.
      if (!(await send(requestId, decision))) return
      if (isRetained) store.confirmProtectedQuestion(sessionId, requestId)
      store.releaseProtectedQuestion(sessionId, requestId)
      // Only after the send has succeeded: a decision that fails finds the user's draft as it was.
      DRAFTS[interactionKind(item)]?.(requestId)
      // The dismissal that was begun above is closed here; `resolvedRevision` counts only for a
      // card that stayed on screen.
      if (isOptimistic) store.settleOptimisticInteractionDismiss(sessionId, requestId, { kind: 'confirmed' })
      else if (resolvedRevision !== undefined)
        store.markInteractionRevisionResolved(sessionId, requestId, resolvedRevision)
    } catch (failure) {
      if (!isCurrent()) return
      if (isOptimistic) store.settleOptimisticInteractionDismiss(sessionId, requestId, { kind: 'restore', item })
      onError(isRetained ? i18n.t('interaction.panel.decisionNotAccepted') : humanizeRemoteError(failure))
    } finally {
      // Runs after success, failure and early return alike, so that the request can be tried
      // again.
      if (submittingId.current === requestId) submittingId.current = null
      setBusy(false)
    }
  }
  return { busy, submitDecision }
}
