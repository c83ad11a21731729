/*
 * Turns the raw questions of a request into typed ones. An entry without a question is dropped,
 * while an optional field that cannot be read is merely left out, so one bad field does not cost
 * the whole question. Constraints are read before options, since fixed choices decide which labels
 * are accepted.
 */
import { asRecord, readFitting, readInteger, readList, readName, readText } from '@/lib/read-record'

export interface AnswerConstraints {
  required: boolean
  choices?: string[]
  minLength?: number
  maxLength?: number
}
export interface AskQuestion {
  id?: string
  question: string
  header?: string
  options?: { label: string; description?: string }[]
  multiSelect: boolean
  answerConstraints?: AnswerConstraints
}

function readConstraints(value: unknown): AnswerConstraints | null {
  const record = asRecord(value)
  // Without a plain true or false for `required` the other constraints are dropped too, fixed
  // choices included.
  if (typeof record?.required !== 'boolean') return null
  const choices = readList(record.choices, (choice) => readText(choice))
  // A limit of 0 is kept, because the check below is for null and not for truthiness.
  const minLength = readInteger(record.minLength, 0)
  const maxLength = readInteger(record.maxLength, 0)
  return {
    required: record.required,
    ...(choices && { choices }),
    ...(minLength !== null && { minLength }),
    ...(maxLength !== null && { maxLength }),
  }
}

function readQuestion(value: unknown): AskQuestion | null {
  const record = asRecord(value)
  const question = readName(record?.question)
  if (!record || !question) return null
  const id = readName(record.id)
  const header = readName(record.header)
  const answerConstraints = readConstraints(record.answerConstraints)
  const options = readFitting(record.options, (entry) => {
    const option = asRecord(entry)
    // Among fixed choices even an empty label can be the one to choose.
    const label = answerConstraints?.choices ? readText(option?.label) : readName(option?.label)
    const description = readName(option?.description)
    return label === null ? null : { label, ...(description && { description }) }
  })
  // `options` is present, perhaps empty, whenever a list was sent, and absent otherwise.
  return {
    ...(id && { id }),
    question,
    ...(header && { header }),
    ...(Array.isArray(record.options) && { options }),
    multiSelect: record.multiSelect === true,
    ...(answerConstraints && { answerConstraints }),
  }
}

export const normalizeAskQuestions = (raw: unknown): AskQuestion[] => readFitting(raw, readQuestion)

/** Under which the answers of a request hold the answer to a question. */
export const answerKey = ({ id, question }: Pick<AskQuestion, 'id' | 'question'>): string => id ?? question
