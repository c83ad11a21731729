/*
 * Checks the forms that plugins put into cards, the values sent back from them and the links that
 * cards hold. Both parsers refuse the whole input when one part fails, and they share the name
 * rule and the size limits, so a field that can be shown can also be sent. Merging works on values
 * by field name.
 */
import { isRecord } from './is-record.ts'
import { parseMailAttachmentItems } from './mail/mail-attachments.ts'
import { matches, parseJson, readList, readName, readOneOf, readText } from './read-record.ts'

export const WISP_CARD_FORM_MAX_VALUE = 16_000
export const MAIL_HTML_MAX_VALUE = 64_000
const MAX_FORM = 200_000
const MAX_FIELDS = 16
const NAME = /^[a-zA-Z][a-zA-Z0-9_-]{0,63}$/
/**
 * NAME already shuts out the first, which starts with an underscore; the other two match it and
 * need this list.
 */
const RESERVED = ['__proto__', 'constructor', 'prototype']

/** One field of a form that a plugin puts into the conversation. */
export interface WispCardFormField {
  name: string
  label: string
  value: string
  multiline?: true
  row?: string
  collapsed?: true
  kind?: 'recipients' | 'mail-html' | 'mail-attachments' | 'hidden'
}
export type WispCardFormValues = Record<string, string>

const isFieldName = (value: unknown): value is string => matches(NAME, value) && !RESERVED.includes(value)
export const wispCardFieldMaxValue = (name: string): number =>
  name === 'bodyHtml' || name === 'quoteHtml' ? MAIL_HTML_MAX_VALUE : WISP_CARD_FORM_MAX_VALUE

/** From a list of fields or its JSON; null when a single one is no field. */
export function parseWispCardForm(form: unknown): WispCardFormField[] | null {
  // Measured before parsing, so an oversized text costs no parsing.
  if (typeof form === 'string' && form.length > MAX_FORM) return null
  const fields = readList(typeof form === 'string' ? parseJson(form) : form, readField, MAX_FIELDS)
  // Two fields of the same name leave one name against two fields, and the form is refused.
  const names = new Set(fields?.map(({ name }) => name))
  return fields && fields.length > 0 && names.size === fields.length ? fields : null
}

function readField(value: unknown): WispCardFormField | null {
  if (!isRecord(value) || !isFieldName(value.name)) return null
  const { name, multiline, row, collapsed } = value
  const label = readName(value.label, 128)
  const text = readText(value.value, wispCardFieldMaxValue(name))
  const isFlag = (flag: unknown) => flag === undefined || typeof flag === 'boolean'
  if (!label || text === null || !isFlag(multiline) || !isFlag(collapsed)) return null
  if (row !== undefined && !matches(NAME, row)) return null
  const kind = readOneOf(value.kind, ['recipients', 'mail-html', 'mail-attachments', 'hidden'])
  if (kind === 'mail-attachments' && !parseMailAttachmentItems(text)) return null
  return {
    ...{ name, label, value: text },
    ...(multiline === true && { multiline }),
    ...(row !== undefined && { row }),
    ...(collapsed === true && { collapsed }),
    ...(kind && { kind }),
  }
}

/** Null for what no form could have sent. */
export function parseWispCardFormValues(value: unknown): WispCardFormValues | null {
  // Arrays and other non-records become an empty list, which is refused below.
  const entries = isRecord(value) && !Array.isArray(value) ? Object.entries(value) : []
  const fits = entries.every(
    ([name, text]) => isFieldName(name) && readText(text, wispCardFieldMaxValue(name)) !== null,
  )
  if (!fits || entries.length === 0 || entries.length > MAX_FIELDS) return null
  // Needed besides the limit for each value: sixteen values of 16,000 make 256,000, over the
  // 200,000 allowed.
  return JSON.stringify(value).length <= MAX_FORM ? (Object.fromEntries(entries) as WispCardFormValues) : null
}

/** The task behind a link in a card. */
export const wispCardSessionLinkId = (url: unknown): string | null =>
  typeof url === 'string' ? (/^zephyn:\/\/session\/([A-Za-z0-9_-]{1,128})$/.exec(url)?.[1] ?? null) : null

/** Pages of the public code host open without a question. */
export function wispCardLinkOpensDirectly(text: string): boolean {
  const url = URL.canParse(text) ? new URL(text) : null
  const isPlain = url?.protocol === 'https:' && !url.username && !url.password && !url.port
  // A text that is no URL leaves isPlain undefined, hence the comparison with true. Subdomains
  // other than www fail.
  return isPlain === true && /^(?:www\.)?github\.com$/.test(url?.hostname ?? '')
}

/** What the user has changed since `base` stays; everything else is as the computer has it now. */
export function mergeWispCardFormValues(
  local: WispCardFormValues,
  base: WispCardFormValues,
  incoming: WispCardFormValues,
): WispCardFormValues {
  // Names missing from incoming are dropped. With base "a" and incoming "c", a local "b" stays "b"
  // and a local "a" becomes "c"; a local text emptied by the user stays empty.
  return Object.fromEntries(
    Object.entries(incoming).map(([name, value]) => [
      name,
      local[name] === base[name] ? value : (local[name] ?? value),
    ]),
  )
}
