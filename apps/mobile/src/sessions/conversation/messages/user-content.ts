/*
 * Reads what a user sent into its text and its extras. Content that is no record gives a preview
 * text with empty lists; a record is read member by member, with images placed before files among
 * the attachments. Broken entries are passed over one by one, so the rest of the message survives
 * them.
 */
import { contentRecord, messageContentToPreview } from 'tamber-shared/conversation/message-text'
import { basenameRemotePath } from 'tamber-shared/remote-path'
import { asRecord, readName, readText, type UnknownRecord } from '@/lib/read-record'
import { readSentPastedTextRanges, readSentSlashCommandRanges } from '../../composer/document/sent-text-ranges'
import { readChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import { readAgentInputReferences } from '../../composer/references/agent-input-references'
import { parseMobilePersistedSessionReferenceMetadata } from '../../outbox/references/session-reference-metadata'
import { isPayloadDirectPreviewableUrl } from '../../presentation/media/payload-media'
import type { MessageAttachment } from '../../presentation/messages/message-payload'
import type { SentUserMembers } from './normalized-message'

/**
 * The text, attachments, `quotesEncoded` and session references are present in each result, even
 * when empty. The other members appear only when something was found, so readers must expect them
 * to be missing.
 */
export type UserContent = SentUserMembers & { text: string } & Required<
    Pick<SentUserMembers, 'attachments' | 'quotesEncoded' | 'sessionReferences'>
  >

/** The entries with their places, which name those that have no name. */
function placedRecords(value: unknown): [record: UnknownRecord, place: number][] {
  // Places count from 1 over the list as sent, before entries that are no records drop out. In
  // `[null, {...}]` the record has place 2, and without a name it becomes `image-2` or `file-2`.
  return (Array.isArray(value) ? value : []).flatMap((entry, index) => {
    const record = asRecord(entry)
    return record ? [[record, index + 1] as [UnknownRecord, number]] : []
  })
}

function readImages(value: unknown): MessageAttachment[] {
  return placedRecords(value).flatMap(([image, place]) => {
    const mimeType = readName(image.mimeType) ?? readName(image.type) ?? 'image/png'
    const base64 = readName(image.base64)
    // An address wins over inline data. Inline data is wrapped with the type found above, so an
    // image that names no type is taken as PNG.
    const uri = readName(image.url) ?? (base64 && `data:${mimeType};base64,${base64}`)
    // An image with neither address nor data has nothing to show and is dropped, unlike a file,
    // which stays in the list by its name alone.
    if (!uri) return []
    const name = readName(image.originalName) ?? readName(image.name) ?? `image-${place}`
    const sha256 = readName(image.sha256)
    const previewable = isPayloadDirectPreviewableUrl(uri)
    return [{ kind: 'image', name, uri, mimeType, ...(sha256 && { sha256 }), previewable }]
  })
}

function readFiles(value: unknown): MessageAttachment[] {
  return placedRecords(value).map(([file, place]) => {
    const path = readName(file.path) ?? readName(file.url)
    const ownName = readName(file.name) ?? readName(file.originalName)
    // `||` rather than `??` lets an empty base name fall through to the numbered name as well.
    const name = ownName || (path && basenameRemotePath(path)) || `file-${place}`
    const mimeType = readName(file.mimeType)
    return { kind: 'file', name, ...(path && { path }), ...(mimeType && { mimeType }), previewable: false }
  })
}

/** What a user sent: the text, and what came with it. */
export function parseUserContent(content: unknown): UserContent {
  const record = contentRecord(content)
  if (!record)
    return { text: messageContentToPreview(content), attachments: [], quotesEncoded: false, sessionReferences: [] }
  // The text must be settled first, since the ranges and references below are read against it.
  const text = readText(record.text) ?? messageContentToPreview(content)
  const pastedTextRanges = readSentPastedTextRanges(record.pastedTextRanges, text)
  const slashCommandRanges = readSentSlashCommandRanges(record.slashCommandRanges, text)
  const agentReferences = readAgentInputReferences(record.agentReferences, text)
  const replyQuote = readChatReplyQuote(record.replyQuote)
  return {
    text,
    attachments: [...readImages(record.images), ...readFiles(record.files)],
    quotesEncoded: record.quotesEncoded === true,
    sessionReferences: parseMobilePersistedSessionReferenceMetadata(record.sessionReferences),
    ...(pastedTextRanges && { pastedTextRanges }),
    ...(slashCommandRanges && { slashCommandRanges }),
    ...(agentReferences.length > 0 && { agentReferences }),
    ...(replyQuote && { replyQuote }),
  }
}
