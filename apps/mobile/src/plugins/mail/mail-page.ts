import { safeMailDocument } from './mail-source'
import { MAIL_PAGE } from './page/mail.page.generated'
import { MAIL_CID, MAIL_RUN } from './page/mail-messages'

const PAPER = 'body{margin:4px;background:white;color:#111;overflow-wrap:anywhere'
const STYLE = `:root{color-scheme:light}html{overflow:hidden}img{max-width:100%;height:auto}table{max-width:100%}
img[${MAIL_CID}]:not([src]){visibility:hidden}`
const READING = `${STYLE}${PAPER};font-family:Arial,Helvetica,sans-serif}`
const EDITING = `${STYLE}${PAPER};font:16px/1.6 Arial,Helvetica,sans-serif}
[${MAIL_RUN}]{white-space:pre-wrap;outline:none}[${MAIL_RUN}]:empty{display:inline-block;min-width:1ch;min-height:1em}`

export interface MailPageOptions {
  /** Names the only program that may run. */
  nonce: string
  /** Its text is open to the user's keys. */
  isEditable: boolean
  /** Pictures may come from wherever the mail says: whoever sent it learns that it is read. */
  loadsPictures?: boolean
}

/** The mail as people see it. */
export function mailPage(source: string, { nonce, isEditable, loadsPictures = false }: MailPageOptions): string {
  const pictures = loadsPictures ? 'data: https: http:' : 'data:'
  const policy = `default-src 'none'; script-src 'nonce-${nonce}'; img-src ${pictures}; style-src 'unsafe-inline'; form-action 'none'; base-uri 'none'`
  return `<!doctype html><meta http-equiv="Content-Security-Policy" content="${policy}">
<meta name="viewport" content="width=device-width,initial-scale=1,maximum-scale=1"><style>${isEditable ? EDITING : READING}</style>
<script nonce="${nonce}">${MAIL_PAGE}</script>${safeMailDocument(source, { isEditable, loadsPictures })}`
}
