/*
 * Adds the mail draft to the session first, because the output of the tool call names the card by
 * the id that this returns, and then ends the turn.
 */
import { addMailDraft } from '../../plugins/mail-card.ts'
import type { Scene } from '../scene.ts'

export const draftMail: Scene = {
  words: /\bmail draft\b|\bdraft a mail\b/i,
  about: '"draft a mail"    a mail to correct and send; it can be taken back for ten seconds, then lies in sent-mail',
  async play(turn) {
    const cardId = addMailDraft(turn.desktop, turn.sessionId)
    await turn.use('mcp__mail__draft', { to: 'Fern' }, async () => JSON.stringify({ zqt_card_id: cardId }))
    await turn.say('The draft is ready. Read it before you send it.', { isLast: true })
  },
}
