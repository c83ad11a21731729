/*
 * Turns outbox items back into composer content, kept in four forms side by side: the visible
 * text, the encoded body, the quotes and the node document. The items go in first, in the order
 * given, and the trimmed current draft follows, so waiting inputs "a" and "b" before a draft "c"
 * give three paragraphs with a blank line between them. Blank items add nothing to any form.
 */
import {
  type ComposerDocument,
  type ComposerNode,
  normalizeComposerDocument,
} from '../../composer/document/composer-document'
import { composerDocumentFromSerializedMessage } from '../../composer/document/serialized-composer-message'
import { stripChatQuoteMarkerLines } from '../../composer/quotes/chat-quote-format'
import { type ChatQuote, joinChatQuoteTextSegments, parseChatQuoteSegments } from '../../composer/quotes/chat-quotes'
import type { OutboxItem } from './outbox-item'

export interface ComposerContent {
  visibleText: string
  encodedBody: string
  quotes: ChatQuote[]
  document?: ComposerDocument
}

/** Puts unsent inputs back where they were written, before what stands there now. */
export function recoverOutboxItemsToComposerDraft(
  items: readonly OutboxItem[],
  current?: ComposerContent,
): Required<ComposerContent> {
  const visible: string[] = []
  const encoded: string[] = []
  const quotes: ChatQuote[] = []
  const documents: ComposerDocument[] = []
  for (const item of items) {
    const text = item.text.trim()
    if (text === '') continue
    encoded.push(text)
    documents.push(composerDocumentFromSerializedMessage(text, item))
    // Without encoded quotes the text is taken literally, so a line that merely looks like a quote
    // marker stays visible.
    if (!item.quotesEncoded) {
      visible.push(text)
      continue
    }
    const segments = parseChatQuoteSegments(text)
    const quoted = segments.flatMap((segment) => (segment.kind === 'quote' ? [segment.quote] : []))
    quotes.push(...quoted)
    // An input made of quotes alone leaves typed blank: it still counts in the encoded body, the
    // quotes and the document, but puts no empty paragraph into the visible text.
    const typed = quoted.length > 0 ? joinChatQuoteTextSegments(segments) : stripChatQuoteMarkerLines(text)
    if (typed.trim() !== '') visible.push(typed.trim())
  }
  if (current) {
    const body = current.encodedBody.trim()
    if (current.visibleText.trim() !== '') visible.push(current.visibleText.trim())
    if (body !== '') encoded.push(body)
    quotes.push(...current.quotes)
    if (current.document) documents.push(current.document)
    else if (body !== '')
      documents.push(composerDocumentFromSerializedMessage(body, { quotesEncoded: current.quotes.length > 0 }))
  }
  const nodes: ComposerNode[] = []
  for (const document of documents) {
    const [first] = document.nodes
    const last = nodes.at(-1)
    // Only two neighbours that are both no quotes get the blank line; an empty document has no
    // first node and adds neither separator nor content.
    if (first && last && last.type !== 'quote' && first.type !== 'quote') nodes.push({ type: 'text', text: '\n\n' })
    nodes.push(...document.nodes)
  }
  return {
    visibleText: visible.join('\n\n'),
    encodedBody: encoded.join('\n\n'),
    quotes,
    document: normalizeComposerDocument({ version: 1, nodes }),
  }
}
