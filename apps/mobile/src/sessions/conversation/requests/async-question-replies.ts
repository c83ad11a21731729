/*
 * Turns the answers to an agent's questions into message text, and decides whether such a message
 * is needed at all. Answers are first paired with their questions; the pairs then become either
 * JSON between two marker strings or quoted text, and the display function turns the JSON back
 * into quotes. Writing and reading therefore have to agree on the markers, the late suffix and the
 * field names. The check before sending tries the direct reply first and reads the stored outcome
 * only when no acceptance came back.
 */
import {
  ASYNC_QUESTION_LATE_SUFFIX,
  ASYNC_QUESTION_REPLY_CLOSE,
  ASYNC_QUESTION_REPLY_OPEN,
  answerForPeople,
} from 'tamber-shared/interactions'
import { withDeadline } from '@/lib/abort'
import { type Clock, systemClock } from '@/lib/clock'
import { asRecord, own, parseJson, readList, readText } from '@/lib/read-record'
import { type AskQuestion, answerKey } from './ask-questions'

/**
 * Agents may ask without stopping. By the time the user answers, the computer may have withdrawn the question, and the
 * answer goes out as a message instead.
 */
export type QuestionAnswers = Readonly<Record<string, unknown>>
interface QuestionReply {
  questionItemId?: string
  question: string
  answer: string
}

const RECEIPT_TIMEOUT_MS = 15_000
const CLIENT_ID_PREFIX = 'question-reply:'

/**
 * Looks for an answer under the answer key, then the question text, then the header. The first
 * defined value wins even if it is blank, and a blank answer drops its question from the result.
 */
function repliesOf(questions: readonly AskQuestion[], answers: QuestionAnswers): QuestionReply[] {
  return questions.flatMap((question) => {
    const names = [answerKey(question), question.question, ...(question.header ? [question.header] : [])]
    const answer = readText(names.map((name) => own(answers, name)).find((value) => value !== undefined))?.trim()
    if (!answer) return []
    return [{ ...(question.id && { questionItemId: question.id }), question: question.question, answer }]
  })
}

const quoted = (question: string) =>
  question
    .split(/\r?\n/)
    .map((line) => `> ${line}`)
    .join('\n')
const quotedForm = (replies: readonly QuestionReply[]) =>
  replies.map(({ question, answer }) => `${quoted(question)}\n\n${answer}`).join('\n\n')
const shownForm = (replies: readonly QuestionReply[]) =>
  quotedForm(replies.map((reply) => ({ ...reply, answer: answerForPeople(reply.answer) })))

/**
 * Compares the id as raw text, so the same JSON array written with a space after its bracket would
 * not match.
 */
const isFromAsyncTool = ({ id }: AskQuestion) => !!id?.startsWith('["request_user_input_async",')

/** What the agent reads. */
export function formatAsyncQuestionSupplement(
  questions: readonly AskQuestion[],
  answers: QuestionAnswers,
  { late = false }: { late?: boolean } = {},
): string {
  const replies = repliesOf(questions, answers)
  if (replies.length === 0) return ''
  // One question from elsewhere puts the whole message in quoted form, even if that question has
  // no answer.
  const text = questions.every(isFromAsyncTool)
    ? `${ASYNC_QUESTION_REPLY_OPEN}${JSON.stringify(replies)}${ASYNC_QUESTION_REPLY_CLOSE}`
    : quotedForm(replies)
  return late ? text + ASYNC_QUESTION_LATE_SUFFIX : text
}

/** What the user sees of it. */
export const formatAsyncQuestionReplyDisplay = (questions: readonly AskQuestion[], answers: QuestionAnswers): string =>
  shownForm(repliesOf(questions, answers))

export function asyncQuestionReplyDisplayText(text: string): string {
  // The suffix stands after the closing marker, so it has to go before the markers are checked.
  const sent = text.endsWith(ASYNC_QUESTION_LATE_SUFFIX) ? text.slice(0, -ASYNC_QUESTION_LATE_SUFFIX.length) : text
  if (!sent.startsWith(ASYNC_QUESTION_REPLY_OPEN) || !sent.endsWith(ASYNC_QUESTION_REPLY_CLOSE)) return sent
  const json = sent.slice(ASYNC_QUESTION_REPLY_OPEN.length, -ASYNC_QUESTION_REPLY_CLOSE.length)
  const replies = readList(parseJson(json), (value): QuestionReply | null => {
    const { question, answer } = asRecord(value) ?? {}
    return typeof question === 'string' && typeof answer === 'string' ? { question, answer } : null
  })
  // If no reply can be read from the JSON, the text is shown as it was sent, markers included.
  return replies?.length ? shownForm(replies) : sent
}

/** What becomes of a half-written answer when its question is withdrawn: the draft of a message. */
export function withdrawnQuestionDraftText(text: string, answers: readonly string[], stored?: string | null): string {
  const typed = text.trim()
  // A typed text that equals one of the answers moves to the end instead of appearing twice: 'B'
  // with the answers B and C gives C, then B.
  if (answers.length > 0)
    return [...answers.filter((answer) => answer !== typed), ...(text === '' ? [] : [text])].join('\n')
  // Typed text outranks the stored draft, which is used as it stands when it holds no list.
  if (text !== '' || !stored) return text
  return readList(parseJson(stored), (entry) => readText(entry))?.join('\n') ?? stored
}

/** Whether the answer must still be sent as a message, because the computer did not take it as one. */
export async function asyncQuestionNeedsSupplement(
  resolve: () => Promise<unknown>,
  read: () => Promise<unknown>,
  requestId: string,
  clock: Clock = systemClock,
): Promise<boolean> {
  // Calling resolve inside then turns a synchronous throw into a rejection, so the catch below
  // covers it too.
  const submission = Promise.resolve().then(resolve)
  const timeout = () => new Error('Interaction receipt timeout')
  const receipt = await withDeadline(submission, RECEIPT_TIMEOUT_MS, clock, timeout).catch(() => null)
  if (asRecord(receipt)?.accepted === true) return false
  // A refusal, a failure and a timeout all lead here. If this read fails or holds broken JSON, the
  // error goes to the caller.
  const stored = await read()
  const outcome = asRecord(typeof stored === 'string' ? JSON.parse(stored) : stored)
  const status = outcome?.requestId === requestId ? outcome.status : null
  if (status === 'answered') return false
  if (status === 'cancelled') return true
  // Returning true could deliver the answer twice and returning false could lose it, so an unclear
  // outcome has to be an error.
  throw new Error('Interaction decision was not confirmed')
}

export const isAsyncQuestionReplyClientId = (clientId: string | null | undefined): boolean =>
  !!clientId?.startsWith(CLIENT_ID_PREFIX)

/** The id ends with the hash of the answer, which only an answered question has. */
export const isAnsweredAsyncQuestionClientId = (clientId: string | null | undefined): boolean =>
  !!clientId && /^question-reply:.+:[\da-f]{64}$/s.test(clientId)
