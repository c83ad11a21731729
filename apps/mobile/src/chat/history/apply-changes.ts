import { type ChatChange, type ChatMessage, isChatCursor } from 'tamber-shared/chat-records'
import { asRecord } from '@/lib/read-record'
import type { RoomState } from './room-state'

/** A message as far as the phone needs it to keep it. */
export const readChatMessage = (value: unknown): ChatMessage | null => {
  const message = asRecord(value)
  const isWhole = typeof message?.id === 'string' && isChatCursor(message.seq) && Array.isArray(message.content)
  return isWhole ? (value as ChatMessage) : null
}

/** Without effect on members, settings and read marks: others show these. */
const OWN_READS = ['execution.changed', 'plan.changed', 'work.available']

/** Takes over what has happened in a room. False when that cannot be told from the changes alone. */
export async function applyChanges(state: RoomState, changes: readonly ChatChange[]): Promise<boolean> {
  for (const { type, data } of changes) {
    if (type === 'membership.changed') return false
    if (/^(message|reaction|pin)\./.test(type)) {
      const message = readChatMessage(data?.message)
      if (!message) return false
      await state.log.merge(message)
      if (type === 'reaction.changed') state.stale.add(message.id)
      if (message.threadRootId && (type === 'message.created' || type === 'message.deleted'))
        state.stale.add(message.threadRootId)
    } else if (!OWN_READS.includes(type)) state.metadataDirty = true
  }
  return true
}
