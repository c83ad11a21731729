/*
 * Reads chat messages and their content blocks into what the group chat needs: readable text,
 * attachments, task and plan references, joined members and the latest message. Blocks are treated
 * as untyped data and go through readers that check them. Deleted messages give up no text, media,
 * plan mark or joined name. Nothing is cached or changed, so the functions can be called in any
 * order.
 */
import { findCard, readCardData } from 'tamber-shared/bot-groups/card-block'
import { CARD_KINDS } from 'tamber-shared/bot-groups/card-kinds'
import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import type { BotGroupTask } from 'tamber-shared/bot-groups/task-cards'
import { type ChatContentBlock, type ChatMessage, compareChatCursors, isChatId } from 'tamber-shared/chat-records'
import { i18n } from '@/i18n/i18n'
import { asRecord, readText } from '@/lib/read-record'
import { readImportedBotGroupRuntimeFailureCode } from '../cards/notices'
import { readBotGroupProcessCard } from '../cards/process-refs'
import { readBotGroupQuoteCard } from '../cards/quotes'
import { readBotGroupTaskCard } from '../cards/task-cards'
import { readBotGroupThreadShareCard } from '../cards/thread-shares'

const namespaceOf = (block: unknown) => asRecord(block)?.namespace
/**
 * Content that is no array counts as having no blocks, so the callers need no check of their own.
 */
const blocksOf = ({ content }: ChatMessage): ChatContentBlock[] => (Array.isArray(content) ? content : [])

/** What people read of a message: its words, without the cards that are drawn in their own way. */
export function chatMessageText(message: ChatMessage): string {
  // A shared thread blanks the whole message, not just the block that carries the card.
  if (readBotGroupThreadShareCard(message)) return ''
  if (message.deleted || readImportedBotGroupRuntimeFailureCode(message)) return ''
  const isBot = message.author.kind === 'bot'
  // A task card counts as drawn when a bot wrote it. From another author the same block stays in
  // the text, by its `text` or its `fallback`.
  const isDrawn = (block: unknown) =>
    readBotGroupProcessCard(block) || readBotGroupQuoteCard(block) || (isBot && readBotGroupTaskCard(block))
  return blocksOf(message)
    .filter((block) => block.type !== 'media' && !isDrawn(block))
    .map((block) => readText(asRecord(block)?.text) ?? readText(asRecord(block)?.fallback) ?? '')
    .join('\n')
}

/**
 * `||` also catches a caption of nothing but spaces, which then gets the translated name.
 */
const mediaName = (caption: unknown) =>
  readText(caption)?.trim() || i18n.t('groupChat.files.untitled', { defaultValue: 'Attachment' })

export function chatMessageAttachments(message: ChatMessage): BotGroupAttachment[] {
  if (message.deleted) return []
  // A media block without a `mediaId` is left out, as the attachment would have no id. Only the id
  // and the name come from the block.
  return blocksOf(message).flatMap((block) =>
    block.type === 'media' && block.mediaId
      ? {
          ...{ id: block.mediaId, name: mediaName(block.caption), category: 'file' as const },
          ...{ mimeType: '', size: 0, url: null, path: null },
        }
      : [],
  )
}
/**
 * Unlike the attachments, this also names media blocks that have no `mediaId`.
 */
export const chatMediaNames = (message: ChatMessage): string =>
  message.deleted
    ? ''
    : blocksOf(message)
        .flatMap((block) => (block.type === 'media' ? mediaName(block.caption) : []))
        .join(', ')

export const chatTaskCard = (message: ChatMessage): BotGroupTask | null =>
  message.author.kind === 'bot' ? findCard(message.content, readBotGroupTaskCard) : null

/** Whether the message stands for a plan, whatever form its card has. */
export const isPlanMessage = (message: ChatMessage): boolean =>
  !message.deleted && blocksOf(message).some((block) => namespaceOf(block) === CARD_KINDS.plan.namespace)
/** The plan that a message speaks of. Members write these cards: what is no id is none. */
export function chatPlanId(message: ChatMessage): string | null {
  // The first plan card decides: if its `planId` is not valid, later cards are not tried and the
  // result is null.
  const card = blocksOf(message).find((block) => namespaceOf(block) === CARD_KINDS.plan.namespace)
  const planId = asRecord(asRecord(card)?.data)?.planId
  return isChatId(planId) ? planId : null
}

/** Who has joined, where the service tells of that. */
export function joinedMemberName(message: ChatMessage): string | null {
  // Membership is believed from system messages outside threads, so a member can't announce a join
  // by writing such a card.
  if (message.origin !== 'system' || message.deleted || message.threadRootId) return null
  const data = findCard(message.content, (block) => readCardData(block, CARD_KINDS.membership))
  const name = data?.type === 'member.joined' ? readText(data.displayName) : null
  // Trimming is just the test for a blank name; the name itself is returned with its spaces.
  return name?.trim() ? name : null
}

/** The one that was said last, in whatever thread. */
export function latestBotGroupMessage(messages: readonly ChatMessage[]): ChatMessage | undefined {
  let latest: ChatMessage | undefined
  for (const message of messages)
    if (!message.deleted && (!latest || compareChatCursors(message.seq, latest.seq) > 0)) latest = message
  // If all messages are deleted, the first one stands in; an empty list gives undefined.
  return latest ?? messages[0]
}
/**
 * A group without messages counts from its creation. Created at 100 with a last message at 250 it
 * gives 250, and the result does not fall below `createdAt`.
 */
export const botGroupActivityAt = ({
  createdAt,
  lastMessage,
}: {
  createdAt: number
  lastMessage: { createdAt: number } | null
}): number => Math.max(createdAt, lastMessage?.createdAt ?? 0)
