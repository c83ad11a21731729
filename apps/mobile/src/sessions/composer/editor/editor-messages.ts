import {
  asRecord,
  parseJson,
  readFlag,
  readInteger,
  readNumber,
  readOneOf,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import type { ComposerNode } from '../document/composer-document'
import type { CaretPosition, SelectionPrefix } from '../document/document-selection'
import { MAX_PASTED_TEXT_CHARS } from '../document/pasted-text'

/** What the page looks like and says. Everything in it reaches the page as text. */
export interface EditorConfig {
  placeholder: string
  /** For those who don't see the placeholder. */
  label: string
  disabled: boolean
  colors: { text: string; placeholder: string; accent: string; chip: string; chipText: string; caret: string }
  fontSize: number
  lineHeight: number
  fontFamily: string
  /** The face of the app's own texts, which an isolated page cannot read from the app. */
  fontFace?: string | null
}

/** The app's calls, as the page takes them. */
export type EditorCall =
  | { call: 'setConfig'; config: EditorConfig }
  | {
      call: 'apply'
      nodes: readonly ComposerNode[]
      /** The text that the app had before: what the page holds beyond it was typed since, and stays. */
      known: readonly ComposerNode[]
      documentId: number
      focus: boolean
      caret: CaretPosition | null
      /** Another step of the same text, which can be taken back. */
      isEdit?: boolean
    }
  /** A list is open that finishes what is being written: some keys are its own. */
  | { call: 'leadList'; isOpen: boolean }
  /** `atSubmit`: as the text stood when the user sent it from the keyboard. */
  | { call: 'snapshot'; requestId: number; atSubmit: boolean }
  | { call: 'insertNode'; node: ComposerNode }
  | { call: 'insertPaste'; requestId: string; nodes: readonly ComposerNode[] }
  | { call: 'focus' }
  | { call: 'blur' }
  | { call: 'ping'; id: number }

export const MAX_PASTED_IMAGE_COUNT = 20
const MAX_PASTED_IMAGE_BASE64_CHARS = 40_000_000
const MAX_PASTED_IMAGE_NAME_CHARS = 255
const MAX_REQUEST_ID_CHARS = 64
const IMAGE_TYPES = ['image/gif', 'image/heic', 'image/heif', 'image/jpeg', 'image/png', 'image/webp'] as const

const LIST_KEYS = ['previous', 'next', 'choose'] as const
/** What a key asks of the list above the field. */
export type ListKey = (typeof LIST_KEYS)[number]

const DRAG_PHASES = ['begin', 'move', 'end', 'cancel'] as const
/** A finger that pulls at the whole field from within the page. */
export interface PageDrag {
  phase: (typeof DRAG_PHASES)[number]
  translation: number
}

export type ComposerWebMessage =
  | { type: 'ready' }
  | { type: 'focus' | 'blur' | 'submit' }
  | { type: 'pong'; id: number }
  | { type: 'height'; height: number }
  | { type: 'scroll-edge'; atTop: boolean; atBottom: boolean }
  | ({ type: 'drag' } & PageDrag)
  | { type: 'list-key'; key: ListKey }
  | { type: 'change'; document: unknown; documentId: number }
  | { type: 'snapshot'; requestId: number; documentId: number; pendingPaste: boolean; document: unknown }
  | { type: 'selection'; documentId: number; before: SelectionPrefix; through: SelectionPrefix }
  | { type: 'paste-text-request'; requestId: string; text?: string }
  | { type: 'paste-images-start'; requestId: string; count: number }
  | { type: 'paste-image-failed'; requestId: string; index: number }
  | { type: 'paste-image'; requestId: string; index: number; base64: string; mimeType: string; name: string }

const whole = (value: unknown) => readInteger(value, 0)

function readPrefix(value: unknown): SelectionPrefix | null {
  const record = asRecord(value)
  const textLength = whole(record?.textLength)
  const atomCount = whole(record?.atomCount)
  return textLength === null || atomCount === null ? null : { textLength, atomCount }
}

function readRequestId({ requestId }: UnknownRecord): string | null {
  const id = readText(requestId)
  return id && id.length <= MAX_REQUEST_ID_CHARS ? id : null
}

/** What the page says, if it makes sense; anything else is nobody's. */
export function parseComposerWebMessage(text: string): ComposerWebMessage | null {
  const record = asRecord(parseJson(text))
  if (!record) return null
  const { type } = record
  switch (type) {
    case 'ready':
    case 'focus':
    case 'blur':
    case 'submit':
      return { type }
    case 'pong': {
      const id = whole(record.id)
      return id === null ? null : { type, id }
    }
    case 'height': {
      const height = readNumber(record.height)
      return height === null ? null : { type, height }
    }
    case 'scroll-edge': {
      const atTop = readFlag(record.atTop)
      const atBottom = readFlag(record.atBottom)
      return atTop === null || atBottom === null ? null : { type, atTop, atBottom }
    }
    case 'drag': {
      const phase = readOneOf(record.phase, DRAG_PHASES)
      const translation = readNumber(record.translation)
      return phase === null || translation === null ? null : { type, phase, translation }
    }
    case 'list-key': {
      const key = readOneOf(record.key, LIST_KEYS)
      return key && { type, key }
    }
    case 'change': {
      const documentId = record.documentId === undefined ? 0 : whole(record.documentId)
      return documentId === null ? null : { type, documentId, document: record.document }
    }
    case 'snapshot': {
      const requestId = whole(record.requestId)
      const documentId = whole(record.documentId)
      const pendingPaste = readFlag(record.pendingPaste)
      if (requestId === null || documentId === null || pendingPaste === null) return null
      return { type, requestId, documentId, pendingPaste, document: record.document }
    }
    case 'selection': {
      const documentId = whole(record.documentId)
      const before = readPrefix(record.before)
      const through = readPrefix(record.through)
      return documentId === null || !before || !through ? null : { type, documentId, before, through }
    }
    default:
      return readPasteMessage(record)
  }
}

function readPasteMessage(record: UnknownRecord): ComposerWebMessage | null {
  const { type } = record
  const requestId = readRequestId(record)
  if (!requestId) return null
  const index = readInteger(record.index, 0, MAX_PASTED_IMAGE_COUNT)
  switch (type) {
    case 'paste-text-request': {
      if (record.text === undefined) return { type, requestId }
      const text = readText(record.text)
      return text === null || text.length > MAX_PASTED_TEXT_CHARS ? null : { type, requestId, text }
    }
    case 'paste-images-start': {
      const count = readInteger(record.count, 1, MAX_PASTED_IMAGE_COUNT)
      return count === null ? null : { type, requestId, count }
    }
    case 'paste-image-failed':
      return index === null ? null : { type, requestId, index }
    case 'paste-image': {
      const base64 = readText(record.base64)
      const name = readText(record.name)
      const mimeType = readOneOf(record.mimeType, IMAGE_TYPES)
      if (index === null || !base64 || base64.length > MAX_PASTED_IMAGE_BASE64_CHARS) return null
      if (name === null || name.length > MAX_PASTED_IMAGE_NAME_CHARS || !mimeType) return null
      return { type, requestId, index, base64, mimeType, name }
    }
    default:
      return null
  }
}
