/*
 * Leads through the questions of one request, gathers an answer to each in a draft and hands all
 * of them over as one decision after the last. The draft changes only through change, which sets
 * the ref, the state and, given a request id, the saved copy. Drawing reads the state; typing,
 * dictation and advance read the ref, which is current even before the next drawing. Going on
 * stores the answer under its question, and atQuestion then fills the form with what was answered
 * at the next one.
 */
import { useContext, useRef, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { shouldShowMobileVoiceUi } from '@/voice/capture/capture'
import { useDictation } from '@/voice/use-dictation'
import type { AskAnswerError } from '../../conversation/requests/ask-answers'
import type { AskQuestion } from '../../conversation/requests/ask-questions'
import { buildAskQuestionReviewPresentation } from '../../conversation/requests/ask-review-presentation'
import { buildAskUserQuestionDecision } from '../../conversation/requests/interaction-decisions'
import {
  type AskUserDraft,
  readAskUserDraftFor,
  saveAskUserDraft,
} from '../../conversation/requests/interaction-drafts'
import { readRequestId } from '../../conversation/requests/pending-interaction'
import { QuestionReferenceText } from '../../conversation-view/markdown/question-reference-text'
import { InteractionActions } from '../interaction-actions'
import { useRequestStyles } from '../request-styles'
import { ResolveButton } from '../resolve-button'
import {
  allowsOwnAnswer,
  answerError,
  atQuestion,
  canSendAnswer,
  isBlankAnswer,
  offeredOptions,
  toggleOption,
  toggleOwnAnswer,
  withAnswer,
} from './ask-answer'
import { AskCardVoiceButton } from './ask-card-voice-button'
import { AskOptionRow } from './ask-option-row'
import type { AskUserQuestionCardProps } from './ask-user-question-card'
import { PendingAnswerFocusContext } from './use-pending-question-scroll'

interface AskUserQuestionFormProps extends AskUserQuestionCardProps {
  questions: readonly AskQuestion[]
  questionsIdentity: string
}

/**
 * Spread into a new draft at each use, but the answers object and the label array inside stay
 * shared between forms. They must be replaced, never changed in place.
 */
const UNANSWERED = { answers: {}, currentIndex: 0, customInput: '', selectedLabels: [], showCustomInput: false }

/** One question after the other. All answers go out together, and what was written survives the card. */
export function AskUserQuestionForm(props: AskUserQuestionFormProps) {
  const { item, busy, questions, questionsIdentity, touchLayout, onStartAnswer } = props
  const requestId = readRequestId(item)
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  // Read once, when the form mounts. Without a request id, or without a saved draft for these
  // questions, it begins with nothing answered. Other questions get their own draft because the
  // card uses their identity as the key, which mounts a new form.
  const [draft, setDraft] = useState<AskUserDraft>(
    () => (requestId && readAskUserDraftFor(requestId, questionsIdentity)) || { ...UNANSWERED, questionsIdentity },
  )
  const [error, setError] = useState<AskAnswerError>()
  const answerFocus = useContext(PendingAnswerFocusContext)
  const review = buildAskQuestionReviewPresentation({ questions, currentIndex: draft.currentIndex })
  const { current: question, currentIndex, totalCount } = review
  // With three questions, index 1 is not the last (1 < 2) and index 2 is.
  const isLast = currentIndex >= totalCount - 1

  /** What is said arrives between two drawings, too. */
  const latest = useRef(draft)
  // Starts behind the last character of a restored text, so that dictation has a place to insert
  // before the field reports a selection. Nothing drawn depends on it, so a ref will do.
  const selection = useRef({ start: draft.customInput.length, end: draft.customInput.length })
  // The ref goes first, so that a caller later in the same tick already reads the new draft. An
  // error belongs to the draft it was found in and is cleared with each change.
  const change = (next: AskUserDraft) => {
    latest.current = next
    setDraft(next)
    setError(undefined)
    if (requestId) saveAskUserDraft(requestId, next)
  }
  // For what the user does to an answer, dictated words included. Turning to another question goes
  // to change directly and does not count as starting to answer.
  const edit = (next: AskUserDraft) => {
    onStartAnswer()
    change(next)
  }
  // Builds on the ref, since the draft of this drawing may lack words that have just arrived. The
  // flag is set for open questions too, where no row switches it on: without it, ownAnswer would
  // take even 'Blue' for an empty answer.
  const write = (customInput: string) => edit({ ...latest.current, customInput, showCustomInput: true })
  const dictation = useDictation({
    deviceId: props.deviceId,
    selection: () => selection.current,
    target: { readCurrentDraft: () => latest.current.customInput, onDraftChanged: write },
  })
  // Serves both directions. Going back stores the answer unchecked, so that half an answer is
  // kept; it is checked once the user goes on from that question again.
  const turnTo = (answered: AskUserDraft, index: number) => change(atQuestion(questions, index, answered))
  const advance = async () => {
    // Also a request without a question waits for its answer.
    if (!question) return props.onDecision(buildAskUserQuestionDecision({}))
    // The last words still belong to the answer.
    if (dictation.isActive && !(await dictation.finish())) return
    // Checks the ref, not the draft: finishing the dictation may have added words while this call
    // was waiting. An error leaves the form at the same question with its text.
    const invalid = answerError(question, latest.current)
    if (invalid) return setError(invalid)
    const answered = withAnswer(question, latest.current)
    if (!isLast) return turnTo(answered, currentIndex + 1)
    // The last answer goes into the saved draft as well, not just into the decision.
    change(answered)
    props.onDecision(buildAskUserQuestionDecision(answered.answers))
  }

  const options = question ? offeredOptions(question) : []
  // With neither options nor prescribed choices, the field is the only way to answer and is shown
  // without being asked for. A request without a question gets no field.
  const isOpenQuestion = question !== null && options.length === 0
  const showsInput = isOpenQuestion || draft.showCustomInput
  // Only the last question can say 'skip'; an earlier one says 'next' even when it is left blank.
  // A blank answer that is required ends up with a send label, but the button is then disabled.
  const sendLabel = !isLast
    ? 'next'
    : question && isBlankAnswer(question, draft) && canSendAnswer(question, draft)
      ? 'skip'
      : props.resumeOnSubmit
        ? 'sendAndContinue'
        : 'send'
  // A single question shows only its header here. If that is missing too, the note is empty and
  // its line is left out.
  const note = [review.header, totalCount > 1 && review.summary.title].filter(Boolean).join(' · ')
  const optionRow = { busy, multiSelect: review.multiSelect, touchLayout }
  return (
    <View style={[styles.card, { gap: touchLayout.cardGap }]} testID="interaction.ask.card">
      <View style={styles.cardHeader}>
        {note ? <Text style={styles.kind}>{note}</Text> : null}
        <Text accessibilityRole="header" style={styles.title} testID="interaction.ask.question">
          {question ? <QuestionReferenceText text={question.question} /> : review.summary.title}
        </Text>
        {!question || review.multiSelect ? <Text style={styles.detail}>{review.summary.detail}</Text> : null}
      </View>
      <View style={styles.optionList}>
        {options.map((option, index) => (
          <AskOptionRow
            key={option.label}
            {...optionRow}
            option={option}
            chosen={draft.selectedLabels.includes(option.label)}
            onPress={() => question && edit(toggleOption(question, draft, option.label))}
            testID={`interaction.ask.option.${index + 1}`}
          />
        ))}
        {question && options.length > 0 && allowsOwnAnswer(question) ? (
          <AskOptionRow
            {...optionRow}
            custom
            option={{ label: t('interaction.ask.ownAnswer') }}
            chosen={draft.showCustomInput}
            onPress={() => edit(toggleOwnAnswer(question, draft))}
            testID="interaction.ask.ownAnswer"
          />
        ) : null}
      </View>
      {showsInput ? (
        <View style={voiceRow}>
          <TextInput
            {...answerFocus}
            multiline
            autoFocus={!isOpenQuestion}
            accessibilityLabel={t('interaction.ask.ownAnswer')}
            editable={!busy}
            onChangeText={write}
            onSelectionChange={({ nativeEvent }) => {
              selection.current = nativeEvent.selection
            }}
            placeholder={t('interaction.ask.placeholder')}
            placeholderTextColor={colors.textPlaceholder}
            style={styles.input}
            testID="interaction.ask.input"
            value={draft.customInput}
          />
          {shouldShowMobileVoiceUi() ? (
            <AskCardVoiceButton
              listening={dictation.state === 'listening'}
              starting={dictation.isStarting}
              stopping={dictation.state === 'submitting'}
              disabled={busy || dictation.state === 'submitting'}
              onPress={() => void (dictation.isActive ? dictation.finish() : dictation.start())}
            />
          ) : null}
        </View>
      ) : null}
      {dictation.error ? (
        <Text accessibilityRole="alert" style={styles.error}>
          {dictation.error}
        </Text>
      ) : null}
      {error ? (
        <Text accessibilityRole="alert" style={styles.error}>
          {t(`interaction.panel.validation.${error.key}`, 'count' in error ? { count: error.count } : {})}
        </Text>
      ) : null}
      <InteractionActions>
        {currentIndex > 0 ? (
          <ResolveButton
            busy={busy}
            label={t('interaction.ask.back')}
            onPress={() => turnTo(question ? withAnswer(question, draft) : draft, currentIndex - 1)}
            requestId={requestId}
            touchStyle={{ minHeight: touchLayout.actionButtonMinHeight }}
            variant="secondary"
            testID="interaction.ask.back"
          />
        ) : null}
        <ResolveButton
          busy={busy}
          disabled={question !== null && !canSendAnswer(question, draft)}
          label={t(`interaction.ask.${sendLabel}`)}
          onPress={() => void advance()}
          requestId={requestId}
          touchStyle={{ minHeight: touchLayout.actionButtonMinHeight }}
          variant="primary"
          testID="interaction.ask.submit"
        />
      </InteractionActions>
    </View>
  )
}

/**
 * Keeps the voice button at the bottom edge while the field beside it grows.
 */
const voiceRow = { flexDirection: 'row', alignItems: 'flex-end' } as const
