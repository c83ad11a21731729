import type { ChatHistory } from '../history/chat-history'
import type { ChatInviteShares } from '../invitation/invite-shares'
import type { ConversationListState } from '../list/conversation-list-state'

/** One request to the chat service in the name of the account, or of a member that it speaks for. */
export type ChatRequest = (
  path: string,
  method?: string,
  body?: object,
  actorId?: string,
  signal?: AbortSignal,
) => Promise<unknown>

/** What every operation of the client works with. */
export interface ChatService {
  request: ChatRequest
  history: ChatHistory
  personalList: ConversationListState
  inviteShares?: ChatInviteShares
}
