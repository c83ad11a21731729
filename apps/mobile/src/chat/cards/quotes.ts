/*
 * Makes, stores and reads the quote that one group message carries of another. Building cuts the
 * texts to their limits and writes the sequence as a string; reading checks the same limits and
 * gives null for the whole quote if a field is off. The view parser converts its numeric sequence
 * and then goes through the same checks. For display a quote is resolved against the messages at
 * hand, with its stored words as the fallback.
 */
import { cardBlock, findCard, readCardData } from 'tamber-shared/bot-groups/card-block'
import { CARD_KINDS } from 'tamber-shared/bot-groups/card-kinds'
import type { BotGroupMessage, BotGroupQuote } from 'tamber-shared/bot-groups/chat-data'
import { type ChatCardBlock, isChatId } from 'tamber-shared/chat-records'
import { asRecord, matches, readInteger, readOneOf, readText } from '@/lib/read-record'
import { botGroupMessageSummaryText } from './task-cards'

export const BOT_GROUP_QUOTE_EXCERPT_MAX = 280
const MAX_AUTHOR = 200
const MAX_ATTACHMENT = 255
const MAX_FALLBACK = 4_000
const MAX_ATTACHMENTS = 100

/** Letters as people count them: an emoji is one. */
function cutLetters(text: string, limit: number): string {
  // A string's length is never below its number of code points, so a short text needs no
  // splitting.
  if (text.length <= limit) return text
  const letters = Array.from(text)
  // The ellipsis takes one place within the limit: 300 letters at a limit of 280 become 279
  // letters and '…'. Cutting the array instead of the string keeps surrogate pairs whole.
  return letters.length <= limit ? text : `${letters.slice(0, limit - 1).join('')}…`
}
/**
 * Counts as cutLetters does, so that a text cut there passes when the quote is read back.
 */
const fits = (text: string | null, limit: number): text is string =>
  text !== null && (text.length <= limit || Array.from(text).length <= limit)
const onOneLine = (text: string) => text.replace(/\s+/g, ' ').trim()

export const botGroupQuoteExcerpt = (text: string): string => cutLetters(onOneLine(text), BOT_GROUP_QUOTE_EXCERPT_MAX)
export function botGroupQuoteAttachmentName(attachments: readonly { name: string }[]): string | null {
  // Null stands for no attachments and '…' for attachments without a usable name. Keep the two
  // apart, because readQuote refuses a count and a name that disagree.
  if (attachments.length === 0) return null
  const named = attachments.find(({ name }) => name.trim())
  return named ? cutLetters(named.name.trim(), MAX_ATTACHMENT) : '…'
}

type Quotable = Pick<BotGroupMessage, 'id' | 'sequence' | 'authorKind' | 'authorName' | 'content'> &
  Partial<Pick<BotGroupMessage, 'deleted' | 'task' | 'liveTask'>> & { attachments: readonly { name: string }[] }

export function botGroupQuoteFromMessage(
  message: Omit<Quotable, 'sequence'> & { sequence: number | null },
): BotGroupQuote {
  return {
    messageId: message.id,
    authorName: cutLetters(message.authorName.trim(), MAX_AUTHOR),
    authorKind: message.authorKind === 'user' ? 'user' : 'bot',
    excerpt: botGroupQuoteExcerpt(botGroupMessageSummaryText(message)),
    attachmentCount: message.attachments.length,
    attachmentName: botGroupQuoteAttachmentName(message.attachments),
    sequence: readInteger(message.sequence, 1),
  }
}

export function buildBotGroupQuoteCard(quote: BotGroupQuote): ChatCardBlock {
  const { messageId, authorName, authorKind, excerpt, attachmentCount, attachmentName, sequence } = quote
  // Three attachments with the name 'a.png' give '📎 a.png +2'; a single one gets no number.
  const note = attachmentName && `📎 ${attachmentName}${attachmentCount > 1 ? ` +${attachmentCount - 1}` : ''}`
  const body = [excerpt, note].filter(Boolean).join(' ') || '…'
  const seq = sequence === null ? null : String(sequence)
  return cardBlock(CARD_KINDS.quote, cutLetters(`> ${authorName}: ${body}`, MAX_FALLBACK), {
    ...{ messageId, authorName, authorKind, excerpt, attachmentCount, attachmentName, seq },
  })
}

function readQuote(value: unknown): BotGroupQuote | null {
  const record = asRecord(value)
  if (!record || !isChatId(record.messageId)) return null
  // A missing seq is treated like null, a quote without a known place in the chat.
  const { messageId, seq = null, attachmentName } = record
  const authorName = readText(record.authorName)?.trim() ?? null
  const authorKind = readOneOf(record.authorKind, ['user', 'bot'])
  const excerpt = readText(record.excerpt)
  const attachmentCount = readInteger(record.attachmentCount, 0, MAX_ATTACHMENTS)
  // The name must have something left after trimming, but its length is measured before trimming.
  if (!authorName || !fits(readText(record.authorName), MAX_AUTHOR) || !authorKind || attachmentCount === null)
    return null
  // A count of 0 goes with a null name and a higher count with a name; either mismatch voids the
  // quote.
  if (!fits(excerpt, BOT_GROUP_QUOTE_EXCERPT_MAX) || (attachmentCount === 0) !== (attachmentName === null)) return null
  if (attachmentName !== null && !fits(readText(attachmentName), MAX_ATTACHMENT)) return null
  // The sequence has to be a string of digits without a leading zero, so '12' passes while '0',
  // '012' and the number 12 do not.
  if (seq !== null && !matches(/^[1-9]\d{0,15}$/, seq)) return null
  return {
    ...{ messageId, authorName, authorKind, excerpt: onOneLine(excerpt), attachmentCount },
    ...{ attachmentName: readText(attachmentName), sequence: seq === null ? null : Number(seq) },
  }
}

export const readBotGroupQuoteCard = (block: unknown): BotGroupQuote | null =>
  readQuote(readCardData(block, CARD_KINDS.quote))
export const readBotGroupQuote = (blocks: unknown): BotGroupQuote | null => findCard(blocks, readBotGroupQuoteCard)

/** A quote as a computer's group carries it. */
export function parseBotGroupQuoteView(value: unknown): BotGroupQuote | null {
  const record = asRecord(value)
  const sequence = record?.sequence ?? null
  if (!record || (sequence !== null && readInteger(sequence, 1) === null)) return null
  // The seq is written after the spread, so a seq that the record itself carries cannot replace
  // the sequence checked above.
  const quote = readQuote({ ...record, seq: sequence === null ? null : String(sequence) })
  return quote && { ...quote, ...(record.originalDeleted === true && { originalDeleted: true }) }
}

export const isBotGroupMessageQuotable = (message: BotGroupMessage): boolean =>
  message.kind === 'message' &&
  !message.deleted &&
  !message.threadRootId &&
  message.authorKind !== 'system' &&
  !message.threadShare

export type ResolvedBotGroupQuote =
  | ({ state: 'live' | 'snapshot' } & Pick<
      BotGroupQuote,
      'authorName' | 'excerpt' | 'attachmentCount' | 'attachmentName'
    >)
  | { state: 'deleted'; authorName: string }

/** What a quote says now: the message as it is, or what was kept of it. */
export function resolveBotGroupQuote(
  quote: BotGroupQuote,
  messages: readonly BotGroupMessage[],
): ResolvedBotGroupQuote {
  const { excerpt, attachmentCount, attachmentName } = quote
  // A message inside a thread does not match, in line with the rule that such a message cannot be
  // quoted.
  const quoted = messages.find(({ id, threadRootId }) => id === quote.messageId && !threadRootId)
  // An empty current name also falls back to the stored one, hence || and not ??.
  const authorName = quoted?.authorName || quote.authorName
  // Either sign of deletion is enough, and it is tested before the snapshot, so the stored excerpt
  // of a deleted message is not handed on.
  if (quote.originalDeleted || quoted?.deleted) return { state: 'deleted', authorName }
  if (!quoted) return { state: 'snapshot', authorName, excerpt, attachmentCount, attachmentName }
  const { attachments } = quoted
  // Count and name switch together. Where the found message lists no attachments, both stay as the
  // quote stored them, so they cannot contradict each other.
  const own = attachments.length > 0
  return {
    ...{ state: 'live', authorName, excerpt: botGroupQuoteExcerpt(botGroupMessageSummaryText(quoted)) },
    attachmentCount: own ? attachments.length : attachmentCount,
    attachmentName: own ? botGroupQuoteAttachmentName(attachments) : attachmentName,
  }
}
