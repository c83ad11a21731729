import type { DurableOutbox } from '@/sessions/outbox/records/durable-outbox'
import { type ChatRecord, chatRecordsOf } from './chat-records'

/** A read of a room that has ended well. */
export interface ChatLoad {
  messageIds: ReadonlySet<string>
  /** Replies that the user has shown to the whole group. */
  sharedBySelfIds?: ReadonlySet<string>
  /** What began after the service had a message holds it, though its page may not reach back so far. */
  startedAt?: number
  threadRootId?: string
}

/** Takes away what the history shows by now. */
export async function settleChatOutbox(outbox: DurableOutbox, roomId: string, load: ChatLoad): Promise<void> {
  const { messageIds, sharedBySelfIds = new Set(), startedAt = 0, threadRootId } = load
  const isRead = ({ messageId = '', input, postedAt }: ChatRecord['chat']) =>
    messageIds.has(messageId) ||
    (postedAt !== undefined && postedAt < startedAt && (input.threadRootId ?? undefined) === threadRootId)
  const isShared = ({ messageId = '', sharedAt, shareToMain }: ChatRecord['chat']) =>
    !shareToMain ||
    (shareToMain.state === 'sent' &&
      (sharedBySelfIds.has(messageId) || (sharedAt !== undefined && sharedAt < startedAt)))
  for (const record of chatRecordsOf(outbox, roomId))
    if (record.chat.messageId && isRead(record.chat) && isShared(record.chat)) await outbox.remove(record)
}
