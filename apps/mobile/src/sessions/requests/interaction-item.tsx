/*
 * Turns one pending request into the card for its kind and carries the answer back to the device.
 * Decisions usually go through submitDecision, whose busy flag is handed to the cards. Two
 * messages call the transport directly instead: the quiet decision of an input handoff and the
 * notice that an answer has been started. A request that has no id, is of an unknown kind or
 * cannot be confirmed here ends in the unsupported card.
 */
import { useRef } from 'react'
import type { PendingInteraction } from 'tamber-shared/records'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useTranslation } from '@/i18n/use-translation'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { InputHandoffCard } from '@/plugins/input-handoff/input-handoff-card'
import { parseInputHandoffSnapshotLike } from '@/plugins/input-handoff/snapshot'
import {
  buildPluginSetupCancelDecision,
  remoteInteractionHandling,
} from '../conversation/requests/interaction-handling'
import { interactionKind, readRequestId } from '../conversation/requests/pending-interaction'
import { remoteSessionStore } from '../store/remote-session-store'
import { useSessionInputProjection, useSessionRunStatus } from '../store/use-session-store'
import { IssueConfirmCard } from './issue-confirm-card'
import { PermissionCard } from './permission-card'
import { PlanReviewCard, type PlanViewerState } from './plan-review-card'
import { PluginSetupCard } from './plugin-setup-card'
import { AskUserQuestionCard } from './questions/ask-user-question-card'
import type { InteractionTouchLayout } from './touch-layout'
import { UnsupportedCard } from './unsupported-card'
import { useSubmitDecision } from './use-submit-decision'

interface InteractionItemProps {
  deviceId: string
  sessionId: string
  item: PendingInteraction
  planViewerState?: PlanViewerState
  onPlanViewerStateChange?: (state: PlanViewerState) => void
  onError: (text: string | null) => void
  touchLayout: InteractionTouchLayout
}

/** One request with the card of its kind. */
export function InteractionItem(props: InteractionItemProps) {
  const { deviceId, sessionId, item, onError, touchLayout } = props
  const { request } = item
  const { t } = useTranslation()
  const { busy, submitDecision } = useSubmitDecision({ deviceId, sessionId, item, onError })
  const startAnswer = useAnswerStart(props)
  const { queuePaused } = useSessionInputProjection(sessionId)
  const { isRunning } = useSessionRunStatus(sessionId)
  const transport = useMobileTamberTransport(deviceId)
  const requestId = readRequestId(item)
  const decide = (decision: object) => void submitDecision(decision)
  const card = { item, busy, onDecision: decide, touchLayout }
  const unsupported = (reason: string) => (
    <UnsupportedCard message={t(`interaction.panel.${reason}`)} request={request} touchLayout={touchLayout} />
  )
  // Stands below the hooks, so that they run in the same order with or without an id. From here on
  // the cases can use the id as a key and as an address for the answer.
  if (!requestId) return unsupported('missingRequestId')
  switch (interactionKind(item)) {
    case 'permission':
      return <PermissionCard {...card} onError={onError} />
    case 'ask_user_question': {
      // Needs an explicit retainedDraft and a session that is not moving on by itself: with the
      // queue unpaused and a run in progress this is false, and once the run ends it becomes true.
      const resumeOnSubmit = item.retainedDraft === true && (queuePaused || !isRunning)
      return <AskUserQuestionCard {...card} {...{ deviceId, resumeOnSubmit }} onStartAnswer={startAnswer} />
    }
    case 'plan_review':
      return (
        <PlanReviewCard
          {...card}
          viewerState={props.planViewerState}
          onViewerStateChange={props.onPlanViewerStateChange}
        />
      )
    case 'issue_confirm':
      // Only a literal true lets the card through, so a request that lacks the flag is refused
      // like one that says false.
      if (request.remoteConfirmSupported !== true || isSharedTaskPeer(deviceId))
        return unsupported('desktopConfirmUnsupported')
      // The card reads its report into state only when it mounts, so another request needs another
      // key.
      return <IssueConfirmCard key={requestId} request={request} busy={busy} onDecision={decide} />
    case 'input_handoff': {
      const snapshot = parseInputHandoffSnapshotLike(request)
      if (!snapshot || !deviceId || isSharedTaskPeer(deviceId)) return unsupported('unsupportedType')
      // An ordinary decision goes through submitDecision without optimistic dismissal. A quiet one
      // bypasses it, and its failure is swallowed instead of reaching onError.
      return (
        <InputHandoffCard
          key={requestId}
          deviceId={deviceId}
          snapshot={snapshot}
          decisionBusy={busy}
          onDecision={(decision) => void submitDecision(decision, { optimisticDismiss: false })}
          onQuietDecision={(decision) => void transport.resolveInteraction(requestId, decision).catch(() => undefined)}
        />
      )
    }
    case 'rename_sessions_confirm':
    case 'wisp_grant_confirm':
      return unsupported('desktopConfirmUnsupported')
    case 'plugin_setup': {
      // Stays null unless the handling is cancel-only; the card then gets no cancel action at all.
      const decision =
        remoteInteractionHandling(item) === 'cancel-only' ? buildPluginSetupCancelDecision(request) : null
      const cancel = decision && {
        label: t('interaction.panel.cancelRequest'),
        accessibilityLabel: t('interaction.panel.cancelRequestAccessibility'),
        onPress: () =>
          void submitDecision(decision, { optimisticDismiss: false, resolvedRevision: decision.expectedRevision }),
      }
      return (
        <PluginSetupCard
          item={item}
          busy={busy}
          cancel={cancel ?? undefined}
          deviceId={deviceId}
          requestId={requestId}
          touchLayout={touchLayout}
        />
      )
    }
    default:
      return unsupported('unsupportedType')
  }
}

/** The first touch of an answer keeps the question on screen and tells the agent that somebody is at it. */
function useAnswerStart({ deviceId, sessionId, item }: InteractionItemProps): () => void {
  const transport = useMobileTamberTransport(deviceId)
  const toldRequestId = useRef<string | null>(null)
  return () => {
    const requestId = readRequestId(item)
    remoteSessionStore.protectAsyncQuestion(sessionId, item)
    // Protection above has already happened, also for blocking requests and repeated touches. The
    // notice itself goes out only where isBlocking is exactly false, so a missing flag counts as
    // blocking.
    if (!requestId || item.request.isBlocking !== false || toldRequestId.current === requestId) return
    // Set before the call, so that further touches while it is under way send nothing. A failure
    // clears it and the next touch tries again, unless another request has taken the place
    // meanwhile.
    toldRequestId.current = requestId
    transport.resolveInteraction(requestId, { kind: 'ask_user_question', answers: {}, inProgress: true }).catch(() => {
      if (toldRequestId.current === requestId) toldRequestId.current = null
    })
  }
}
