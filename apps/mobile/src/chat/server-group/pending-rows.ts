import type { BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import { compareChatCursors } from 'tamber-shared/chat-records'
import { botGroupThreadShareOperationId } from '../cards/thread-shares'
import { type ChatRecord, hasFailedToShare, pendingChatMessage } from '../outbox/chat-records'
import type { PendingBotGroupMessage } from './bot-group-chat'

/** What a timeline shows besides its history; a message that the history has is shown by that. */
export function pendingRows(
  records: readonly ChatRecord[],
  threadRootId: string | undefined,
  loadedIds: ReadonlySet<string>,
): PendingBotGroupMessage[] {
  return records
    .filter((record) => {
      const { messageId, input } = record.chat
      const isShare = record.item.clientId === botGroupThreadShareOperationId(messageId ?? '')
      const isOnItsWay = !isShare && !loadedIds.has(messageId ?? '')
      return (input.threadRootId ?? undefined) === threadRootId && (isOnItsWay || hasFailedToShare(record))
    })
    .map(pendingChatMessage)
}

/** Each pending message behind the last one that its writer saw; whoever saw none wrote at the end. */
export function placePendingMessages<Row extends BotGroupMessage>(
  messages: readonly Row[],
  pending: readonly PendingBotGroupMessage[],
): (Row | PendingBotGroupMessage)[] {
  const rows: (Row | PendingBotGroupMessage)[] = [...messages]
  for (const message of pending) {
    const { afterServerSequence: after } = message
    const isSeen = ({ serverSequence }: BotGroupMessage) =>
      after !== undefined && serverSequence !== undefined && compareChatCursors(serverSequence, after) <= 0
    const last = after === undefined ? -1 : rows.findLastIndex(isSeen)
    if (last < 0) rows.push(message)
    else {
      // Those of the same moment stay in the order in which they were written.
      let at = last + 1
      while (at < rows.length && rows[at]?.serverSequence === undefined) at++
      rows.splice(at, 0, message)
    }
  }
  return rows
}
