/*
 * Counts the messages of others after a read position, in one thread or, without a root, outside
 * threads.
 */
import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { isBotGroupCapabilityNoticeCode } from '../cards/notices'

/** How many messages of others stand behind the last one that was seen. */
export function botGroupNewMessageCount(
  messages: readonly BotGroupMessage[],
  lastSeen: number | string | null,
  threadRootId?: string,
): number {
  if (lastSeen === null) return 0
  // BigInt keeps long sequences exact where numbers would round them.
  const seen = BigInt(lastSeen)
  const isNews = (message: BotGroupMessage) => {
    const { serverSequence, sequence, deleted, isSelf, kind, authorKind, capabilityNoticeCode } = message
    if (BigInt(serverSequence ?? sequence) <= seen || deleted || isSelf || authorKind === 'system') return false
    if ((message.threadRootId ?? undefined) !== threadRootId) return false
    const isNotice = kind === 'notice' && authorKind === 'bot' && isBotGroupCapabilityNoticeCode(capabilityNoticeCode)
    // A bot's message counts even when `isSelf` is absent; a person's needs an explicit false.
    return (kind === 'message' || kind === 'plan' || isNotice) && (authorKind === 'bot' || isSelf === false)
  }
  // A message that is listed twice counts once.
  return new Set(messages.filter(isNews).map(({ id }) => id)).size
}
