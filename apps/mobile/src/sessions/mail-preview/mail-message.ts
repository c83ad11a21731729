/*
 * Checks values of unknown shape and turns them into typed mails and reader choices. The parts
 * that a mail can't do without are strict: one bad field makes the whole mail null. Its photos and
 * its thread are extras, so a bad photo is dropped and a bad thread is replaced by the mail
 * itself. Lengths and list sizes are capped throughout, and email addresses are brought to one
 * small-letter form by which photos and senders are matched.
 */
import { type MailAttachmentItem, readMailAttachmentItems } from 'tamber-shared/mail/mail-attachments'
import { plainHttpsUrl } from 'tamber-shared/mail/mail-reader'
import { asRecord, readFitting, readList, readName, readText } from '@/lib/read-record'

/** A mail that a conversation links to, as the computer read it. */
export interface MailMessage {
  accountId: string
  messageId: string
  from: string
  to: string
  cc: string
  bcc: string
  subject: string
  /**
   * The text as it came in the head; it is checked for length here but not for being a date.
   */
  date: string
  bodyText: string
  bodyHtml: string
  attachments: MailAttachmentItem[]
  participantPhotos: { email: string; url: string }[]
  /** At its provider it still counts as unread. */
  markReadFailed: boolean
  /** The mails around it, itself among them, in their order. */
  conversation: MailSummary[]
}
/**
 * One line of a thread, enough to show a closed mail without its body.
 */
export interface MailSummary {
  messageId: string
  /**
   * Empty only in the entry that a mail makes for itself when its thread can't be used; entries
   * that were read have an https address.
   */
  url: string
  from: string
  date: string
  subject: string
  snippet: string
}
export interface MailReaderChoice {
  id: string
  name: string
  /**
   * Null is a valid answer and is kept apart from a value that can't be read.
   */
  namespace: string | null
}

const MAX_HEADER = 16_000
const MAX_BODY = 1_048_576
const MAX_ID = 512
/**
 * Knows small letters only, so text has to be lowered before it is tested.
 */
const ADDRESS = /^[a-z0-9.!#$%&'*+/=?^_`{|}~-]+@[a-z0-9](?:[a-z0-9.-]*[a-z0-9])?\.[a-z]{2,63}$/

/** Null when any part of it is none: nothing is made up. */
export function parseMailMessage(value: unknown): MailMessage | null {
  const record = asRecord(value)
  const text = (name: string, maxLength: number) => readText(record?.[name], maxLength)
  // The order of these names has to match the destructuring below, or fields would silently change
  // places.
  const headers = ['from', 'to', 'cc', 'bcc', 'subject'].map((name) => text(name, MAX_HEADER))
  const [from, to, cc, bcc, subject] = headers
  const accountId = readName(record?.accountId, 256)
  const messageId = readName(record?.messageId, MAX_ID)
  const date = text('date', 256)
  const bodyText = text('bodyText', MAX_BODY)
  const bodyHtml = text('bodyHtml', MAX_BODY)
  const attachments = readMailAttachmentItems(record?.attachments)
  // The ids must not be empty, hence the test for truth. Texts are compared with null instead,
  // because an empty date, subject or body is allowed.
  if (!record || !accountId || !messageId || !attachments || date === null) return null
  if (bodyText === null || bodyHtml === null) return null
  if (from == null || to == null || cc == null || bcc == null || subject == null) return null
  // The stand-alone thread, built from the mail's own head. The mail carries no address of itself,
  // so `url` stays empty.
  const own = { messageId, url: '', from, date, subject, snippet: '' }
  // No more than the first 64 photos are looked at, and anything but a literal true counts as
  // marked without failure.
  return {
    ...{ accountId, messageId, from, to, cc, bcc, subject, date, bodyText, bodyHtml, attachments },
    participantPhotos: readFitting(
      Array.isArray(record.participantPhotos) ? record.participantPhotos.slice(0, 64) : [],
      readPhoto,
    ),
    markReadFailed: record.markReadFailed === true,
    conversation: readThread(record.conversation, messageId) ?? [own],
  }
}

/** Only whole: a mail that is missing from its own thread would be nowhere. */
function readThread(value: unknown, messageId: string): MailSummary[] | null {
  const thread = asRecord(value)
  // The thread's id is only demanded, not kept: without one the messages are not even read.
  const messages = readName(thread?.threadId, MAX_ID) && readList(thread?.messages, readSummary, 1_000)
  // Message ids tell the entries apart, so ["m", "m"] gives a set of 1 for 2 messages and the
  // thread is refused.
  if (!messages || new Set(messages.map((one) => one.messageId)).size < messages.length) return null
  return messages.some((one) => one.messageId === messageId) ? messages : null
}

function readSummary(value: unknown): MailSummary | null {
  const record = asRecord(value)
  const messageId = readName(record?.messageId, MAX_ID)
  const url = readName(record?.url, 2_048)
  const from = readText(record?.from, MAX_HEADER)
  const date = readText(record?.date, 256)
  const subject = readText(record?.subject, MAX_HEADER)
  const snippet = readText(record?.snippet, 2_048)
  if (!messageId || !url || !plainHttpsUrl(url)) return null
  return from === null || date === null || subject === null || snippet === null
    ? null
    : { messageId, url, from, date, subject, snippet }
}

function readPhoto(value: unknown): { email: string; url: string } | null {
  const record = asRecord(value)
  const email = readName(record?.email, 320)
  const url = plainHttpsUrl(readText(record?.url) ?? '')
  return email && url && mailParticipantEmail(email) === email ? { email, url: url.href } : null
}

/** The address behind a name, in small letters. */
export function mailParticipantEmail(text: string): string | null {
  const address = (/<([^<>]*)>\s*$/.exec(text)?.[1] ?? text).trim().toLowerCase()
  return address.length <= 320 && ADDRESS.test(address) ? address : null
}

export function parseMailReaderChoices(value: unknown): MailReaderChoice[] {
  // An id that occurs twice would make a choice ambiguous, so then there are none at all, as for a
  // list that can't be read.
  const choices = readList(value, readChoice, 100) ?? []
  return new Set(choices.map(({ id }) => id)).size === choices.length ? choices : []
}

function readChoice(value: unknown): MailReaderChoice | null {
  const record = asRecord(value)
  const id = readName(record?.id, MAX_ID)
  const name = readName(record?.name, 256)
  const namespace = record?.namespace === null ? null : readText(record?.namespace, 128)
  // `namespace` is null in two cases, when it was sent as null and when it was unreadable; only
  // the first may pass.
  const hasNamespace = record?.namespace === null || namespace !== null
  return id && name && hasNamespace ? { id, name, namespace } : null
}
