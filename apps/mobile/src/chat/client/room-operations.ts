import type { ChatExecution, ChatPlan, ChatRoom, ChatSnapshot } from 'tamber-shared/chat-records'
import { CodedError } from '@/lib/coded-error'
import { readMoment } from '@/lib/read-record'
import { latestBotGroupMessage } from '../records/chat-messages'
import { teammateChatActivity } from '../teammate-status'
import { chatId } from './chat-checks'
import type { ChatService } from './chat-service'

const PAGE = 100
const KINDS = ['direct', 'group', 'channel']

/** The rooms that the user is in, and what goes on there. */
export function roomOperations({ request, history, personalList }: ChatService) {
  return {
    /** Joined groups that the user does not hide. */
    async list(): Promise<ChatRoom[]> {
      const rooms = new Map<string, ChatRoom>()
      for (let after: string | null = null; ; ) {
        const reply = await request(`/conversations?limit=${PAGE}${after ? `&after=${after}` : ''}`)
        if (!Array.isArray(reply)) throw new CodedError('INVALID_CHAT_LIST')
        for (const room of reply as ChatRoom[]) {
          chatId(room?.id)
          if (!KINDS.includes(room.kind)) throw new CodedError('INVALID_CHAT_LIST')
          if (room.state === 'joined' && room.kind === 'group') rooms.set(room.id, room)
        }
        const next = reply.length === PAGE ? chatId(reply.at(-1).id) : null
        if (next !== null && next === after) throw new CodedError('INVALID_CHAT_PAGE')
        after = next
        if (after === null) break
      }
      return [...rooms.values()].filter(({ id }) => !personalList.hidden(id))
    },

    /** `fresh` wants members and read marks as they are now, not as they were a moment ago. */
    snapshot(roomId: string, fresh = false): Promise<ChatSnapshot> {
      if (fresh) history.invalidate(chatId(roomId), true)
      return history.snapshot(chatId(roomId))
    },

    async rosterActivity(roomId: string, { room, messages }: ChatSnapshot): Promise<{ phase: string } | undefined> {
      const path = `/conversations/${chatId(roomId)}`
      const [executions, plans] = await Promise.all(
        ['executions', 'plans'].map((what) => request(`${path}/${what}`).catch(() => null)),
      )
      if (!Array.isArray(executions) || !Array.isArray(plans)) return
      return teammateChatActivity({
        ...{ executions: executions as ChatExecution[], plans: plans as ChatPlan[], archived: room.archived === true },
        lastMessageAt: readMoment(latestBotGroupMessage(messages)?.createdAt) ?? 0,
      })
    },

    invalidateHistory: (roomId: string, metadata = false): void => history.invalidate(roomId, metadata),
    /** Brings the phone's copy up to date; fails when the service can't be read. */
    async refreshHistory(roomId: string, reads: boolean): Promise<void> {
      history.invalidate(roomId, reads)
      await history.snapshot(roomId)
    },
    cursor: (roomId: string): string | undefined => history.cursor(roomId),

    syncListState: (force: boolean): Promise<void> =>
      force ? personalList.sync(request) : personalList.ensureSynced(request),
    resyncListState: (): Promise<void> => personalList.resync(request),
    hide: (roomId: string, operationId: string): Promise<void> =>
      personalList.setHidden(request, roomId, true, operationId),
    /** A room that the user comes back to stands in their list again. */
    reveal: (roomId: string, operationId: string): Promise<void> =>
      personalList.setHidden(request, roomId, false, operationId),
  }
}
