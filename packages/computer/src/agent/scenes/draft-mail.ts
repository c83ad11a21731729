/*
 * Hands mail requests to the mail plugin for a draft or a rewrite; the third scene only answers
 * with a link.
 */
import type { Scene } from '../scene.ts'
import { usePlugin } from '../use-plugin.ts'

export const draftMail: Scene = {
  words: /\bmail draft\b|\bdraft a mail\b|^\[wisp:mail\]/i,
  about: `"draft a mail"    a mail to correct and send; it can be taken back for ten seconds, then lies in sent-mail;
                      "of 60000 characters" makes it as long`,
  async play(turn) {
    // "draft a mail of 60000 characters" gives 60000. Without such words the length is 0, which is
    // passed on all the same.
    const length = Number(/of (\d+) characters/.exec(turn.request)?.[1] ?? 0)
    await usePlugin(turn, 'mail', 'draft', { to: 'Fern', length })
    await turn.say('The draft is ready. Read it before you send it.', { isLast: true })
  },
}

export const rewriteMail: Scene = {
  words: /\brewrite the mail\b/i,
  about: '"rewrite the mail" a new draft takes the place of the last one',
  async play(turn) {
    // No arguments go along, so it is left to the plugin to know which draft is replaced.
    await usePlugin(turn, 'mail', 'rewrite')
    await turn.say('I wrote it anew.', { isLast: true })
  },
}

export const linkMail: Scene = {
  words: /\bmail thread\b/i,
  about: '"mail thread"     it links to a mail among others; the last one has a picture that tells when it is read',
  async play(turn) {
    const link = 'https://mail.garden.example/m/8'
    await turn.say(`Rosa has answered: [the bill for the seeds](${link}).`, { isLast: true })
  },
}
