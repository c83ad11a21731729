import { parseJson, readFitting, readText } from '@/lib/read-record'
import type { AskQuestion } from './ask-questions'

/** The answer form always has a field of its own for these. */
const FREE_ANSWER =
  /^(?:其他(?:答案|选项)?|其它(?:答案|选项)?|other|others|something else|その他|기타)(?=$|\s*[（(【[：:，,、.。\-—－…])/

/** What the form offers as buttons. */
export function askQuestionOptions(question: AskQuestion | null): NonNullable<AskQuestion['options']> {
  const options = question?.options ?? []
  if (question?.answerConstraints?.choices) return [...options]
  return options.filter(({ label }) => !FREE_ANSWER.test(label.trim().toLowerCase()))
}

export type AskAnswerError = { key: 'required' | 'choice' } | { key: 'tooShort' | 'tooLong'; count: number }

/** What is wrong with one answer. The key ends a text key. */
export function askAnswerError(
  { answerConstraints }: Pick<AskQuestion, 'answerConstraints'>,
  answer: string,
): AskAnswerError | undefined {
  if (!answerConstraints) return undefined
  const { required, choices, minLength = 0, maxLength = Number.POSITIVE_INFINITY } = answerConstraints
  if (answer.trim() === '') return required ? { key: 'required' } : undefined
  if (choices && !choices.includes(answer)) return { key: 'choice' }
  // People count characters, not their 16-bit halves.
  const length = [...answer].length
  if (length < minLength) return { key: 'tooShort', count: minLength }
  return length > maxLength ? { key: 'tooLong', count: maxLength } : undefined
}

export interface AnswerSelection {
  selectedLabels: Set<string>
  customInput: string
  showCustomInput: boolean
}

/** A stored answer as the form shows it. */
export function selectionFromAnswer(question: AskQuestion, answer: string): AnswerSelection {
  const labels = new Set(question.options?.map(({ label }) => label))
  const selection = (selected: string[], customInput = ''): AnswerSelection => ({
    selectedLabels: new Set(selected),
    customInput,
    showCustomInput: customInput !== '',
  })
  if (answer === '') return selection([])
  if (question.multiSelect) {
    const value = parseJson(answer)
    if (value === undefined) return selection([])
    if (Array.isArray(value)) {
      const texts = readFitting(value, (text) => readText(text))
      return selection(
        texts.filter((text) => labels.has(text)),
        texts.find((text) => !labels.has(text)),
      )
    }
  }
  return labels.has(answer) ? selection([answer]) : selection([], answer)
}
