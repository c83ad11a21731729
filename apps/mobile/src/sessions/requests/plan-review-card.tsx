/*
 * Lets the user read a proposed plan, edit it, and approve it or send it back with feedback. One
 * draft holds the edited text, the feedback and whether the feedback field is open; each change
 * goes through `change`, which also saves it under the request id, so a card that is mounted again
 * picks up where the user stopped. The outline is drawn from the edited text and steers the plan
 * view through a ref. How much of the plan is seen is a separate viewer state, kept here or by the
 * host.
 */
import { useMemo, useRef, useState } from 'react'
import { ScrollView, View } from 'react-native'
import type { PlanReviewDecision } from 'tamber-shared/interactions'
import type { PendingInteraction } from 'tamber-shared/records'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { spacing } from '@/theme/tokens'
import { ActionPill } from '@/ui/buttons/choice-buttons'
import { touchSlop } from '@/ui/buttons/interaction-styles'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import {
  type PlanReviewDraft,
  readPlanReviewDraft,
  savePlanReviewDraft,
} from '../conversation/requests/interaction-drafts'
import { planReviewFilePath, planReviewPlan, readRequestId } from '../conversation/requests/pending-interaction'
import {
  buildPlanReviewEvidencePresentation,
  extractPlanOutline,
  type PlanOutlineItem,
} from '../conversation/requests/plan-review-presentation'
import { QuestionReferenceText } from '../conversation-view/markdown/question-reference-text'
import { CardHeading } from './card-heading'
import { InteractionActions } from './interaction-actions'
import { InteractionTouchButton } from './interaction-touch-button'
import { PlanText, type PlanTextHandle } from './plan-text'
import { useRequestStyles } from './request-styles'
import { ResolveButton } from './resolve-button'
import type { InteractionTouchLayout } from './touch-layout'

/**
 * `minimized` hides the plan text, `preview` and `full` differ only in height, and `editing` puts
 * a text field in its place. No button here sets `minimized`; it can only come from the host.
 */
export type PlanViewerState = 'minimized' | 'preview' | 'full' | 'editing'

/**
 * Used for the height of an outline item and for its `touchSlop`, so the touch area keeps fitting
 * when the number changes.
 */
const OUTLINE_HEIGHT = 32
/** What is left of the plan beside the words about it. */
const HEIGHT_BESIDE_FEEDBACK = 120

interface PlanReviewCardProps {
  item: PendingInteraction
  busy: boolean
  onDecision: (decision: PlanReviewDecision) => void
  /**
   * A host that gives this must also give `onViewerStateChange`. Without the callback the buttons
   * would set the card's own state, which isn't read while this prop is there.
   */
  viewerState?: PlanViewerState
  onViewerStateChange?: (state: PlanViewerState) => void
  touchLayout: InteractionTouchLayout
}

/** What the agent wants to do. The user lets it, changes the plan, or says what should be different. */
export function PlanReviewCard({ item, busy, onDecision, touchLayout, ...host }: PlanReviewCardProps) {
  const requestId = readRequestId(item)
  // A request without a plan counts as an empty text, which keeps the comparison with the draft
  // and the outline simple.
  const plan = planReviewPlan(item.request) ?? ''
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  const [ownState, setOwnState] = useState<PlanViewerState>('preview')
  // Id of the outline heading pressed last. If an edit removes that heading, no item is marked.
  const [target, setTarget] = useState<string | null>(null)
  // Runs once, when the card mounts: a draft saved for this request wins over the plan in the
  // request. Without a request id there is nothing to look up, and the draft lives only as long as
  // the card.
  const [draft, setDraft] = useState<PlanReviewDraft>(
    () => (requestId && readPlanReviewDraft(requestId)) || { feedback: '', feedbackOpen: false, planText: plan },
  )
  // Empty while the plan text isn't drawn, that is when minimized, while editing or without any
  // text. Calls through it therefore use `?.`.
  const text = useRef<PlanTextHandle>(null)
  const viewer = host.viewerState ?? ownState
  const show = host.onViewerStateChange ?? setOwnState
  const { feedback, feedbackOpen, planText } = draft
  // Compared with the plan as requested, so typing a change and undoing it by hand counts as not
  // edited. It also keeps the viewer buttons on screen when the user has deleted the whole text;
  // otherwise there would be no way out of the empty editor.
  const edited = planText !== plan
  const outline = useMemo(() => extractPlanOutline(planText), [planText])
  const evidence = buildPlanReviewEvidencePresentation({
    plan: planText,
    filePath: planReviewFilePath(item.request),
    edited,
  })
  // The one way to alter the draft. State and saved copy are written from the same `next`, so they
  // can't drift apart. Calling `setDraft` directly would lose the change when the card is mounted
  // again.
  const change = (part: Partial<PlanReviewDraft>) => {
    const next = { ...draft, ...part }
    setDraft(next)
    if (requestId) savePlanReviewDraft(requestId, next)
  }
  // Marks the heading and scrolls to it. A minimized plan is opened as a preview first. While
  // editing, the heading is only marked, since there is no plan view to scroll.
  const jumpTo = (heading: PlanOutlineItem) => {
    setTarget(heading.id)
    if (viewer !== 'minimized') return text.current?.scrollTo(heading)
    show('preview')
    // The text has to be drawn before it can scroll.
    setTimeout(() => text.current?.scrollTo(heading), 50)
  }
  // Open feedback comes first, even in the `full` view, so that the feedback field and the buttons
  // keep their room. With feedback closed, `full` takes the larger touch layout value.
  const previewHeight = feedbackOpen
    ? HEIGHT_BESIDE_FEEDBACK
    : viewer === 'full'
      ? touchLayout.planPreviewFullMinHeight
      : touchLayout.planPreviewMaxHeight
  // Spreading `false` adds nothing, so `plan` is part of the decision only if the user changed it.
  // An approval of an untouched plan is just `kind` and `decision`.
  const changedPlan = edited && { plan: planText }
  // Shared by the feedback toggle and the button beside it. The toggle flips `feedbackOpen` but
  // leaves the words in the draft, so closing and opening the field again brings them back. Only
  // "send feedback" puts them into a decision, trimmed, and it stays disabled while they are
  // blank.
  const button = { busy, requestId, touchStyle: { minHeight: touchLayout.actionButtonMinHeight } }
  // A button that switches between two states. With the viewer in `preview`, the `full` button
  // reads "larger" and leads to `full`; there it reads "smaller" and leads back to `preview`. The
  // editing button works the same way, with "edit" and "editDone".
  const viewerPill = (state: PlanViewerState, otherwise: PlanViewerState, name: string, active: string) => (
    <ActionPill
      label={t(`interaction.plan.${viewer === state ? active : name}`)}
      disabled={busy}
      onPress={() => show(viewer === state ? otherwise : state)}
      testID={`interaction.plan.${state}`}
    />
  )
  return (
    <View style={[styles.card, { gap: touchLayout.cardGap }]} testID="interaction.plan.card">
      <CardHeading title={t('interaction.kinds.plan_review.title')} kind={t('interaction.kinds.plan_review.label')} />
      <Text style={styles.detail}>{evidence.summary.title}</Text>
      {evidence.filePath ? (
        <Text style={styles.detail}>
          <QuestionReferenceText text={evidence.filePath} />
        </Text>
      ) : null}
      {outline.length > 1 ? (
        <ScrollView horizontal showsHorizontalScrollIndicator={false} contentContainerStyle={{ gap: spacing.sm }}>
          {outline.map((heading) => (
            <InteractionTouchButton
              key={heading.id}
              accessibilityLabel={t('interaction.panel.planJumpTo', { title: heading.title })}
              hitSlop={touchSlop(OUTLINE_HEIGHT)}
              onPress={() => jumpTo(heading)}
              selected={heading.id === target}
              style={[styles.outlineItem, { minHeight: OUTLINE_HEIGHT }, heading.id === target && styles.chosenOption]}
              testID="interaction.plan.outlineItem"
            >
              <Text
                numberOfLines={1}
                style={[styles.detail, heading.id === target && { color: colors.textPrimary }]}
                testID={heading.id === target ? 'interaction.plan.outlineTarget' : undefined}
              >
                {heading.title}
              </Text>
            </InteractionTouchButton>
          ))}
        </ScrollView>
      ) : null}
      {viewer === 'editing' ? (
        <TextInput
          multiline
          accessibilityLabel={t('interaction.plan.edit')}
          editable={!busy}
          onChangeText={(next) => change({ planText: next })}
          style={[
            styles.planEditor,
            { maxHeight: feedbackOpen ? HEIGHT_BESIDE_FEEDBACK : touchLayout.planPreviewFullMinHeight },
          ]}
          testID="interaction.plan.editor"
          value={planText}
        />
      ) : viewer !== 'minimized' && evidence.hasPlanText ? (
        <View style={[styles.code, { maxHeight: previewHeight }]} testID="interaction.plan.text">
          <PlanText ref={text} plan={planText} outline={outline} />
        </View>
      ) : null}
      {(evidence.hasPlanText || edited) && !feedbackOpen ? (
        <View style={{ flexDirection: 'row', flexWrap: 'wrap', gap: spacing.sm }}>
          {viewer === 'editing' ? null : viewerPill('full', 'preview', 'larger', 'smaller')}
          {viewerPill('editing', 'preview', 'edit', 'editDone')}
        </View>
      ) : null}
      {feedbackOpen ? (
        <TextInput
          multiline
          autoFocus
          accessibilityLabel={t('interaction.plan.feedback')}
          editable={!busy}
          onChangeText={(next) => change({ feedback: next })}
          placeholder={t('interaction.plan.feedback')}
          placeholderTextColor={colors.textPlaceholder}
          style={styles.input}
          testID="interaction.plan.feedback"
          value={feedback}
        />
      ) : null}
      <InteractionActions>
        <ResolveButton
          {...button}
          label={t(`interaction.plan.${feedbackOpen ? 'cancelFeedback' : 'requestChanges'}`)}
          onPress={() => change({ feedbackOpen: !feedbackOpen })}
          testID="interaction.plan.feedbackToggle"
          variant="secondary"
        />
        {feedbackOpen ? (
          <ResolveButton
            {...button}
            disabled={feedback.trim() === ''}
            label={t('interaction.plan.sendFeedback')}
            onPress={() =>
              onDecision({ kind: 'plan_review', decision: 'revise', feedback: feedback.trim(), ...changedPlan })
            }
            testID="interaction.plan.reviseButton"
            variant="primary"
          />
        ) : (
          <ResolveButton
            {...button}
            label={t('interaction.plan.approve')}
            onPress={() => onDecision({ kind: 'plan_review', decision: 'approve', ...changedPlan })}
            testID="interaction.plan.approveButton"
            variant="primary"
          />
        )}
      </InteractionActions>
    </View>
  )
}
