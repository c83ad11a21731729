/*
 * Turns a message into the short quote that an answer carries, and that quote back into what is
 * displayed. Both ways share the same excerpt and the same list of file names, so a live quote is
 * worded like a kept one. Nothing is stored here.
 */
import type { ResolvedBotGroupQuote } from '@/chat/cards/quotes'
import { type ChatReplyQuote, chatReplyQuoteExcerpt } from '@/sessions/composer/quotes/chat-reply-quote'
import type { NormalizedMessage } from '@/sessions/conversation/messages/normalized-message'
import { richAnswerText } from '@/sessions/rich-text/rich-answers/rich-answer-text'

export interface AuthorNames {
  companion: string
  owner: string
}

type Quotable = Pick<NormalizedMessage, 'kind' | 'body' | 'source' | 'attachments'>

const excerptOf = ({ kind, body }: Quotable) =>
  chatReplyQuoteExcerpt(kind === 'assistant' ? richAnswerText(body) : body)
/**
 * Files with an empty name drop out here, and so out of the count as well.
 */
const attachmentNames = ({ attachments = [] }: Quotable) => attachments.map(({ name }) => name).filter(Boolean)

/** The message as the next one will quote it; null for what nobody said. */
export function companionReplyQuoteFor(message: Quotable): ChatReplyQuote | null {
  const { kind, source } = message
  // Only a missing clientId falls back to the id. An empty one stays empty and makes the next line
  // refuse the message.
  const clientId = source.clientId ?? source.id
  if ((kind !== 'user' && kind !== 'assistant') || !clientId) return null
  // A message without words is quoted by its first named file, or by an empty excerpt if it has
  // none.
  return { clientId, role: kind, excerpt: excerptOf(message) || (attachmentNames(message)[0] ?? '') }
}

/** What a quote says now: the message as it is, or what was kept of it. */
export function companionReplyQuoteDisplay(
  quote: ChatReplyQuote,
  message: Quotable | null | undefined,
  names: AuthorNames,
): ResolvedBotGroupQuote {
  const authorName = quote.role === 'assistant' ? names.companion : names.owner
  const { excerpt } = quote
  // The quote keeps no files, so none can be told of once the message is gone.
  if (!message) return { state: 'snapshot', authorName, excerpt, attachmentCount: 0, attachmentName: null }
  const [attachmentName = null, ...others] = attachmentNames(message)
  // With the names bed.png and list.txt, the first is taken off, one is left, and the count is 2.
  const attachmentCount = attachmentName === null ? 0 : others.length + 1
  return { state: 'live', authorName, excerpt: excerptOf(message), attachmentCount, attachmentName }
}
