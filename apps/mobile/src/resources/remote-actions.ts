/*
 * Turns what a computer says about its actions into checked values of known shape and size.
 * normalizeRemoteActions bounds the list as a whole, then readRemoteAction builds each action anew
 * from the members it knows, going down through confirmation, fields and options. A required
 * member that is bad refuses the thing it belongs to. An optional one is told apart by
 * Object.hasOwn: missing is fine, while a present but unreadable confirmation, field list or text
 * refuses its owner. Texts go through readWholeRemoteText, which blocks use as well.
 */
import {
  asRecord,
  readFitting,
  readFlag,
  readList,
  readName,
  readOneOf,
  readText,
  type UnknownRecord,
} from '@/lib/read-record'
import type { RemoteText } from './remote-text'

/** Something that the computer can do with a resource or a collection. */
export interface RemoteAction {
  readonly id: string
  readonly label: RemoteText
  readonly disabled?: boolean
  readonly tone?: string
  readonly confirmation?: { readonly title: RemoteText; readonly body?: RemoteText; readonly confirmLabel?: RemoteText }
  /**
   * An empty list stays an empty list here; the member is absent only when the computer sent none.
   */
  readonly fields?: readonly RemoteActionField[]
}
export interface RemoteActionField {
  readonly id: string
  readonly label: RemoteText
  readonly kind: 'text' | 'multiline' | 'toggle' | 'select'
  readonly required?: boolean
  readonly placeholder?: RemoteText
  /**
   * Not tied to kind: a select without options is accepted, so whoever draws it must cope with
   * that.
   */
  readonly options?: readonly { readonly value: string; readonly label: RemoteText }[]
}

/** How much an action may bring. Who expects long choices names bounds of their own. */
export interface RemoteActionBounds {
  readonly id: number
  readonly fields: number
  readonly options: number
  readonly optionValue: number
}
/**
 * Bounds of a caller replace these as a whole and are not merged with them, so all four have to be
 * named.
 */
const USUAL_BOUNDS: RemoteActionBounds = { id: 512, fields: 64, options: 1_000, optionValue: 1_024 }
const MAX_ACTIONS = 256
const MAX_JSON = 5_000_000
const MAX_TEXT = 20_000
const MAX_TRANSLATIONS = 32

/** A text as it is edited and shown whole: it may be empty, and one bad translation refuses it. */
export function readWholeRemoteText(value: unknown): RemoteText | null {
  // Tried first, so a bare string stays a string and only other values are read as a fallback with
  // translations.
  const plain = readText(value, MAX_TEXT)
  if (plain !== null) return plain
  const record = asRecord(value)
  const fallback = readText(record?.fallback, MAX_TEXT)
  if (fallback === null) return null
  const translations = asRecord(record?.translations)
  // Translations that are missing or a list are dropped, and the fallback alone remains.
  if (!translations || Array.isArray(translations)) return { fallback }
  const entries = Object.entries(translations)
  // From here on it is all or nothing: 32 good translations pass, while a 33rd, or one that is no
  // text, makes the result null.
  const fit = entries.every(([tag, text]) => tag.length <= 64 && readText(text, MAX_TEXT) !== null)
  return fit && entries.length <= MAX_TRANSLATIONS
    ? { fallback, translations: translations as Record<string, string> }
    : null
}

/** Undefined where the member is missing, null where it is no text. */
const optionalText = (record: UnknownRecord, key: string): RemoteText | null | undefined =>
  Object.hasOwn(record, key) ? readWholeRemoteText(record[key]) : undefined

export function normalizeRemoteActions(value: unknown): RemoteAction[] {
  // A list over the bounds gives no actions at all: 257 entries return an empty list, not the
  // first 256. The length is checked first, so such a list is never serialized just to be
  // measured.
  if (!Array.isArray(value) || value.length > MAX_ACTIONS || JSON.stringify(value).length > MAX_JSON) return []
  // The arrow passes on the action alone, so nothing else can land in bounds and the usual ones
  // hold.
  return readFitting(value, (action) => readRemoteAction(action))
}

export function readRemoteAction(value: unknown, bounds = USUAL_BOUNDS): RemoteAction | null {
  const record = asRecord(value)
  const id = readName(record?.id, bounds.id)
  const label = readWholeRemoteText(record?.label)
  if (!record || !id || label === null) return null
  // An unreadable tone is merely left out, unlike a bad confirmation or field list, which refuses
  // the action.
  const tone = readText(record.tone, 64)
  const confirmation = Object.hasOwn(record, 'confirmation') ? readConfirmation(record.confirmation) : undefined
  const fields = Object.hasOwn(record, 'fields')
    ? readList(record.fields, (field) => readField(field, bounds), bounds.fields)
    : undefined
  if (confirmation === null || fields === null) return null
  // Field ids must be unique within an action: two fields named "name" make a set of size 1, less
  // than 2, and the action is refused.
  if (fields && new Set(fields.map((field) => field.id)).size < fields.length) return null
  return {
    ...{ id, label },
    ...(Object.hasOwn(record, 'disabled') && record.disabled !== false && { disabled: true }),
    ...(tone !== null && { tone }),
    ...(confirmation && { confirmation }),
    ...(fields && { fields }),
  }
}

function readConfirmation(value: unknown): RemoteAction['confirmation'] | null {
  const record = asRecord(value)
  const title = readWholeRemoteText(record?.title)
  if (!record || title === null) return null
  const body = optionalText(record, 'body')
  const confirmLabel = optionalText(record, 'confirmLabel')
  if (body === null || confirmLabel === null) return null
  // Compared with undefined because an empty text is valid here and a plain truth check would lose
  // it.
  return { title, ...(body !== undefined && { body }), ...(confirmLabel !== undefined && { confirmLabel }) }
}

function readField(value: unknown, bounds: RemoteActionBounds): RemoteActionField | null {
  const record = asRecord(value)
  const id = readName(record?.id, 160)
  const label = readWholeRemoteText(record?.label)
  const kind = readOneOf(record?.kind, ['text', 'multiline', 'toggle', 'select'])
  if (!record || !id || label === null || !kind) return null
  // A flag that cannot be read is left out and the field stays.
  const required = readFlag(record.required)
  const placeholder = optionalText(record, 'placeholder')
  const options = Object.hasOwn(record, 'options')
    ? readList(record.options, readOption(bounds), bounds.options)
    : undefined
  if (placeholder === null || options === null) return null
  return {
    ...{ id, label, kind },
    ...(required !== null && { required }),
    ...(placeholder !== undefined && { placeholder }),
    ...(options && { options }),
  }
}

/**
 * Takes the bounds first and returns the reader that readList applies to each option. The value
 * may be empty, hence the comparisons with null.
 */
const readOption =
  ({ optionValue }: RemoteActionBounds) =>
  (value: unknown): { value: string; label: RemoteText } | null => {
    const record = asRecord(value)
    const text = readText(record?.value, optionValue)
    const label = readWholeRemoteText(record?.label)
    return text !== null && label !== null ? { value: text, label } : null
  }
