import { useMemo } from 'react'
import type { PendingInteraction } from 'tamber-shared/records'
import { normalizeAskQuestions } from '../../conversation/requests/ask-questions'
import { askQuestionsIdentity } from '../../conversation/requests/interaction-drafts'
import type { InteractionTouchLayout } from '../touch-layout'
import { AskUserQuestionForm } from './ask-user-question-form'

export interface AskUserQuestionCardProps {
  item: PendingInteraction
  busy: boolean
  deviceId: string
  onDecision: (decision: object) => void
  onStartAnswer: () => void
  /** The agent has stopped meanwhile: the answer sets it to work again. */
  resumeOnSubmit: boolean
  touchLayout: InteractionTouchLayout
}

/** What the agent wants to know. Other questions under the same request begin a new form. */
export function AskUserQuestionCard(props: AskUserQuestionCardProps) {
  const raw = props.item.request.questions
  const questions = useMemo(() => normalizeAskQuestions(raw), [raw])
  const identity = useMemo(() => askQuestionsIdentity(questions), [questions])
  return <AskUserQuestionForm key={identity} {...props} questions={questions} questionsIdentity={identity} />
}
