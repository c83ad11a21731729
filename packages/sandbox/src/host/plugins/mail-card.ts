/*
 * Shows mail drafts as cards with a form and buttons, and carries out what is pressed on them. A
 * draft moves from `draft` to `sending`, where it can be taken back until the deadline, and then
 * to `sent`, when it is written as an `.eml` file. Drafts live in the store under one key, and
 * each change made through a card goes through `keep`, which raises the revision and tells the
 * phones.
 */
import { randomUUID } from 'node:crypto'
import type { OpenRecord } from 'tamber-shared/records'
import { fields, text } from '../channels/arguments.ts'
import type { Desktop } from '../desktop.ts'
import { conflict, unknownId } from '../refusal.ts'

const MAILS = 'mail drafts'
const TAKE_BACK_MS = 10_000

/** A draft that waits on this computer until its user sends it. */
interface Mail {
  key: string
  values: Record<string, string>
  state: 'draft' | 'sending' | 'sent'
  /**
   * In the clock's milliseconds; it matters only while the state is `sending`, and is 0 in a new
   * draft.
   */
  deadline: number
  revision: number
}
const BODY = `<table width="560"><tr><td style="padding:8px">
  <table><tr><td><b>Dear&nbsp;Fern,</b></td></tr>
  <tr><td>the seeds come on <i>Monday</i>.</td></tr></table>
</td></tr></table>`
const LABELS: Record<string, string> = {
  to: 'To',
  cc: 'Cc',
  bcc: 'Bcc',
  subject: 'Subject',
  body: 'Text',
  bodyHtml: 'Text',
}

function blocksOf({ key, values, state, deadline, revision }: Mail): OpenRecord[] {
  const form = Object.entries(values).map(([name, value]) => ({
    ...{ name, label: LABELS[name] ?? name, value },
    ...(name === 'bodyHtml' && { kind: 'mail-html' }),
    ...(['to', 'cc', 'bcc'].includes(name) && { kind: 'recipients' }),
  }))
  // The verb sits between the colons, as in `mail:send:<key>`, and `act` reads it from there; a
  // new button needs a branch in `act` too.
  const item = (verb: string, label: string, more: object = {}) => ({
    ...{ id: `mail:${verb}:${key}`, label, disabled: false, ...more },
  })
  const pendingSend = { deadline, label: 'Goes out in {seconds} s', cancelLabel: 'Take back', sendNowLabel: 'Send now' }
  const mail = {
    ...{ accountId: 'ada', draftId: key, key, from: 'ada@garden.example', fromLabel: 'From', fields: form },
    ...{ attachments: [], state, sendLabel: 'Send mail', status: state === 'sent' ? 'The mail is sent.' : 'Draft' },
    ...(state === 'sending' && { pendingSend }),
  }
  // The buttons follow the state, so a sent mail has none.
  const items = {
    draft: [item('send', 'Send mail', { submit: true, primary: true })],
    sending: [item('cancel', 'Take back'), item('now', 'Send now')],
    sent: [],
  }[state]
  const data = { pluginId: 'mail', revision: String(revision), items, form, mail, changeAction: `mail:change:${key}` }
  return [{ id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: values.body ?? '', data }]
}

/** Drafts, ten seconds to take a mail back, and what was sent as files. */
export function createMailCards({ store, push, files, options }: Desktop) {
  const { clock } = options
  const mails = () => store.value<Record<string, Mail>>(MAILS, {})
  const keep = (id: string, mail: Mail) => {
    // Puts back the whole record beside the other drafts, with the revision one higher: the first
    // change takes a new draft from 1 to 2. Callers must therefore pass the full mail and leave
    // the revision alone.
    store.setValue(MAILS, { ...mails(), [id]: { ...mail, revision: mail.revision + 1 } })
    const resourceRefs = [{ collectionId: 'plugin-results', kind: 'card', id }]
    push('tamber:remote-resources:changed', { collectionId: 'plugin-results', resourceRefs })
  }
  async function sendNow(id: string): Promise<void> {
    const mail = mails()[id]
    // Both the timer and the `now` button end here. If the user sends at once, the timer later
    // finds the state `sent` and returns, so the file is not written twice.
    if (mail?.state !== 'sending') return
    const { to, subject, bodyHtml } = mail.values
    // Marked before the file is awaited, so a second call during the write already sees `sent`.
    keep(id, { ...mail, state: 'sent' })
    const eml = `From: ada@garden.example\r\nTo: ${to}\r\nSubject: ${subject}\r\nContent-Type: text/html; charset=utf-8\r\n\r\n${bodyHtml}`
    await files.write(`sent-mail/${mail.key}.eml`, eml, files.root)
  }
  return {
    // Looks at own keys only, so an inherited name such as `toString` does not pass for a draft.
    has: (id: string) => Object.hasOwn(mails(), id),
    blocks(id: string) {
      const mail = mails()[id]
      return mail && blocksOf(mail)
    },
    async act(id: string, request: OpenRecord): Promise<OpenRecord> {
      const mail = mails()[id]
      if (!mail) throw unknownId('draft')
      const { formValues } = fields(request.input)
      const given = formValues === undefined ? {} : (fields(formValues) as Record<string, string>)
      // Submitted fields replace the stored ones, and fields that were not submitted stay. Only
      // `change` and `send` keep the result; `now` and `cancel` work with the stored values.
      const values = { ...mail.values, ...given }
      const verb = text(request.actionId, 'actionId').split(':')[1]
      if (verb === 'change' || verb === 'send') {
        // Once a mail is on its way its text is fixed; it has to be taken back before it can be
        // changed.
        if (mail.state !== 'draft') throw conflict('The mail is on its way')
        if (verb === 'change') keep(id, { ...mail, values })
        else {
          // The deadline shown on the card and the timer use the same span: sent at 50,000, it
          // goes out at 60,000.
          keep(id, { ...mail, values, state: 'sending', deadline: clock.now() + TAKE_BACK_MS })
          clock.setTimeout(() => void sendNow(id), TAKE_BACK_MS)
        }
      } else if (verb === 'now') await sendNow(id)
      else if (verb === 'cancel') {
        if (mail.state !== 'sending') throw conflict('The mail has gone')
        keep(id, { ...mail, state: 'draft' })
      } else throw unknownId('action')
      return { effects: [] }
    },
  }
}

export function addMailDraft({ store }: Desktop, sessionId: string): string {
  const callId = randomUUID()
  const values = {
    ...{ to: 'fern@garden.example', cc: '', bcc: '', subject: 'Seeds' },
    ...{ body: 'Dear Fern,\n\nthe seeds come on Monday.', bodyHtml: BODY },
  }
  const mail: Mail = { key: randomUUID(), values, state: 'draft', deadline: 0, revision: 1 }
  const drafts = store.value<Record<string, Mail>>(MAILS, {})
  // The card's id is the pair of session and call as JSON, while the caller gets just the call id
  // and has to combine the two in the same way to find the draft.
  store.setValue(MAILS, { ...drafts, [JSON.stringify([sessionId, callId])]: mail })
  return callId
}
