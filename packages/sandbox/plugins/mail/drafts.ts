import type { OpenRecord } from 'tamber-shared/records'

/** A mail that waits on this computer until its user sends it. */
export interface Draft {
  /** Stays when the agent writes the mail anew; `key` belongs to one card. */
  draftId: string
  key: string
  values: Record<string, string>
  state: 'draft' | 'sending' | 'sent' | 'deleted'
  deadline: number
  revision: number
  /** The card that has taken the place of this one. */
  supersededBy?: string
}
export interface Attachment {
  key: string
  filename: string
  bytes?: number
  mimeType?: string
  contentId?: string
  previewUrl?: string
}

const SPROUT = 'sprout@garden.example'
const LABELS: Record<string, string> = { to: 'To', cc: 'Cc', bcc: 'Bcc', subject: 'Subject' }
const KINDS: Record<string, string> = {
  bodyHtml: 'mail-html',
  quoteHtml: 'hidden',
  attachmentItems: 'mail-attachments',
  ...{ to: 'recipients', cc: 'recipients', bcc: 'recipients' },
}

const LINE = '<p style="margin:0 0 12px;font-family:Georgia,serif;color:#203020;line-height:1.5">'
/** With `length`, the catalogue goes along: its source has about so many characters. */
export function firstDraft(day: string, picture: string, length = 0): Record<string, string> {
  const bags = Array.from({ length: Math.floor(length / 100) }, (_, at) => `${LINE}Bag ${at + 1}</p>`)
  const sprout: Attachment = {
    ...{ key: 'sprout', filename: 'sprout.png', mimeType: 'image/png' },
    ...{ contentId: SPROUT, previewUrl: picture },
  }
  return {
    ...{
      to: 'Fern Green <fern@garden.example>, "Field, Rosa" <rosa@seeds.example>',
      cc: '',
      bcc: '',
      subject: 'Seeds',
    },
    body: `Dear Fern,\n\nthe seeds come on ${day}.`,
    bodyHtml: `<table width="560"><tr><td style="padding:8px">
  <table><tr><td><b>Dear&nbsp;Fern,</b></td></tr>
  <tr><td>the seeds come on <i>${day}</i>.</td></tr></table>
  <p><img src="cid:${SPROUT}" width="240" alt="A sprout"></p>${bags.join('')}
</td></tr></table>`,
    attachmentItems: JSON.stringify([sprout]),
  }
}

/** What stands on the draft's card. */
export function blocksOf(draft: Draft): OpenRecord[] {
  const { draftId, key, values, state, deadline, revision, supersededBy } = draft
  const form = Object.entries(values).map(([name, value]) => ({
    ...{ name, label: LABELS[name] ?? 'Text', value, ...(KINDS[name] && { kind: KINDS[name] }) },
  }))
  const item = (verb: string, label: string, more: object = {}) => ({
    ...{ id: `mail:${verb}:${key}`, label, disabled: false, ...more },
  })
  const pendingSend = { deadline, label: 'Goes out in {seconds} s', cancelLabel: 'Take back', sendNowLabel: 'Send now' }
  const attachments = (JSON.parse(values.attachmentItems ?? '[]') as Attachment[]).map(({ filename }) => filename)
  const mail = {
    ...{ accountId: 'ada', draftId, key, from: 'ada@garden.example', fromLabel: 'From', fields: form, attachments },
    ...{ state, sendLabel: 'Send mail', status: state === 'sent' ? 'The mail is sent.' : 'Draft' },
    ...(supersededBy && { supersededBy }),
    ...(state === 'sending' && { pendingSend }),
  }
  const items = {
    draft: [item('send', 'Send mail', { submit: true, primary: true })],
    sending: [item('cancel', 'Take back'), item('now', 'Send now')],
    sent: [item('continue', 'Write another')],
    deleted: [],
  }[state]
  const data = {
    ...{ pluginId: 'mail', revision: String(revision), items, form, mail, changeAction: `mail:change:${key}` },
    ...{ mailUpload: true, taskArchive: { auto: state === 'sent' } },
  }
  return [{ id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: values.body ?? '', data }]
}
