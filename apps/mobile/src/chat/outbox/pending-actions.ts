/*
 * Lets a pending row on the screen act on the outbox record behind it, to try it again or to
 * remove it. A row id without a record does nothing.
 */
import { mobileDurableOutbox } from '@/sessions/outbox/records/mobile-outbox'
import { type ChatRecord, chatRecordsOf, shareAgain } from './chat-records'

const recordOf = (roomId: string, rowId: string): ChatRecord | undefined =>
  chatRecordsOf(mobileDurableOutbox, roomId).find(({ item }) => `local:${item.clientId}` === rowId)

/** Once more, in the name that it always had. */
export async function retryPendingChatMessage(roomId: string, rowId: string): Promise<void> {
  const record = recordOf(roomId, rowId)
  if (!record) return
  const { chat, error } = record
  // The message itself already has an id here, so only its copy is tried again.
  if (chat.messageId && chat.shareToMain) return shareAgain(mobileDurableOutbox, record)
  // Once set, this stays for later retries, whatever error comes next.
  const withoutMissing = error === 'MENTION_UNAVAILABLE' || chat.withoutMissing === true
  await mobileDurableOutbox.update(record, {
    ...{ state: 'queued', error: undefined, suspended: undefined },
    chat: { ...chat, ...(withoutMissing && { withoutMissing }) },
  })
}
export async function removePendingChatMessage(roomId: string, rowId: string): Promise<void> {
  const record = recordOf(roomId, rowId)
  if (record) await mobileDurableOutbox.remove(record)
}
