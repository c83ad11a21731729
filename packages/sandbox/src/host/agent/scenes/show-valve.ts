/*
 * Adds a valve card to the session and then records a tool call whose JSON result carries the
 * card's id, so the card must exist before the call.
 */
import { addValveCard } from '../../plugins/valve-card.ts'
import type { Scene } from '../scene.ts'

export const showValve: Scene = {
  words: /\bvalve\b/i,
  about: '"valve"           a plugin’s card with buttons and a form, which open and close the garden’s valve',
  async play(turn) {
    const cardId = addValveCard(turn.desktop, turn.sessionId)
    await turn.use('mcp__meter__show_valve', {}, async () => JSON.stringify({ zqt_card_id: cardId }))
    await turn.say('Here is the valve. You can open it yourself.', { isLast: true })
  },
}
