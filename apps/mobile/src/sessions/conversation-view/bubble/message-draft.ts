/*
 * Turns a sent message back into a draft for the composer. The body is split into segments once,
 * and both the plain text and the list of quotes are read from them, while the document is built
 * from the raw body and the message itself.
 */
import type { ComposerDocument } from '../../composer/document/composer-document'
import { composerDocumentFromSerializedMessage } from '../../composer/document/serialized-composer-message'
import { type ChatQuote, joinChatQuoteTextSegments, parseChatQuoteSegments } from '../../composer/quotes/chat-quotes'
import type { ChatReplyQuote } from '../../composer/quotes/chat-reply-quote'
import type { NormalizedMessage } from '../../conversation/messages/normalized-message'
import type { MessageAttachment } from '../../presentation/messages/message-payload'

/** A sent message as something that can be written on. */
export interface MessageDraft {
  document: ComposerDocument
  /** Without its quotes. */
  text: string
  quotes: ChatQuote[]
  /** With them, as it was sent. */
  orderedBody?: string
  /** The message that it answers. */
  replyQuote?: ChatReplyQuote
  attachments?: readonly MessageAttachment[]
}

export function buildMessageDraft(message: NormalizedMessage): MessageDraft {
  const { body, quotesEncoded, replyQuote } = message
  // Without the flag the body is one text segment and is never parsed, so the quotes come out
  // empty and orderedBody is left off the result altogether.
  const segments = quotesEncoded ? parseChatQuoteSegments(body) : [{ kind: 'text' as const, text: body }]
  return {
    document: composerDocumentFromSerializedMessage(body, message),
    text: joinChatQuoteTextSegments(segments),
    quotes: segments.flatMap((segment) => (segment.kind === 'quote' ? segment.quote : [])),
    ...(quotesEncoded && { orderedBody: body }),
    ...(replyQuote && { replyQuote }),
  }
}
