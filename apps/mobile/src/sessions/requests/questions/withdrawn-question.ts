import { digestOf } from 'tamber-shared/digest'
import type { PendingInteraction } from 'tamber-shared/records'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { asRecord } from '@/lib/read-record'
import { buildQueuedTextMessage } from '../../composer/queue/queued-text-message'
import { normalizeAskQuestions } from '../../conversation/requests/ask-questions'
import {
  asyncQuestionNeedsSupplement,
  formatAsyncQuestionReplyDisplay,
  formatAsyncQuestionSupplement,
} from '../../conversation/requests/async-question-replies'

interface WithdrawnAnswer {
  transport: Pick<MobileTamberTransport, 'aroundMessagesByClientId' | 'getSession' | 'input' | 'resolveInteraction'>
  sessionId: string
  requestId: string
  item: PendingInteraction
  decision: object
  /** The queue stood still when the card was drawn: an answer must not set the agent to work against the user's will. */
  wasPaused: boolean
  isRunning: boolean
  /** False once the question is gone or the queue was paused meanwhile. */
  isCurrent: () => boolean
  onProjection: (projection: unknown) => void
}

/**
 * Answers a question that the computer may have given up while the user was writing: then the answer follows as a
 * message. False when it became pointless on the way.
 */
export async function answerWithdrawnQuestion(answer: WithdrawnAnswer): Promise<boolean> {
  const { transport, sessionId, requestId, item, decision, isCurrent } = answer
  const readOutcome = async () => {
    const { persistId } = item
    if (!persistId || !isCurrent()) return null
    const rows = await transport.aroundMessagesByClientId(sessionId, persistId, { radius: 0 })
    return rows.find(({ clientId, role }) => clientId === persistId && role === 'ask_user')?.content
  }
  const resolve = () => transport.resolveInteraction(requestId, decision)
  const needsMessage = await asyncQuestionNeedsSupplement(resolve, readOutcome, requestId)
  if (!isCurrent()) return false
  const questions = normalizeAskQuestions(item.request.questions)
  const answers = asRecord(asRecord(decision)?.answers) ?? {}
  const text = formatAsyncQuestionSupplement(questions, answers)
  if (!needsMessage || !text) return true

  const session = await transport.getSession(sessionId)
  if (!isCurrent()) return false
  // The same answer has the same id, however often it is sent.
  const clientId = `question-reply:${requestId}:${digestOf(text)}`
  const shown = formatAsyncQuestionReplyDisplay(questions, answers)
  const message = {
    ...buildQueuedTextMessage(session, shown, new Date(), clientId, { planMode: false }),
    text: formatAsyncQuestionSupplement(questions, answers, { late: !answer.isRunning }),
  }
  if (!answer.wasPaused) {
    const wasSteered: unknown = await transport.input.steer(sessionId, message, { touchUserSend: true })
    if (typeof wasSteered !== 'boolean') throw new Error('Supplement receipt unavailable')
    if (wasSteered) {
      // It waits in the queue until the agent takes it up, and nobody else would show it there.
      const queue = await transport.input.getProjection(sessionId).catch(() => null)
      if (queue && isCurrent()) answer.onProjection(queue)
      return true
    }
    if (!isCurrent()) return false
  }
  let projection = await transport.input.enqueue(sessionId, message, { sendAtMs: Date.now() })
  if (!isCurrent()) return false
  if (answer.wasPaused && projection.queuePaused === true) {
    projection = await transport.input.resume(sessionId)
    if (!isCurrent()) return false
  }
  answer.onProjection(projection)
  return true
}
