import type { ChatActor, ChatExecution, ChatPlan } from 'tamber-shared/chat-records'
import { asRecord, readName } from '@/lib/read-record'
import type { ChatPage } from '../views/chat-page'
import type { ChatService } from './chat-service'

/** A conversation as it was last seen, with who looked at it. */
export interface SeenChatPage {
  page: ChatPage
  self: string
  actors: readonly ChatActor[]
}

/** The last view of each room outlives the app, so that a known group stands there at once. */
export function keptPages({ history }: ChatService) {
  return {
    async keptPage(roomId: string, threadRootId?: string): Promise<SeenChatPage | null> {
      const kept = await history.kept(roomId, threadRootId)
      const extras = asRecord(kept?.extras)
      const self = readName(extras?.self)
      if (!kept || !self) return null
      const list = <Entry>(name: string) => (Array.isArray(extras?.[name]) ? (extras[name] as Entry[]) : [])
      const { snapshot, messages, before } = kept
      return {
        ...{ self, actors: list<ChatActor>('actors') },
        page: {
          ...{ snapshot, messages, before, failures: list<ChatExecution>('failures') },
          ...(threadRootId ? { threadRootId } : { plans: list<ChatPlan>('plans') }),
        },
      }
    },
    async keepPage(roomId: string, { page, self, actors }: SeenChatPage): Promise<void> {
      const { plans = [], failures, threadRootId } = page
      if (!threadRootId) await history.keepExtras(roomId, { self, actors, plans, failures })
    },
    /** Nothing of the room stays on the phone. */
    forgetRoom: (roomId: string): Promise<void> => history.clear(roomId),
  }
}
