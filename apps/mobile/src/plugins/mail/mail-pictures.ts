/*
 * Keeps a draft's attachments and the pictures in its text in step. The attachments are a JSON
 * list in one form field, the texts are HTML in others, and an item's `contentId` is tied to the
 * `cid:` address of an image. Whether a picture stands in the text is not stored but read from the
 * HTML when asked. The changing functions leave the values they were given alone and return a
 * copy, or the same object when an insert is refused.
 */
import type { WispCardFormValues } from 'tamber-shared/card-forms'
import { MAIL_HTML_MAX_VALUE, WISP_CARD_FORM_MAX_VALUE } from 'tamber-shared/card-forms'
import { type MailAttachmentItem, parseMailAttachmentItems, plainContentId } from 'tamber-shared/mail/mail-attachments'
import type { MailPicture } from 'tamber-shared/mail/mail-card'
import { mailPictureIds } from './mail-source'

/** Attachments of a draft, and which of them stand in its text as pictures. Each change gives new values. */
export const ATTACHMENTS = 'attachmentItems'
/**
 * Both are searched for pictures and cleared of a removed one; inserting writes to `bodyHtml`
 * alone.
 */
const HTML_FIELDS = ['bodyHtml', 'quoteHtml']
const PICTURE_TYPE = /^image\/(?:png|jpeg|gif|webp)$/i
/**
 * The id is written into the `src` attribute unescaped, so signs that could end the attribute or
 * the tag are not allowed.
 */
const CONTENT_ID = /^[\w.+@-]{1,256}$/
const OWN_DOMAIN = 'zephyn.mail'

/**
 * A missing field or a list that gives null counts as no attachments.
 */
const itemsOf = (values: WispCardFormValues, field: string): MailAttachmentItem[] =>
  parseMailAttachmentItems(values[field] ?? '[]') ?? []
const shownIds = (values: WispCardFormValues): Set<string> =>
  new Set(HTML_FIELDS.flatMap((name) => (values[name] ? pictureIdsOf(values[name]) : [])))

/** Of the texts that were looked at last: each drawing asks several times. */
const lastSeen = new Map<string, string[]>()
/**
 * A Map keeps the order of insertion, so deleting and setting again moves a text to the end and
 * leaves the longest unused one first. Two texts stay, as many as there are HTML fields. The array
 * is shared between calls and must not be changed by a caller.
 */
function pictureIdsOf(html: string): string[] {
  const ids = lastSeen.get(html) ?? mailPictureIds(html)
  lastSeen.delete(html)
  lastSeen.set(html, ids)
  const [oldest] = lastSeen.keys()
  if (lastSeen.size > 2 && oldest !== undefined) lastSeen.delete(oldest)
  return ids
}

/** Those that are not seen in the text already. */
export function visibleMailAttachments(values: WispCardFormValues, field = ATTACHMENTS): MailAttachmentItem[] {
  const items = itemsOf(values, field)
  // Without a content id nothing can stand in the text, which saves parsing the HTML.
  if (!items.some(({ contentId }) => contentId)) return items
  const shown = shownIds(values)
  return items.filter((item) => !item.contentId || !shown.has(plainContentId(item)))
}

export function removeMailAttachment(values: WispCardFormValues, field: string, key: string): WispCardFormValues {
  const items = itemsOf(values, field)
  const removed = items.find((item) => item.key === key)
  // Compared by identity, so of two items with the same key the first goes and the other stays. An
  // unknown key removes nothing.
  const next = { ...values, [field]: JSON.stringify(items.filter((item) => item !== removed)) }
  if (!removed?.contentId) return next
  const source = `cid:${plainContentId(removed)}`
  for (const name of HTML_FIELDS) if (next[name]) next[name] = withoutPicture(next[name], source)
  return next
}

/**
 * Works on the source by pattern instead of parsing and writing it anew, so the rest of the HTML
 * keeps its spelling. Quoted parts are matched whole, so a ">" within an `alt` does not end the
 * tag early.
 */
const withoutPicture = (html: string, source: string) =>
  html.replace(/<img\b(?:"[^"]*"|'[^']*'|[^>"'])*>/gi, (tag) => {
    const [, double, single, bare] = /\Wsrc\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s>]+))/i.exec(tag) ?? []
    return (double ?? single ?? bare) === source ? '' : tag
  })

export function canInsertMailImage(values: WispCardFormValues, item: MailAttachmentItem): boolean {
  // An empty text may take a picture; a form without the field may not.
  if (typeof values.bodyHtml !== 'string' || !PICTURE_TYPE.test(item.mimeType ?? '')) return false
  return !item.contentId || !shownIds(values).has(plainContentId(item))
}

/** Puts an attached picture at the end of the text; the same values when it has no room there. */
export function insertMailImage(values: WispCardFormValues, field: string, key: string): WispCardFormValues {
  const items = itemsOf(values, field)
  const item = items.find((one) => one.key === key)
  if (!item || !canInsertMailImage(values, item)) return values
  const contentId = plainContentId(item) || freeContentId(items)
  if (!CONTENT_ID.test(contentId)) return values
  const alt = item.filename.replace(/&/g, '&amp;').replace(/"/g, '&quot;').replace(/</g, '&lt;').replace(/>/g, '&gt;')
  const snippet = `<p><img src="cid:${contentId}" alt="${alt}" style="max-width:100%;height:auto"></p>`
  const html = values.bodyHtml ?? ''
  // Goes before the first closing body tag, or to the very end if there is none. In
  // "<p>Hi</p></body>" the place is 9.
  const end = html.search(/<\/body\s*>/i)
  const at = end < 0 ? html.length : end
  const bodyHtml = html.slice(0, at) + snippet + html.slice(at)
  // Storing the id on the item is what ties it to the new image and takes it out of the visible
  // list.
  const list = JSON.stringify(items.map((one) => (one === item ? { ...one, contentId } : one)))
  // Text and list are both measured before either is handed out, so a change is never half made.
  if (bodyHtml.length > MAIL_HTML_MAX_VALUE || list.length > WISP_CARD_FORM_MAX_VALUE) return values
  return { ...values, bodyHtml, [field]: list }
}

function freeContentId(items: readonly MailAttachmentItem[]): string {
  // Counts up from 1 to the first id that no item has: with `image-1` in use it gives `image-2`.
  // The list is finite, so the loop ends.
  const taken = new Set(items.map(plainContentId))
  for (let number = 1; ; number++) {
    const id = `image-${number}@${OWN_DOMAIN}`
    if (!taken.has(id)) return id
  }
}

/** What the text's pictures are, by the names that stand there. */
export function mailPreviewImages(values: WispCardFormValues, images: readonly MailPicture[] = []): MailPicture[] {
  // Keyed by content id, so a later preview replaces the card's address and keeps its place in the
  // order.
  const urls = new Map(images.map(({ cid, url }) => [cid, url]))
  for (const item of itemsOf(values, ATTACHMENTS))
    if (item.contentId && item.previewUrl) urls.set(plainContentId(item), item.previewUrl)
  return [...urls].map(([cid, url]) => ({ cid, url }))
}
