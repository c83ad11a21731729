import { isRecord } from '../is-record.ts'
import { matches, parseJson, readInteger, readList, readName, readText } from '../read-record.ts'

/** A file that goes out with a mail, or came with one. */
export interface MailAttachmentItem {
  key: string
  filename: string
  bytes?: number
  /** A picture with this name stands in the text. */
  contentId?: string
  mimeType?: string
  previewUrl?: string
}

const MAX_ITEMS = 100
const MIME_TYPE = /^[\w.+-]+\/[\w.+-]+$/
/** Where a computer keeps pictures for its phones. */
export const BLOB_PICTURE = /^zephyn-media:\/\/blobs\/[a-f0-9]{64}\.(?:png|jpg|jpeg|gif|webp)$/

/** Null when a single one is none. */
export function parseMailAttachmentItems(text: string): MailAttachmentItem[] | null {
  return readMailAttachmentItems(parseJson(text))
}

export function readMailAttachmentItems(value: unknown): MailAttachmentItem[] | null {
  const items = readList(value, readItem, MAX_ITEMS)
  return items && new Set(items.map(({ key }) => key)).size === items.length ? items : null
}

function readItem(value: unknown): MailAttachmentItem | null {
  if (!isRecord(value)) return null
  const { mimeType, previewUrl } = value
  const key = readName(value.key, 256)
  const filename = readText(value.filename, 1_024)
  const bytes = value.bytes === undefined ? undefined : readInteger(value.bytes, 0)
  const contentId = value.contentId === undefined ? undefined : readText(value.contentId, 256)
  if (!key || filename === null || bytes === null || contentId === null) return null
  return {
    ...{ key, filename },
    ...(bytes !== undefined && { bytes }),
    ...(contentId && { contentId }),
    ...(matches(MIME_TYPE, mimeType) && { mimeType }),
    ...(matches(BLOB_PICTURE, previewUrl) && { previewUrl }),
  }
}

/** As pictures in the text name it. */
export const plainContentId = ({ contentId = '' }: Pick<MailAttachmentItem, 'contentId'>): string =>
  contentId.replace(/^</, '').replace(/>$/, '')
