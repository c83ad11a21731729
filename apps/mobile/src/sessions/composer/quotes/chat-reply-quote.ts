import { ellipsize } from 'tamber-shared/cut-text'
import { asRecord, readName, readOneOf, readText } from '@/lib/read-record'

/** The earlier message that an input answers. */
export interface ChatReplyQuote {
  clientId: string
  role: 'user' | 'assistant'
  excerpt: string
}

export const CHAT_REPLY_QUOTE_EXCERPT_MAX = 280

export function chatReplyQuoteExcerpt(text: string): string {
  return ellipsize(text.replace(/\s+/g, ' ').trim(), CHAT_REPLY_QUOTE_EXCERPT_MAX)
}

/** Stored excerpts are brought into form again on every read. */
export function readChatReplyQuote(value: unknown): ChatReplyQuote | null {
  const record = asRecord(value)
  const clientId = readName(record?.clientId, 256)
  const role = readOneOf(record?.role, ['user', 'assistant'])
  const excerpt = readText(record?.excerpt)
  return clientId && role && excerpt !== null ? { clientId, role, excerpt: chatReplyQuoteExcerpt(excerpt) } : null
}
