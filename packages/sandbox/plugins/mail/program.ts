import { randomUUID } from 'node:crypto'
import { readFileSync } from 'node:fs'
import type { BeginPlugin } from 'computer/plugins/program'
import type { OpenRecord } from 'tamber-shared/records'
import { type Attachment, blocksOf, type Draft, firstDraft } from './drafts.ts'
import { addressOf, countLetters, readLetter } from './inbox.ts'

const TAKE_BACK_MS = 10_000
type Drafts = Record<string, Draft>

/** The task and the call that a card belongs to. */
const partsOf = (cardId: string) => JSON.parse(cardId) as [sessionId: string, callId: string]

const begin: BeginPlugin = (computer) => {
  const drafts = () => computer.kept<Drafts>('drafts', {})
  const readMails = () => computer.kept<string[]>('read', [])
  const keep = (cardId: string, draft: Draft) => {
    const next = { ...drafts(), [cardId]: { ...draft, revision: draft.revision + 1 } }
    computer.keep('drafts', next)
    computer.setAtWork(Object.values(next).some(({ state }) => state === 'sending'))
    computer.cardChanged(cardId)
  }
  const picture = () =>
    computer.keepPicture(readFileSync(new URL('pictures/sprout.png', import.meta.url), 'base64'), 'png')
  const latestIn = (sessionId: string) =>
    Object.entries(drafts()).findLast(([cardId, { supersededBy }]) => partsOf(cardId)[0] === sessionId && !supersededBy)

  async function sendNow(cardId: string): Promise<void> {
    const draft = drafts()[cardId]
    if (draft?.state !== 'sending') return
    const { to, subject, bodyHtml } = draft.values
    keep(cardId, { ...draft, state: 'sent' })
    const headers = ['From: ada@garden.example', `To: ${to}`, `Subject: ${subject}`]
    const eml = [...headers, 'Content-Type: text/html; charset=utf-8', '', bodyHtml].join('\r\n')
    await computer.writeFile(`sent-mail/${draft.key}.eml`, eml)
    computer.notify('The mail is sent.')
  }
  const sendLater = (cardId: string, { deadline }: Draft) =>
    setTimeout(() => void sendNow(cardId), Math.max(0, deadline - Date.now()))

  /** The mail keeps its place in the outbox; the old card points to the new one. */
  function replace(cardId: string, values: Draft['values'], before?: [string, Draft]): void {
    const draftId = before?.[1].draftId ?? randomUUID()
    keep(cardId, { draftId, key: randomUUID(), values, state: 'draft', deadline: 0, revision: 0 })
    if (before) keep(before[0], { ...before[1], supersededBy: partsOf(cardId)[1] })
  }

  async function readMail(url: string, opened: boolean, sessionId: string): Promise<OpenRecord> {
    const message = readLetter(url, await picture())
    if (!message) return { supported: false }
    if (!opened) return { supported: true }
    if (!readMails().includes(url)) computer.keep('read', [...readMails(), url])
    computer.send('read', { url })
    const draft = latestIn(sessionId)
    return { supported: true, message, providerId: 'mail', ...(draft && { draftCallId: partsOf(draft[0])[1] }) }
  }

  for (const [cardId, draft] of Object.entries(drafts())) if (draft.state === 'sending') sendLater(cardId, draft)

  return {
    async tool(name, input, cardId) {
      if (name === 'read_mail') {
        const structured = await readMail(String(input.url), input.opened === true, String(input.sessionId))
        return { text: 'The mail is read.', structured }
      }
      if (!cardId) throw new Error('A draft needs a place')
      if (name === 'draft') replace(cardId, firstDraft('Monday', await picture(), Number(input.length ?? 0)))
      else if (name === 'rewrite')
        replace(cardId, firstDraft('Wednesday', await picture()), latestIn(partsOf(cardId)[0]))
      else throw new Error('Mail has no such tool')
      return { text: 'The draft is ready.' }
    },
    card(cardId) {
      const draft = drafts()[cardId]
      return draft ? blocksOf(draft) : null
    },
    act(cardId, actionId, { formValues, mailAttachment }) {
      const draft = drafts()[cardId]
      if (!draft) throw new Error('No such draft')
      const values = { ...draft.values, ...(formValues as Draft['values'] | undefined) }
      const verb = actionId.split(':')[1]
      const isDraft = draft.state === 'draft'
      if (verb === 'change' && isDraft) return keep(cardId, { ...draft, values })
      if (verb === 'attach' && isDraft) {
        const { name, bytes } = mailAttachment as { name: string; bytes?: number }
        const items = JSON.parse(values.attachmentItems ?? '[]') as Attachment[]
        items.push({ key: randomUUID(), filename: name, ...(bytes !== undefined && { bytes }) })
        return keep(cardId, { ...draft, values: { ...values, attachmentItems: JSON.stringify(items) } })
      }
      if (verb === 'send' && isDraft) {
        const sending = { ...draft, values, state: 'sending', deadline: Date.now() + TAKE_BACK_MS } as const
        keep(cardId, sending)
        sendLater(cardId, sending)
        return
      }
      if (verb === 'now') return sendNow(cardId)
      if (verb === 'cancel' && draft.state === 'sending') return keep(cardId, { ...draft, state: 'draft' })
      if (verb === 'continue' && draft.state === 'sent') {
        const next = { ...draft, draftId: randomUUID(), key: randomUUID(), state: 'draft' } as const
        return keep(cardId, { ...next, values: { ...firstDraft('Monday', ''), attachmentItems: '[]' } })
      }
      throw new Error('The mail is not where this button thinks it is')
    },
    async request({ path }) {
      const isRead = (url: string) => readMails().includes(url)
      if (path === '/mails') {
        const letters = Array.from({ length: countLetters }, (_, at) => readLetter(addressOf(at + 1), ''))
        return letters
          .map((letter, at) => ({ number: at + 1, from: letter?.from, subject: letter?.subject, date: letter?.date }))
          .map((row) => ({ ...row, isRead: isRead(addressOf(row.number)) }))
          .reverse()
      }
      const number = Number(/^\/mails\/(\d+)$/.exec(path)?.[1])
      const { message } = await readMail(addressOf(number), true, '')
      if (!message) throw new Error('No such mail')
      return message
    },
  }
}
export default begin
