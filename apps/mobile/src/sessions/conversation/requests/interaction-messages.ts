/*
 * Turns stored rows of questions and plan reviews into entries of the conversation history. A
 * question row that has nothing to show gives null, while a plan review gives an entry in every
 * case, with an unknown status read as expired. The heading of a plan is found by cutting the
 * status back out of the label, so the label's prefix has to stay the same in both places.
 */
import { contentRecord, jsonText, messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { answerForPeople } from 'tamber-shared/interactions'
import type { MessageRow } from 'tamber-shared/records'
import { i18n } from '@/i18n/i18n'
import { asRecord, readName, readOneOf, type UnknownRecord } from '@/lib/read-record'
import { messageBase } from '../messages/message-base'
import type { NormalizedMessage } from '../messages/normalized-message'
import { answerKey, normalizeAskQuestions } from './ask-questions'

const EXCERPT_LINES = 3

/** The record's values as texts. */
export function readStringRecord(value: unknown): Map<string, string> {
  // Null and undefined become '', and 5 becomes '5', so lookups deal with strings alone.
  const textOf = (member: unknown) => (typeof member === 'object' && member ? jsonText(member) : String(member ?? ''))
  // A Map has no inherited names, so a question with the text 'constructor' finds no answer by
  // accident.
  return new Map(Object.entries(asRecord(value) ?? {}).map(([name, member]) => [name, textOf(member)]))
}

function questionsAndAnswers(content: UnknownRecord): [question: string, answer: string][] {
  const answers = readStringRecord(content.answers)
  // The answer key goes before the question text, and an empty answer under it still wins, because
  // ?? passes over only a missing one.
  const pairs = normalizeAskQuestions(content.questions).map((question): [string, string] => [
    question.question,
    answerForPeople(answers.get(answerKey(question)) ?? answers.get(question.question) ?? ''),
  ])
  // Content without usable questions is read as a single question with its reply.
  if (pairs.length > 0) return pairs
  return [[readName(content.question) ?? messageContentToPreview(content), readName(content.reply) ?? '']]
}

/** The outcome of a question. One that still waits belongs to the panel of pending requests. */
export function normalizeAskUser(row: MessageRow, pendingQuestionIds?: ReadonlySet<string>): NormalizedMessage | null {
  const content = contentRecord(row.content)
  const status = readOneOf(content?.status, ['answered', 'cancelled', 'expired', 'pending'])
  if (!content || !status) return null
  // Without the set of ids every pending row is hidden. With it, a pending row that the set lacks
  // is shown as unanswered.
  if (status === 'pending' && (!pendingQuestionIds || pendingQuestionIds.has(readName(content.requestId) ?? '')))
    return null
  const reason = status === 'cancelled' ? readName(content.withdrawalReason) : null
  const unanswered = reason
    ? `${i18n.t('interaction.panel.questionWithdrawn')} · ${reason}`
    : i18n.t('interaction.panel.questionUnanswered')
  // Pairs with neither text drop out. An answered question with an empty answer reads 'A:
  // (skipped)'.
  const body = questionsAndAnswers(content)
    .filter(([question, answer]) => question || answer)
    .map(([question, answer]) =>
      [`Q: ${question}`, status === 'answered' ? `A: ${answer || '(skipped)'}` : unanswered].join('\n'),
    )
    .join('\n\n')
  return body === '' ? null : { ...messageBase(row), kind: 'ask_user', label: 'ask_user', body }
}

function planExcerpt(plan: unknown): string {
  // Blank lines turn into empty arrays, which flatMap removes, so they do not use up the excerpt:
  // five lines of which two are blank fit without '...'.
  const lines = (readName(plan) ?? '').split('\n').flatMap((line) => line.trim() || [])
  return [...lines.slice(0, EXCERPT_LINES), ...(lines.length > EXCERPT_LINES ? ['...'] : [])].join('\n')
}

export function normalizePlanReview(row: MessageRow): NormalizedMessage {
  const content = contentRecord(row.content)
  const status = readOneOf(content?.status, ['approved', 'revised', 'pending', 'cancelled']) ?? 'expired'
  const excerpt = planExcerpt(content?.plan)
  // Feedback counts for a revised plan only. It then takes the body and the excerpt moves below
  // it; otherwise the excerpt is the body and is not repeated.
  const feedback = status === 'revised' ? readName(content?.feedback) : null
  return {
    ...messageBase(row),
    ...{ kind: 'plan_review', label: `plan_review:${status}`, body: feedback ?? excerpt },
    ...(feedback && excerpt && { secondaryBody: excerpt }),
  }
}

/** Names the text above a plan of the history: without it, what the user answered reads like the agent's words. */
export function planHeadingKey({ label }: NormalizedMessage): string {
  const status = label.slice('plan_review:'.length)
  return status === 'revised' || status === 'approved'
    ? `interaction.plan.${status}`
    : 'interaction.kinds.plan_review.label'
}
