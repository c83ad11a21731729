/*
 * Calls `setSprinkler` for this session and then closes the turn with a message, without waiting
 * for the sprinkler to finish.
 */
import { setSprinkler } from '../../collections/watering.ts'
import type { Scene } from '../scene.ts'

export const startSprinkler: Scene = {
  words: /\bsprinkler\b/i,
  about: '"sprinkler"       a card beside the task: while its machine is busy, nobody can write there',
  async play(turn) {
    setSprinkler(turn.desktop, turn.sessionId)
    await turn.say('The sprinkler runs. You can write again when it is done.', { isLast: true })
  },
}
