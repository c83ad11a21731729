/*
 * Reads what a queued message carries in its serialized content and prepares its text for editing.
 * Opening an edit parses that content, checks the ranges and references against the text, and
 * builds a composer document from both. Submitting compares the edited document with that first
 * one and either returns the original text and marks or serializes the new document. The state
 * from opening therefore has to be kept until the submission.
 */
import type { QueuedTextMessage } from 'tamber-shared/records'
import { asRecord, parseJson, type UnknownRecord } from '@/lib/read-record'
import {
  type ComposerDocument,
  composerDocumentProjectedText,
  composerDocumentsEqual,
} from '../document/composer-document'
import {
  readSentPastedTextRanges,
  readSentSlashCommandRanges,
  type SentPastedTextRange,
  type SentTextRange,
} from '../document/sent-text-ranges'
import {
  composerDocumentFromSerializedMessage,
  serializeComposerDocument,
} from '../document/serialized-composer-message'
import { type ChatReplyQuote, readChatReplyQuote } from '../quotes/chat-reply-quote'
import { type AgentInputReference, readAgentInputReferences } from '../references/agent-input-references'

type Persisted = { persistedContent?: unknown }
/**
 * Content that yields no record becomes `{}`, so the readers below see absent members and need no
 * check of their own.
 */
const contentOf = ({ persistedContent }: Persisted): UnknownRecord =>
  asRecord(parseJson(String(persistedContent ?? ''))) ?? {}

export interface QueuedTextMetadata {
  pastedTextRanges: SentPastedTextRange[]
  slashCommandRanges?: SentTextRange[]
  agentReferences: AgentInputReference[]
}

/**
 * `text` must be the message's own text as sent, not the visible one, because the ranges and
 * references are read against it.
 */
export function readQueuedTextMetadata(persistedContent: unknown, text: string): QueuedTextMetadata {
  const content = contentOf({ persistedContent })
  // The key is left out when the reader returns nothing, but an empty list is truthy and stays, so
  // "not stated" and "none" remain distinct.
  const slashCommandRanges = readSentSlashCommandRanges(content.slashCommandRanges, text)
  return {
    pastedTextRanges: readSentPastedTextRanges(content.pastedTextRanges, text) ?? [],
    ...(slashCommandRanges && { slashCommandRanges }),
    agentReferences: readAgentInputReferences(content.agentReferences, text),
  }
}
export const queuedMessageHasEncodedQuotes = (message: Persisted): boolean => contentOf(message).quotesEncoded === true
export const queuedMessageReplyQuote = (message: Persisted): ChatReplyQuote | null =>
  readChatReplyQuote(contentOf(message).replyQuote)

/** A queued input that is open for editing. */
export interface QueueEditTextState extends QueuedTextMetadata {
  /**
   * Projected from the document for display, so it can differ from `encodedText`, the text exactly
   * as it was queued.
   */
  visibleText: string
  encodedText: string
  quotesEncoded: boolean
  document: ComposerDocument
}

export function createQueueEditTextState(
  message: Pick<QueuedTextMessage, 'text' | 'persistedContent'>,
): QueueEditTextState {
  const { text, persistedContent } = message
  const metadata = readQueuedTextMetadata(persistedContent, text)
  const quotesEncoded = queuedMessageHasEncodedQuotes(message)
  const document = composerDocumentFromSerializedMessage(text, { ...metadata, quotesEncoded })
  return {
    ...metadata,
    visibleText: composerDocumentProjectedText(document),
    encodedText: text,
    quotesEncoded,
    document,
  }
}

export interface QueueEditSubmission {
  text: string
  quotesEncoded: boolean
  agentReferences: AgentInputReference[]
  pastedTextRanges?: SentPastedTextRange[]
  slashCommandRanges?: SentTextRange[]
}

/** An edit that changed nothing goes back as it came: another spelling of the same text would read as a change. */
export function resolveQueueEditTextSubmission(
  state: QueueEditTextState,
  document: ComposerDocument,
): QueueEditSubmission {
  const isSame = composerDocumentsEqual(state.document, document)
  // The unchanged branch takes ranges, references and the quote flag from the state along with
  // `encodedText`; they belong to that spelling and would not fit a newly serialized one.
  const source = isSame ? { ...state, text: state.encodedText } : serializeComposerDocument(document)
  const { text, quotesEncoded, agentReferences, pastedTextRanges, slashCommandRanges } = source
  // Empty pasted ranges are dropped while an empty `slashCommandRanges` is sent; `agentReferences`
  // goes along even when empty.
  return {
    text,
    quotesEncoded,
    agentReferences,
    ...(pastedTextRanges.length > 0 && { pastedTextRanges }),
    ...(slashCommandRanges && { slashCommandRanges }),
  }
}
