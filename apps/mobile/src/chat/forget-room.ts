import { forgetRemoteResource } from '@/resources/remote-resource-snapshot'
import { mobileDurableOutbox } from '@/sessions/outbox/records/mobile-outbox'
import type { ChatAccount } from './client/chat-account'
import { suspendChatOutbox } from './outbox/chat-records'

/**
 * Nothing of a room stays on the phone. Who has lost it keeps what they had not sent; one that is only hidden goes on
 * sending.
 */
export async function forgetChatRoom({ client, userId }: ChatAccount, roomId: string, isLost: boolean): Promise<void> {
  if (isLost) await suspendChatOutbox(mobileDurableOutbox, roomId)
  await Promise.allSettled([client.forgetRoom(roomId), forgetRemoteResource(userId, roomId)])
}
