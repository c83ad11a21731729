import type { OpenRecord } from 'tamber-shared/records'

const ORIGIN = 'https://mail.garden.example/m'
const ACCOUNT = 'ada'
const ADA = 'Ada <ada@garden.example>'
const ROSA = '"Rosa Field, Seeds" <Rosa@Seeds.example>'

interface Letter {
  from: string
  to: string
  subject: string
  date: string
  text: string
  html?: string
}

/** A conversation about seeds, long enough to be folded. Its last mail wants to know when it is read. */
const LETTERS: readonly Letter[] = [
  [ADA, 'Do you have the blue poppies again this year?'],
  [ROSA, 'We do, but only forty bags. Shall I put some aside?'],
  [ADA, 'Four bags, please. And something for a shady corner.'],
  [ROSA, 'Ferns, then. I add two.'],
  [ADA, 'Lovely. When do they come?'],
  [ROSA, 'On Monday, if the van starts.'],
  [ADA, 'And if it does not?'],
  [ROSA, 'Then on Tuesday. The bill is attached.'],
].map(([from = '', text = ''], at) => ({
  ...{ from, to: from === ADA ? ROSA : ADA, subject: at === 0 ? 'Blue poppies' : 'Re: Blue poppies', text },
  date: `Mon, ${String(2 + at).padStart(2, '0')} Mar 2026 09:1${at}:00 +0100`,
}))

const LAST_HTML = `<html><head><style>.bill{border-collapse:collapse}</style></head><body bgcolor="#ffffff">
<table width="100%"><tr><td style="padding:12px;font-family:Georgia;color:#203020">
<p>Then on <b>Tuesday</b>. The bill is attached.</p>
<table class="bill" border="1" cellpadding="6"><tr><th>Seeds</th><th>Bags</th></tr>
<tr><td>Blue poppy</td><td>4</td></tr><tr><td>Fern</td><td>2</td></tr></table>
<p><img src="cid:sprout@seeds.example" width="240" alt="A sprout"></p>
<p><a href="https://seeds.example/orders/48">Look at the order</a></p>
</td></tr></table>
<img src="https://count.seeds.example/seen.gif?for=ada" width="1" height="1" alt="">
<script>document.body.innerHTML = 'A mail runs no programs'</script></body></html>`

export const addressOf = (number: number): string => `${ORIGIN}/${number}`
export const countLetters = LETTERS.length

/** The mail behind an address, with those around it; null for any other address. */
export function readLetter(url: string, picture: string): OpenRecord | null {
  const number = Number(url.startsWith(`${ORIGIN}/`) ? url.slice(ORIGIN.length + 1) : Number.NaN)
  const letter = LETTERS[number - 1]
  if (!letter) return null
  const isLast = number === LETTERS.length
  const { text, ...headers } = letter
  return {
    ...{ accountId: ACCOUNT, messageId: `seeds-${number}`, cc: '', bcc: '', ...headers },
    ...{ bodyText: text, bodyHtml: isLast ? LAST_HTML : '' },
    attachments: isLast
      ? [
          { key: 'bill', filename: 'bill-48.pdf', bytes: 248_000, mimeType: 'application/pdf' },
          { key: 'bed', filename: 'bed.png', bytes: 900, mimeType: 'image/png', previewUrl: picture },
          {
            ...{ key: 'sprout', filename: 'sprout.png', bytes: 900, mimeType: 'image/png' },
            ...{ contentId: '<sprout@seeds.example>', previewUrl: picture },
          },
        ]
      : [],
    conversation: {
      threadId: 'seeds',
      messages: LETTERS.map((one, at) => ({
        ...{ messageId: `seeds-${at + 1}`, url: addressOf(at + 1), from: one.from, date: one.date },
        ...{ subject: one.subject, snippet: one.text },
      })),
    },
  }
}
