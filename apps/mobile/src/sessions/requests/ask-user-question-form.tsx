/*
 * Shows a request's questions one at a time and sends all answers as a single decision after the
 * last one. The draft holds everything written: the finished answers by question key, plus the
 * selection and free text of the question on screen. Moving on or back folds the latter into the
 * answers and unpacks the stored answer of the question shown next. Each change is also saved
 * under the request's id, where a form mounted later finds it.
 */
import { useContext, useState } from 'react'
import { View } from 'react-native'
import { useTranslation } from '@/i18n/use-translation'
import { useTheme } from '@/theme/theme-provider'
import { Text } from '@/ui/text/text'
import { TextInput } from '@/ui/text/text-input'
import { type AskAnswerError, selectionFromAnswer } from '../conversation/requests/ask-answers'
import { type AskQuestion, answerKey } from '../conversation/requests/ask-questions'
import { buildAskQuestionReviewPresentation } from '../conversation/requests/ask-review-presentation'
import { buildAskUserQuestionDecision } from '../conversation/requests/interaction-decisions'
import { type AskUserDraft, readAskUserDraftFor, saveAskUserDraft } from '../conversation/requests/interaction-drafts'
import { readRequestId } from '../conversation/requests/pending-interaction'
import { QuestionReferenceText } from '../conversation-view/markdown/question-reference-text'
import {
  allowsOwnAnswer,
  answerError,
  canSendAnswer,
  isBlankAnswer,
  offeredOptions,
  toggleOption,
  toggleOwnAnswer,
  withAnswer,
} from './ask-answer'
import { AskOptionRow } from './ask-option-row'
import type { AskUserQuestionCardProps } from './ask-user-question-card'
import { InteractionActions } from './interaction-actions'
import { useRequestStyles } from './request-styles'
import { ResolveButton } from './resolve-button'
import { PendingAnswerFocusContext } from './use-pending-question-scroll'

interface AskUserQuestionFormProps extends AskUserQuestionCardProps {
  questions: readonly AskQuestion[]
  /**
   * Ties a draft to the questions it was written for: a new draft carries it, and the lookup of a
   * saved draft is given it.
   */
  questionsIdentity: string
}

const UNANSWERED = { answers: {}, currentIndex: 0, customInput: '', selectedLabels: [], showCustomInput: false }

/** One question after the other. All answers go out together, and what was written survives the card. */
export function AskUserQuestionForm(props: AskUserQuestionFormProps) {
  const { item, busy, questions, questionsIdentity, touchLayout, onStartAnswer } = props
  const requestId = readRequestId(item)
  const { colors } = useTheme()
  const styles = useRequestStyles()
  const { t } = useTranslation()
  // Read once, on the first render. A form for another request or other questions therefore needs
  // a mount of its own to start from the right draft.
  const [draft, setDraft] = useState<AskUserDraft>(
    () => (requestId && readAskUserDraftFor(requestId, questionsIdentity)) || { ...UNANSWERED, questionsIdentity },
  )
  const [error, setError] = useState<AskAnswerError>()
  const answerFocus = useContext(PendingAnswerFocusContext)
  const review = buildAskQuestionReviewPresentation({ questions, currentIndex: draft.currentIndex })
  const { current: question, currentIndex, totalCount } = review
  // With currentIndex 2 of 3 questions this is 2 >= 2. An index of 0 with a total of 0 also
  // passes, as 0 >= -1, so a request without questions counts as being at its end.
  const isLast = currentIndex >= totalCount - 1

  // State and saved copy move together here, and the old error goes because it spoke of the
  // previous draft. Without a request id the draft lives in the state alone.
  const change = (next: AskUserDraft) => {
    setDraft(next)
    setError(undefined)
    if (requestId) saveAskUserDraft(requestId, next)
  }
  // For changes the user makes to an answer, which also report that answering has begun. Turning
  // to another question and sending go straight to change and report nothing.
  const edit = (next: AskUserDraft) => {
    onStartAnswer()
    change(next)
  }
  // The answers passed in must already hold the question being left, since its selection and free
  // text are overwritten here with those of the question at index. The index has to lie within
  // questions: the cast would hide a missing one from the compiler.
  const turnTo = (answered: AskUserDraft, index: number) => {
    const shown = questions[index] as AskQuestion
    const { selectedLabels, ...own } = selectionFromAnswer(shown, answered.answers[answerKey(shown)] ?? '')
    change({ ...answered, ...own, currentIndex: index, selectedLabels: [...selectedLabels] })
  }
  const advance = () => {
    // Also a request without a question waits for its answer.
    if (!question) return props.onDecision(buildAskUserQuestionDecision({}))
    // Checked before anything is stored, so an invalid answer leaves the draft and the question on
    // screen as they are and only shows the error.
    const invalid = answerError(question, draft)
    if (invalid) return setError(invalid)
    const answered = withAnswer(question, draft)
    if (!isLast) return turnTo(answered, currentIndex + 1)
    // Keeps the last answer in the saved draft before the decision goes out. The decision is built
    // from answered, because the draft variable still holds the old value until the next render.
    change(answered)
    props.onDecision(buildAskUserQuestionDecision(answered.answers))
  }

  const options = question ? offeredOptions(question) : []
  // A question that offers no options can only be answered in words, so its input is there from
  // the start, whatever showCustomInput says. That input does not take the focus by itself, while
  // one opened through the own answer row does.
  const isOpenQuestion = question !== null && options.length === 0
  const showsInput = isOpenQuestion || draft.showCustomInput
  // With three questions the first two say next. On the last, skip needs an answer that is blank
  // and may still be sent; only otherwise does resumeOnSubmit choose the wording.
  const sendLabel = !isLast
    ? 'next'
    : question && isBlankAnswer(question, draft) && canSendAnswer(question, draft)
      ? 'skip'
      : props.resumeOnSubmit
        ? 'sendAndContinue'
        : 'send'
  // The filter drops a missing header and the false that a single question leaves, so no separator
  // stands alone.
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
        <TextInput
          {...answerFocus}
          multiline
          autoFocus={!isOpenQuestion}
          accessibilityLabel={t('interaction.ask.ownAnswer')}
          editable={!busy}
          onChangeText={(customInput) => edit({ ...draft, customInput, showCustomInput: true })}
          placeholder={t('interaction.ask.placeholder')}
          placeholderTextColor={colors.textPlaceholder}
          style={styles.input}
          testID="interaction.ask.input"
          value={draft.customInput}
        />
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
          onPress={advance}
          requestId={requestId}
          touchStyle={{ minHeight: touchLayout.actionButtonMinHeight }}
          variant="primary"
          testID="interaction.ask.submit"
        />
      </InteractionActions>
    </View>
  )
}
