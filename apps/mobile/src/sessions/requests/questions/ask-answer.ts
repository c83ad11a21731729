import {
  type AskAnswerError,
  askAnswerError,
  askQuestionOptions,
  selectionFromAnswer,
} from '../../conversation/requests/ask-answers'
import { type AskQuestion, answerKey } from '../../conversation/requests/ask-questions'
import { encodeMultiSelectAnswer } from '../../conversation/requests/interaction-decisions'
import type { AskUserDraft } from '../../conversation/requests/interaction-drafts'

export type AskOption = NonNullable<AskQuestion['options']>[number]

/** What the form offers: the options, or the only answers that are allowed. */
export function offeredOptions(question: AskQuestion): AskOption[] {
  const options = askQuestionOptions(question)
  return options.length > 0 ? options : (question.answerConstraints?.choices ?? []).map((label) => ({ label }))
}

/** An answer of one's own would be refused where only some are allowed. */
export const allowsOwnAnswer = (question: AskQuestion): boolean => !question.answerConstraints?.choices

const chosenLabels = (question: AskQuestion, { selectedLabels }: AskUserDraft) =>
  offeredOptions(question).flatMap(({ label }) => (selectedLabels.includes(label) ? [label] : []))
const ownAnswer = ({ showCustomInput, customInput }: AskUserDraft) => (showCustomInput ? customInput.trim() : '')

/** Nothing was chosen or written. Only a question that may stay open takes that for an answer. */
export const isBlankAnswer = (question: AskQuestion, draft: AskUserDraft): boolean =>
  chosenLabels(question, draft).length === 0 && ownAnswer(draft) === ''
export const canSendAnswer = (question: AskQuestion, draft: AskUserDraft): boolean =>
  !isBlankAnswer(question, draft) || question.answerConstraints?.required === false

export function answerOf(question: AskQuestion, draft: AskUserDraft): string {
  if (isBlankAnswer(question, draft)) return ''
  if (question.multiSelect)
    return encodeMultiSelectAnswer(offeredOptions(question), new Set(draft.selectedLabels), ownAnswer(draft))
  return ownAnswer(draft) || (chosenLabels(question, draft)[0] ?? '')
}

/** Of several choices each must hold by itself; together they are a list, which no rule means. */
export function answerError(question: AskQuestion, draft: AskUserDraft): AskAnswerError | undefined {
  const parts = [...chosenLabels(question, draft), ...(ownAnswer(draft) ? [ownAnswer(draft)] : [])]
  for (const part of parts.length > 0 ? parts : ['']) {
    const error = askAnswerError(question, part)
    if (error) return error
  }
  return undefined
}

export const withAnswer = (question: AskQuestion, draft: AskUserDraft): AskUserDraft => ({
  ...draft,
  answers: { ...draft.answers, [answerKey(question)]: answerOf(question, draft) },
})

/** The form at a question, with what was answered there before. */
export function atQuestion(questions: readonly AskQuestion[], index: number, draft: AskUserDraft): AskUserDraft {
  const question = questions[index]
  if (!question) return draft
  const answer = draft.answers[answerKey(question)] ?? ''
  const { selectedLabels, ...own } = selectionFromAnswer({ ...question, options: offeredOptions(question) }, answer)
  return { ...draft, ...own, currentIndex: index, selectedLabels: [...selectedLabels] }
}

export function toggleOption({ multiSelect }: AskQuestion, draft: AskUserDraft, label: string): AskUserDraft {
  if (!multiSelect) return { ...draft, selectedLabels: [label], showCustomInput: false, customInput: '' }
  const others = draft.selectedLabels.filter((chosen) => chosen !== label)
  const wasChosen = others.length < draft.selectedLabels.length
  return { ...draft, selectedLabels: wasChosen ? others : [...others, label] }
}

export function toggleOwnAnswer({ multiSelect }: AskQuestion, draft: AskUserDraft): AskUserDraft {
  const showCustomInput = !draft.showCustomInput
  return { ...draft, showCustomInput, ...(showCustomInput && !multiSelect && { selectedLabels: [] }) }
}
