import type { ComposerDocument } from '../../composer/document/composer-document'
import { composerDocumentFromSerializedMessage } from '../../composer/document/serialized-composer-message'
import { type ChatQuote, joinChatQuoteTextSegments, parseChatQuoteSegments } from '../../composer/quotes/chat-quotes'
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
  attachments?: readonly MessageAttachment[]
}

export function buildMessageDraft(message: NormalizedMessage): MessageDraft {
  const { body, quotesEncoded } = message
  const segments = quotesEncoded ? parseChatQuoteSegments(body) : [{ kind: 'text' as const, text: body }]
  return {
    document: composerDocumentFromSerializedMessage(body, message),
    text: joinChatQuoteTextSegments(segments),
    quotes: segments.flatMap((segment) => (segment.kind === 'quote' ? segment.quote : [])),
    ...(quotesEncoded && { orderedBody: body }),
  }
}
