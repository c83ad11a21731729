/*
 * Holds made-up mail: a newsletter, a thread of three messages, and a reply to that thread which
 * is still a draft. `visualMail` turns an address into the record of a mail, and the addresses
 * come from the same `urlOf` that the thread uses, so links and lookup agree. The draft is a card
 * whose fields reuse the people, the subject and the attachment of the thread. Nothing here
 * changes after the module has loaded.
 */
import type { OpenRecord } from 'tamber-shared/records'

export const VISUAL_MAIL_DRAFT_SESSION_ID = 'visual-mail-draft'
export const VISUAL_MAIL_DRAFT_CALL_ID = 'visual-mail-card'
export const MAIL_HOST = 'mail.fernlight.example'

/**
 * `visualMail` compares whole addresses, so one with a query or a slash added at the end finds
 * nothing.
 */
const urlOf = (messageId: string) => `https://${MAIL_HOST}/visual/${messageId}`
const PLAYER = 'Ada Lovelace <ada@example.com>'
const MIRA = 'Mira Holm <mira@fernlight.example>'
const TOMAS = 'Tomas Reed <tomas@fernlight.example>'
const TEAM = 'Playtest team <playtest@fernlight.example>'
const SUBJECT = 'Greenhouse level feedback'
/**
 * Describes an attachment without its content. The thread's mails and the draft share this one
 * object; the draft also carries it as JSON and by its file name.
 */
const NOTES = { key: 'notes', filename: 'playtest-notes.pdf', mimeType: 'application/pdf', bytes: 248_000 }

/**
 * The thread opens at its third message, the newest. The number is typed by hand and must be one
 * that `THREAD` gives out, or the address leads nowhere.
 */
export const VISUAL_MAIL_URLS = { newsletter: urlOf('visual-newsletter'), thread: urlOf('visual-thread-3') }

/**
 * Rows of sender, date and snippet, oldest first. The empty defaults are there for the types, as a
 * row is only known to be a list of strings.
 */
const THREAD = [
  [MIRA, 'Mon, 26 Oct 2026 09:12:00 +1300', "Here is the first round of notes from Saturday's session."],
  [TOMAS, 'Tue, 27 Oct 2026 16:40:00 +1300', 'Thank you! The camera issue is fixed in build 214.'],
  [MIRA, 'Sat, 31 Oct 2026 11:05:00 +1300', 'I can confirm the fix on build 214. Two small things are left.'],
].map(([from = '', date = '', snippet = ''], at) => {
  // Numbered by position from 1, so a row put in front shifts the ids and addresses of all that
  // follow.
  const messageId = `visual-thread-${at + 1}`
  return { messageId, url: urlOf(messageId), from, date, subject: SUBJECT, snippet }
})

/**
 * `text` goes in as markup and is not escaped. `style` follows the padding, so it can add to it or
 * replace it; an empty one leaves just the padding.
 */
const cell = (style: string, text: string) => `<tr><td style="padding:16px 32px;${style}">${text}</td></tr>`
const NEWSLETTER = `<!doctype html><html><body style="margin:0;background:#f2f4ef">
<table role="presentation" width="600" align="center" cellspacing="0" style="background:#ffffff;font-family:Arial,sans-serif;color:#26332b;line-height:1.5">
${cell('background:#2f7d55;color:#ffffff;letter-spacing:4px', 'FERNLIGHT<h1 style="letter-spacing:0;margin:8px 0">Your playtest pass is here</h1>')}
${cell('', '<p>Hello Ada,</p><p>thank you for joining us. You are among the first to walk through the new greenhouse.</p>')}
${cell('', '<div style="background:#e6f2ea;border-radius:8px;padding:16px"><b>Pass 0214</b><br>Saturday, 31 October 2026, 10:00</div>')}
${cell('', '<p>Bring headphones, if you have some: the rain is worth hearing.</p>')}
${cell('text-align:center', '<a href="https://fernlight.example/pass" style="background:#2f7d55;color:#ffffff;border-radius:24px;padding:12px 28px;text-decoration:none">View my pass</a>')}
${cell('', '<p>See you there,<br>the Fernlight team</p>')}
${cell('background:#26332b;color:#c8d4cc;font-size:12px', 'You get this mail because you asked for a playtest. Fernlight Studio, 12 Garden Lane, Wellington')}
</table></body></html>`

/**
 * Belongs to the draft as well: these two points are what the two lines in `FIXES` answer, in the
 * same order. The third snippet announces them as two small things.
 */
const FINDINGS = `1. A tooltip overlaps the inventory on small screens.
2. The night cycle starts a few seconds early after a save is loaded.

Everything else felt great. A call next week is welcome.

Mira`

/** The mail behind an address; null for any other address. */
export function visualMail(url: string): OpenRecord | null {
  // Spread before `cc: TEAM` in the thread's mail below, so that the team wins. The other way
  // round the empty text would replace it.
  const none = { cc: '', bcc: '' }
  if (url === VISUAL_MAIL_URLS.newsletter)
    return {
      ...{ accountId: 'visual', messageId: 'visual-newsletter', from: TEAM, to: PLAYER, ...none },
      ...{ subject: 'Ada, your playtest pass is here', date: 'Wed, 21 Oct 2026 09:55:03 +1300' },
      ...{ bodyText: 'Your playtest pass is here.', bodyHtml: NEWSLETTER, attachments: [] },
    }
  // Any of the three addresses opens its own message, with its sender, date and snippet, and each
  // brings the whole thread along as `conversation`.
  const entry = THREAD.find((one) => one.url === url)
  if (!entry) return null
  const { messageId, from, date, snippet } = entry
  return {
    ...{ accountId: 'visual', messageId, from, date, to: `${PLAYER}, ${TOMAS}`, ...none, cc: TEAM },
    ...{ subject: `Re: ${SUBJECT}`, bodyHtml: '', bodyText: `${snippet}\n\n${FINDINGS}`, attachments: [NOTES] },
    conversation: { threadId: 'visual-thread', messages: THREAD },
  }
}

/**
 * The change action, the send action and the mail itself all carry this key, which marks them as
 * belonging to one draft.
 */
const DRAFT_KEY = '6f1c2d3e-4a5b-4c6d-8e7f-901234567890'
const FIXES = [
  'The tooltip moves above the inventory on small screens.',
  'The night cycle waits until a save has loaded.',
]
const OPENING = 'Thank you for confirming build 214. Both issues are logged:'
const CLOSING = 'Shall we talk next week, on Tuesday or Wednesday afternoon?'
/**
 * Plain and HTML body are built from the same sentences, so the two say the same. Here the fixes
 * stand on lines of their own, without numbers.
 */
const BODY = `Hi Mira,\n\n${OPENING}\n\n${FIXES.join('\n')}\n\n${CLOSING}\n\nAda`
/**
 * The numbers come from the ordered list. Without `join('')` the template would put commas between
 * the items. The sentences are not escaped, so they must not hold characters that mean something
 * in HTML.
 */
const BODY_HTML = `<div style="font-family:Arial,sans-serif;line-height:1.5"><p>Hi Mira,</p><p>${OPENING}</p><ol>${FIXES.map(
  (fix) => `<li>${fix}</li>`,
).join('')}</ol><p>${CLOSING}</p><p>Ada</p></div>`

/**
 * The same array serves the card's form and the mail inside the card. The body is there twice: as
 * hidden plain text and as the HTML field. Each value is a string, which is why the attachments
 * are written as JSON.
 */
const FIELDS = [
  { name: 'to', label: '收件人', value: MIRA, kind: 'recipients', row: 'recipients' },
  { name: 'cc', label: '抄送', value: `${TOMAS}, ${TEAM}`, kind: 'recipients', row: 'recipients' },
  { name: 'bcc', label: '密送', value: '', kind: 'recipients', collapsed: true },
  { name: 'subject', label: '主题', value: `Re: ${SUBJECT}` },
  { name: 'body', label: '正文', value: BODY, kind: 'hidden', multiline: true },
  { name: 'bodyHtml', label: '正文', value: BODY_HTML, kind: 'mail-html' },
  { name: 'quoteHtml', label: '引用', value: '', kind: 'hidden' },
  { name: 'attachmentItems', label: 'Attachments', value: JSON.stringify([NOTES]), kind: 'mail-attachments' },
]

/** A reply that waits to be sent. */
export const MAIL_DRAFT_BLOCKS: OpenRecord[] = [
  {
    ...{ id: 'actions', primitive: 'plugin-card-actions', fallbackMarkdown: '' },
    data: {
      ...{ pluginId: 'google-gmail', revision: 'visual-1', form: FIELDS, mailUpload: true },
      changeAction: `mail:change:${DRAFT_KEY}`,
      items: [{ id: `mail:send:${DRAFT_KEY}`, label: '发送', disabled: false, submit: true }],
      mail: {
        ...{ key: DRAFT_KEY, accountId: 'visual', draftId: 'visual-draft', from: PLAYER, fields: FIELDS },
        ...{ attachments: [NOTES.filename], state: 'draft', status: '已保存草稿', sendLabel: '发送' },
        ...{ fromLabel: '发件人', deleteLabel: '删除草稿' },
      },
    },
  },
]
