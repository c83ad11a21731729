/*
 * Turns stored chat messages and raw execution records into the details of a bot's refusal or
 * failure. The readers take loosely typed data and give undefined, null or an empty string when it
 * does not fit, so the caller decides what to show instead. Codes are checked against the shared
 * lists. An imported message has no execution record to consult here, so its code is sought first
 * in the card's own field and then in the surrounding text.
 */
import { findCard, onlyBlock, readCardData } from 'tamber-shared/bot-groups/card-block'
import { CARD_KINDS } from 'tamber-shared/bot-groups/card-kinds'
import type { ChatMessage } from 'tamber-shared/chat-records'
import { BOT_GROUP_CAPABILITY_NOTICE_CODES, BOT_GROUP_RUNTIME_FAILURE_CODES } from 'tamber-shared/remote-resources'
import { asRecord, readInteger, readMoment, readName, readText } from '@/lib/read-record'

/** A turn of a bot that ended badly. */
export interface BotGroupExecutionFailure {
  executionId: string
  epoch: number
  sourceMessageId: string
  botId: string
  botName: string
  code: string
  reason?: string
  planId: string | null
  updatedAt?: number
}

const oneOf = (codes: readonly string[], value: unknown) => codes.find((code) => code === value)
export const isBotGroupCapabilityNoticeCode = (value: unknown): boolean =>
  oneOf(BOT_GROUP_CAPABILITY_NOTICE_CODES, value) !== undefined
export const isBotGroupRuntimeFailureCode = (value: unknown): boolean =>
  oneOf(BOT_GROUP_RUNTIME_FAILURE_CODES, value) !== undefined

/** A bot says that there is something which it can't do. */
export function readBotGroupCapabilityNotice({ deleted, author, content }: ChatMessage): string | undefined {
  if (deleted || author.kind !== 'bot') return
  return oneOf(BOT_GROUP_CAPABILITY_NOTICE_CODES, readCardData(onlyBlock(content), CARD_KINDS.capabilityNotice)?.code)
}

/** Nobody could take up what a member asked for. */
export function readBotGroupAssistantNotice({ deleted, author, origin, content }: ChatMessage) {
  // A missing origin passes just as 'bot' does. A message with another origin, such as 'import',
  // is refused even when its author is a bot.
  if (deleted || author.kind !== 'bot' || (origin && origin !== 'bot')) return null
  const data = findCard(content, (block) => readCardData(block, CARD_KINDS.groupAssistant))
  if (data?.type !== 'executor_unavailable') return null
  return { type: data.type, requesterId: readName(data.requesterId) }
}

/**
 * One pair alone has a reason worth keeping, RUNTIME_TIMEOUT with 'unclaimed_timeout'. Any other
 * reason is dropped, and the notice then falls back to the texts for the code.
 */
export const readBotGroupRuntimeFailureReason = (code: unknown, reason: unknown): string | undefined =>
  code === 'RUNTIME_TIMEOUT' && reason === 'unclaimed_timeout' ? reason : undefined

export function readBotGroupExecutionFailure(value: unknown, conversationId: string): BotGroupExecutionFailure | null {
  const record = asRecord(value)
  // A missing status passes as well as 'failed', but null does not. The cast only satisfies the
  // type of includes and converts nothing.
  if (!record || !['failed', undefined].includes(record.status as string)) return null
  // A record that names no conversation is accepted, while one that names a different conversation
  // is refused.
  if (record.conversation_id !== undefined && record.conversation_id !== conversationId) return null
  const [executionId, sourceMessageId, botId] = [record.id, record.source_message_id, record.bot_id].map((id) =>
    readName(id),
  )
  const epoch = readInteger(record.epoch, 0)
  // Epoch 0 is valid, so the epoch is compared with null while the ids are tested for being empty.
  if (!executionId || !sourceMessageId || !botId || epoch === null) return null
  const reason = readBotGroupRuntimeFailureReason(record.failure_code, record.failure_reason)
  const updatedAt = readMoment(record.updated_at)
  // An unlisted or missing failure code becomes RUNTIME_ERROR, and botName stays empty because no
  // name is read from the record.
  return {
    ...{ executionId, epoch, sourceMessageId, botId, botName: '' },
    code: oneOf(BOT_GROUP_RUNTIME_FAILURE_CODES, record.failure_code) ?? 'RUNTIME_ERROR',
    ...(reason && { reason }),
    planId: readText(record.plan_id),
    ...(updatedAt !== null && { updatedAt }),
  }
}

/** The code that a notice names somewhere in its text. */
export const readBotGroupRuntimeFailureDetail = (text: string): string | undefined =>
  BOT_GROUP_RUNTIME_FAILURE_CODES.find((code) => new RegExp(`(?<![A-Z_])${code}(?![A-Z_])`).test(text))

/** What an imported history kept of a failed turn. */
export function readImportedBotGroupRuntimeFailureCode(message: ChatMessage): string | undefined {
  if (message.origin !== 'import' || message.deleted) return
  // The card's fallback text is kept beside its data because the search at the end still needs it.
  const card = findCard(message.content, (block) => {
    const data = readCardData(block, CARD_KINDS.localHistory)
    return data && { data, text: readText(asRecord(block)?.fallback) ?? '' }
  })
  if (card?.data.kind !== 'notice' || card.data.authorKind !== 'system') return
  const code = oneOf(BOT_GROUP_RUNTIME_FAILURE_CODES, card.data.runtimeFailureCode)
  if (code) return code
  // The message's own text blocks are searched before the card's fallback, and the first text that
  // names a code decides.
  const texts = message.content.flatMap((block) => (block.type === 'text' ? block.text : []))
  for (const text of [...texts, card.text]) {
    // A code touching another capital or underscore does not count: with RUNTIME_TIMEOUT in the
    // list, "RUNTIME_TIMEOUT: retry" names it but "MY_RUNTIME_TIMEOUT" does not. If one text names
    // several codes, the order of the list wins, not their place in the text.
    const named = readBotGroupRuntimeFailureDetail(text)
    if (named) return named
  }
}
/** Who the bot was in an imported notice. */
export const importedAuthorName = ({ content }: ChatMessage): string =>
  readText(findCard(content, (block) => readCardData(block, CARD_KINDS.localHistory))?.authorName) ?? ''
