/*
 * Builds and reads the card that shows a thread reply to the whole group. Its data holds only the
 * ids of the reply and of the thread's root; author and excerpt go into the fallback line and are
 * not read back here.
 */
import { cardBlock, onlyBlock, readCardData } from 'tamber-shared/bot-groups/card-block'
import { THREAD_SHARE_CARD } from 'tamber-shared/chat'
import { type ChatCardBlock, type ChatMessage, isChatId } from 'tamber-shared/chat-records'
import { cutUnits } from 'tamber-shared/cut-text'

const MAX_EXCERPT = 280

/** The name under which a reply is shown to the whole group: twice is once. */
export const botGroupThreadShareOperationId = (messageId: string): string => `thread-share:${messageId}`

export interface ThreadShareRef {
  messageId: string
  threadRootId: string
}

export function buildBotGroupThreadShareCard(
  share: ThreadShareRef & { authorName: string; text: string },
): ChatCardBlock {
  const { messageId, threadRootId } = share
  const text = share.text.replace(/\s+/g, ' ').trim()
  // The ellipsis comes on top of the cut text, and a text of exactly 280 units stays whole.
  const excerpt = text.length > MAX_EXCERPT ? `${cutUnits(text, MAX_EXCERPT)}…` : text
  const author = share.authorName.trim() || '…'
  return cardBlock(THREAD_SHARE_CARD, `↪ ${author}${excerpt && `: ${excerpt}`}`, { messageId, threadRootId })
}

export function readBotGroupThreadShareCard(message: Pick<ChatMessage, 'deleted' | 'threadRootId' | 'content'>) {
  if (message.deleted || message.threadRootId) return null
  // The empty object lets a message without such a card fail the id checks below instead of
  // throwing here.
  const { messageId, threadRootId } = readCardData(onlyBlock(message.content), THREAD_SHARE_CARD) ?? {}
  // Equal ids are refused, because a reply cannot be the root of its own thread.
  return isChatId(messageId) && isChatId(threadRootId) && messageId !== threadRootId
    ? { messageId, threadRootId }
    : null
}
