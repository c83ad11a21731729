/*
 * Plays a failure of the model that is overcome without the user. The resume state of the input
 * queue goes from pending to a client id and at last to null, while an empty user row marks the
 * new start in the history.
 */
import type { Scene } from '../scene.ts'

const RESUMES_AFTER_MS = 3_000

export const resumeByItself: Scene = {
  words: /\bhiccup\b/i,
  about: '"hiccup"          the model service fails; the computer takes the turn up again by itself',
  async play(turn) {
    const { sessionId, desktop } = turn
    const info = { error: 'API Error: The model service is overloaded. Try again later.', attempt: 1, maxAttempts: 3 }
    await turn.think('The first half of the beds is done.')
    try {
      desktop.inputs.resume(sessionId, { pending: info })
      // The queue itself is never pushed: whoever looks on reads it now.
      desktop.push('tamber:status-changed', { sessionId, isRunning: true })
      await turn.pause(RESUMES_AFTER_MS)
      // The queue's resume state and the row below share this id.
      const clientId = globalThis.crypto.randomUUID()
      desktop.inputs.resume(sessionId, { clientId })
      const told = { role: 'user', clientId, content: '' }
      const meta = { autoResume: true, autoResumeInfo: info }
      // The row's id and creation time are kept, so that the write after the work names the same
      // row, now with an `outcome`.
      const { id, createdAt } = turn.write({ ...told, agentMeta: meta })
      await turn.list()
      const outcome = { ...meta, autoResumeInfo: { ...info, outcome: 'succeeded' } }
      turn.write({ ...told, id, createdAt, agentMeta: outcome })
    } finally {
      // Also runs when the turn is stopped during the pause, so no resume state stays behind.
      desktop.inputs.resume(sessionId, null)
    }
    await turn.say('Here I am again, and now all beds are done.', { isLast: true })
  },
}
