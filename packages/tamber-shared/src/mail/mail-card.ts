/*
 * Reads a mail draft's card from unknown data and works out what its send countdown shows.
 * parseMailCard reads every part first and then refuses the whole card if one is wrong; optional
 * parts may be missing but not malformed. The two functions at the end take a parsed card and a
 * clock, and keep no state, so a caller has to ask again as time passes.
 */
import {
  parseWispCardForm,
  parseWispCardFormValues,
  type WispCardFormField,
  type WispCardFormValues,
} from '../card-forms.ts'
import { isRecord } from '../is-record.ts'
import { matches, readInteger, readList, readName, readOneOf, readText } from '../read-record.ts'
import { BLOB_PICTURE, parseMailAttachmentItems } from './mail-attachments.ts'

const STATES = ['draft', 'syncing', 'sending', 'sent', 'error', 'unconfirmed', 'deleting', 'deleted'] as const
/**
 * Each must be in the form and, where there are base values, in those too; further fields are
 * allowed.
 */
const MAIL_FIELDS = ['to', 'cc', 'bcc', 'subject', 'body']
const LONG = 2_048
/**
 * The full length of the countdown bar: 2,500 ms before the deadline the fraction is 0.25, and
 * with more than 10 s left it stays at 1.
 */
const SEND_WINDOW_MS = 10_000

/** A draft of a mail on the computer, as its plugin shows it. */
export interface MailCard {
  accountId: string
  draftId: string
  /** Names the card's actions: "mail:send:" and the like, with this behind. */
  key: string
  from: string
  fromLabel: string
  fields: WispCardFormField[]
  attachments: string[]
  state: (typeof STATES)[number]
  status: string
  sendLabel: string
  continueLabel?: string
  deleteLabel?: string
  supersededBy?: string
  /** From which the form was made. */
  baseValues?: WispCardFormValues
  /** Pictures in the text, by the name that stands there. */
  images?: MailPicture[]
  /**
   * The deadline is in milliseconds on the clock of Date.now(). Present only in the state
   * "sending", which may also come without it.
   */
  pendingSend?: { deadline: number; label: string; cancelLabel: string; sendNowLabel: string }
}

export interface MailPicture {
  cid: string
  url: string
}

/** Undefined for a member that is missing, null for a wrong one. */
const optional = <T>(value: unknown, read: (value: unknown) => T | null): T | null | undefined =>
  value === undefined ? undefined : read(value)
const short = (value: unknown) => readText(value, 128)

/** Null when a single part is none: a mail half understood must not be sent. */
export function parseMailCard(value: unknown): MailCard | null {
  if (!isRecord(value) || Array.isArray(value)) return null
  const { key } = value
  const accountId = readName(value.accountId, LONG)
  const draftId = readName(value.draftId, LONG)
  const [from, status, sendLabel, fromLabel] = [value.from, value.status, value.sendLabel, value.fromLabel].map(
    (text) => readText(text, LONG),
  )
  const fields = parseWispCardForm(value.fields)
  const attachments = readList(value.attachments, (name) => readText(name, 1_024), 100)
  const state = readOneOf(value.state, STATES)
  // From here on undefined means missing and null means wrong; the checks below rely on that
  // difference.
  const pendingSend = optional(value.pendingSend, readPendingSend)
  const supersededBy = optional(value.supersededBy, short)
  const continueLabel = optional(value.continueLabel, short)
  const deleteLabel = optional(value.deleteLabel, short)
  const baseValues = optional(value.baseValues, readBaseValues)
  const images = optional(value.images, (list) => readList(list, readPicture, 100))
  // An empty attachment list is truthy and passes, so a mail without attachments is fine.
  if (!accountId || !draftId || !matches(/^[a-f0-9-]{36}$/, key) || !fields || !attachments || !state) return null
  // Compared with null rather than tested for truth, so that an empty text, such as a blank
  // status, doesn't void the card.
  if (from == null || status == null || sendLabel == null || fromLabel == null) return null
  // Missing members are undefined and pass; only null, a member that was there but wrong, refuses
  // the card.
  if ([supersededBy, continueLabel, deleteLabel, baseValues, images].includes(null)) return null
  if (pendingSend === null || (pendingSend && state !== 'sending')) return null
  if (!MAIL_FIELDS.every((name) => fields.some((field) => field.name === name))) return null
  // Optional members are left out rather than set to undefined, and an empty label is left out as
  // well.
  return {
    ...{ accountId, draftId, key, from, fromLabel, fields, attachments, state, status, sendLabel },
    ...(supersededBy && { supersededBy }),
    ...(continueLabel && { continueLabel }),
    ...(deleteLabel && { deleteLabel }),
    ...(baseValues && { baseValues }),
    ...(images && { images }),
    ...(pendingSend && { pendingSend }),
  }
}

function readBaseValues(value: unknown): WispCardFormValues | null {
  const values = parseWispCardFormValues(value)
  if (!values || !MAIL_FIELDS.every((name) => name in values)) return null
  // attachmentItems is JSON text inside the form values. It is parsed only to check it; the values
  // go on with the text unchanged.
  return values.attachmentItems === undefined || parseMailAttachmentItems(values.attachmentItems) ? values : null
}

function readPicture(value: unknown): MailPicture | null {
  const cid = isRecord(value) ? readText(value.cid, 256) : null
  // Only addresses of stored pictures match, so a card can't bring in a picture from the web.
  return isRecord(value) && cid !== null && matches(BLOB_PICTURE, value.url) ? { cid, url: value.url } : null
}

function readPendingSend(value: unknown): NonNullable<MailCard['pendingSend']> | null {
  if (!isRecord(value)) return null
  const deadline = readInteger(value.deadline, 1)
  const label = readName(value.label, 128)
  const cancelLabel = readName(value.cancelLabel, 128)
  const sendNowLabel = readName(value.sendNowLabel, 128)
  // One missing or empty label voids the countdown, and through it the whole card.
  return deadline && label && cancelLabel && sendNowLabel ? { deadline, label, cancelLabel, sendNowLabel } : null
}

export function mailCardStatus({ status, pendingSend }: MailCard, now = Date.now()): string {
  if (!pendingSend) return status
  // Rounded up, so 9,200 ms shows 10 and the last millisecond still shows 1; after the deadline it
  // stays at 0.
  const seconds = Math.max(0, Math.ceil((pendingSend.deadline - now) / 1_000))
  // Only the first "{seconds}" is filled in; a label without it is shown as it is.
  return pendingSend.label.replace('{seconds}', () => String(seconds))
}

/** From 1 to 0 while the mail can still be taken back. */
export const mailSendRemainingFraction = ({ pendingSend }: MailCard, now = Date.now()): number =>
  pendingSend ? Math.min(1, Math.max(0, (pendingSend.deadline - now) / SEND_WINDOW_MS)) : 0
