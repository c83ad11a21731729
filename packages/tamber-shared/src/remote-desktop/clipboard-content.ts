/*
 * Checks copied content and the requests that move it. parseClipboardContent reads the JSON text
 * and accepts an object of known formats; parseClipboardContentRequest checks one request and
 * rebuilds it from the members its action needs, so others are dropped. A paste holds its whole
 * content in one piece and is parsed at once, while the pieces of a write are checked here for
 * type and size alone.
 */
import { isRecord } from '../is-record.ts'
import { isPngText } from './protocol.ts'

export const CLIPBOARD_CHUNK_CHARS = 65_536
/**
 * That is 33,554,432 characters, or 512 full pieces of CLIPBOARD_CHUNK_CHARS.
 */
export const CLIPBOARD_MAX_CHARS = 2 ** 25
export const CLIPBOARD_FORMATS = ['text', 'html', 'rtf', 'url', 'png'] as const

/** One thing that was copied, in one or several forms. Travels as JSON text. */
export type ClipboardContent = Partial<Record<(typeof CLIPBOARD_FORMATS)[number], string>>

class ClipboardError extends Error {
  readonly code: string
  constructor(code: string) {
    super(code)
    this.code = code
  }
}

export function parseClipboardContent(text: string): ClipboardContent {
  if (text.length > CLIPBOARD_MAX_CHARS) throw new ClipboardError('CLIPBOARD_TOO_LONG')
  let content: unknown
  try {
    content = JSON.parse(text)
  } catch {
    // Text that is not JSON is refused below with the same code as JSON of a wrong shape.
    content = null
  }
  const isKnown = ([format, value]: [string, unknown]) =>
    CLIPBOARD_FORMATS.includes(format as never) && typeof value === 'string' && value !== ''
  // The count is needed because every() is true for an empty list, which would let '{}' through.
  // One unknown format or empty value refuses the whole content.
  const isContent = isRecord(content) && Object.keys(content).length > 0 && Object.entries(content).every(isKnown)
  if (!isContent) throw new ClipboardError('CLIPBOARD_UNSUPPORTED')
  const { url, png } = content as ClipboardContent
  const isLink = url === undefined || /^https?:\/\//i.test(url)
  // isPngText looks at the start and the letters but not at the length. Base64 comes in groups of
  // four, so a text of 13 characters is refused here.
  const isPicture = png === undefined || (isPngText(png) && png.length % 4 === 0)
  if (!isLink || !isPicture) throw new ClipboardError('CLIPBOARD_UNSUPPORTED')
  return content as ClipboardContent
}

interface SyncMarks {
  /** Belongs to the clipboards that follow each other, and not to one wish to copy. */
  sync?: true
  /** The version of the computer's clipboard that this builds on. */
  version?: string
  inline?: true
}
export type ClipboardContentRequest = { op: 'clipboardContent'; lease: string } & SyncMarks &
  (
    | { action: 'copy' }
    | { action: 'paste'; data: string }
    | { action: 'begin'; length: number }
    | { action: 'read'; id: string; offset: number }
    | { action: 'write'; id: string; offset: number; data: string }
    | { action: 'commit' | 'cancel'; id: string }
  )

const isWhole = (value: unknown, min: number, max: number) =>
  Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max
const isPiece = (value: unknown): value is string =>
  typeof value === 'string' && value.length > 0 && value.length <= CLIPBOARD_CHUNK_CHARS

/**
 * The lease is taken over unchecked; the table in requests.ts runs its own lease check before it
 * calls this.
 */
export function parseClipboardContentRequest(request: unknown, lease: string): ClipboardContentRequest {
  const { action, sync, version, inline, id, offset, length, data } = isRecord(request) ? request : {}
  const require = (isValid: boolean) => {
    if (!isValid) throw new ClipboardError('INVALID_REQUEST')
  }
  const isVersion = typeof version === 'string' && version.length > 0 && version.length <= 128
  require(sync === undefined || typeof sync === 'boolean')
  require(version === undefined || isVersion)
  require(inline === undefined || typeof inline === 'boolean')
  // Both inline requests and pastes belong to syncing, so they need sync to be true and a valid
  // version; a paste without a version is refused even when its data is good.
  require((inline !== true && action !== 'paste') || (sync === true && isVersion))
  const fields: Record<string, unknown> = {}
  if (action === 'paste') {
    require(isPiece(data))
    parseClipboardContent(data as string)
    Object.assign(fields, { data })
  } else if (action === 'begin') {
    require(isWhole(length, 1, CLIPBOARD_MAX_CHARS))
    Object.assign(fields, { length })
  } else if (action !== 'copy') {
    require(['read', 'write', 'commit', 'cancel'].includes(String(action)))
    require(typeof id === 'string' && /^[a-f0-9-]{36}$/.test(id))
    Object.assign(fields, { id })
    if (action === 'read' || action === 'write') {
      // Offsets count from zero, so the highest is 33,554,431, the last place in content of the
      // greatest length.
      require(isWhole(offset, 0, CLIPBOARD_MAX_CHARS - 1))
      Object.assign(fields, { offset })
    }
    if (action === 'write') {
      require(isPiece(data))
      Object.assign(fields, { data })
    }
  }
  // A false sync or inline is left out of the result, so later code sees it as absent.
  return {
    ...{ op: 'clipboardContent', lease, action },
    ...fields,
    ...(sync === true && { sync }),
    ...(isVersion && { version }),
    ...(inline === true && { inline }),
  } as ClipboardContentRequest
}
