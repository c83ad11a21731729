/*
 * Plays late answers against a made-up computer that notes which input calls reach it, and in what
 * order. What it is told decides its replies, while answer supplies a running agent, a queue that
 * was not paused and a card that is still current, unless a test says otherwise. Showing the queue
 * is noted in the same list, so one comparison covers both what was sent and what was displayed.
 */
import { expect, test } from 'vitest'
import { answerWithdrawnQuestion } from './withdrawn-question'

/**
 * The persistId has to match the clientId of the row that the computer returns, or the outcome is
 * not found.
 */
const item = {
  request: { kind: 'ask_user_question', requestId: 'r', questions: [{ id: 'pot', question: 'Which pot?' }] },
  persistId: 'row',
}
const decision = { kind: 'ask_user_question', answers: { pot: 'The blue one' } }

/** A computer that gave the question up, or as told. */
function computer(told: { status?: string; accepted?: boolean; steered?: unknown; paused?: boolean } = {}) {
  // Told nothing, it has cancelled the question and refuses to steer, so an answer goes on to the
  // queue.
  const { status = 'cancelled', accepted = false, steered = false, paused = false } = told
  const calls: string[] = []
  const messages: { clientId: string; text: string }[] = []
  const take =
    (name: string, answer: unknown) =>
    async (_: string, message?: { clientId: string; text: string }): Promise<never> => {
      calls.push(name)
      if (message) messages.push(message)
      return answer as never
    }
  const transport = {
    resolveInteraction: async () => ({ accepted }) as never,
    aroundMessagesByClientId: async () => [
      { clientId: 'row', role: 'ask_user', content: { requestId: 'r', status } } as never,
    ],
    getSession: async () => ({ id: 's', workingDir: '/garden' }) as never,
    input: {
      steer: take('steer', steered),
      enqueue: take('enqueue', { sessionId: 's', queuePaused: paused }),
      getProjection: take('read', { sessionId: 's' }),
      resume: take('resume', { sessionId: 's', queuePaused: false }),
    },
  } as unknown as Parameters<typeof answerWithdrawnQuestion>[0]['transport']
  const answer = (part: object = {}) =>
    answerWithdrawnQuestion({
      ...{ transport, sessionId: 's', requestId: 'r', item, decision },
      ...{ wasPaused: false, isRunning: true, isCurrent: () => true, onProjection: () => calls.push('shown') },
      ...part,
    })
  return { calls, messages, answer }
}

test.each([
  ['was taken as an answer', { accepted: true }, []],
  ['was taken, but the reply got lost', { status: 'answered' }, []],
  ['joins the turn at work', { steered: true }, ['steer', 'read', 'shown']],
  ['becomes the next input', {}, ['steer', 'enqueue', 'shown']],
])('a late answer %s', async (_, told, calls) => {
  const host = computer(told)
  expect(await host.answer()).toBe(true)
  expect(host.calls).toEqual(calls)
})

test('the same answer is the same message, however often it is sent', async () => {
  const host = computer()
  await host.answer()
  await host.answer({ isRunning: false })
  // Each answer sends two messages, steer and then enqueue, so the third is the first of the
  // second answer. Its text differs because the agent no longer runs; the id is made from the text
  // without that difference.
  const [first, , second] = host.messages
  expect(first?.clientId).toMatch(/^question-reply:r:[\da-f]{64}$/)
  expect(second?.clientId).toBe(first?.clientId)
  expect(second?.text).not.toBe(first?.text)
})

test('a queue that stood still when the card was drawn goes on with the answer', async () => {
  const host = computer({ paused: true })
  expect(await host.answer({ wasPaused: true })).toBe(true)
  expect(host.calls).toEqual(['enqueue', 'resume', 'shown'])
})

test('nothing is sent for a question that went away, and an unclear reply is a failure', async () => {
  const host = computer()
  // Current only until the first call is noted, so the answer ends after steer and before enqueue.
  expect(await host.answer({ isCurrent: () => host.calls.length === 0 })).toBe(false)
  expect(host.calls).toEqual(['steer'])
  await expect(computer({ status: 'pending' }).answer()).rejects.toThrow('not confirmed')
  await expect(computer({ steered: 'yes' }).answer()).rejects.toThrow('receipt unavailable')
})
