/**
 * Builds request paths for conversations and holds the settings, error codes and card shapes that
 * go with them. Paths of a single conversation start from one helper, so their common prefix
 * stands in one place. The rest is plain data that does no work of its own.
 */
const conversation = (id: string) => `/conversations/${id}`
export const CHAT_PATHS = {
  /** POST, by the `type` of a group management record. */
  manage: (id: string, type: 'update' | 'member' | 'nickname' | 'avatar' | 'transfer' | 'botAccess') =>
    `${conversation(id)}/${{ update: 'settings', member: 'members', nickname: 'nickname', avatar: 'avatar', transfer: 'transfer', botAccess: 'bot-access' }[type]}`,
  leave: (id: string) => `${conversation(id)}/leave`,
  mask: (id: string) => `${conversation(id)}/mask`,
  invitePreview: '/invite-links/preview',
  capabilities: '/capabilities',
  // The key is escaped so that it stays one query value: `a&b` gives `/preferences?key=a%26b`, not
  // a second parameter.
  preferences: (key: string) => `/preferences?key=${encodeURIComponent(key)}`,
  companionProfile: '/profile',
}
export interface ChatRoomSettings {
  topic?: string
  description?: string
  response_mode?: 'all' | 'mentioned'
  speaking_mode?: 'auto' | 'sequential'
  organizer_id?: string | null
  allow_mention_all_bots?: boolean
}
export const CHAT_ACCESS_LOST_CODES = [
  'FORBIDDEN',
  'NOT_MEMBER',
  'NOT_A_MEMBER',
  'CONVERSATION_NOT_FOUND',
  'ACTOR_NOT_FOUND',
  'ACCOUNT_UNAVAILABLE',
]
export const CHAT_EXECUTION_FAILURE_BATCH = 50
export const THREAD_SHARE_CARD = { namespace: 'zephyn.thread-share', schemaRevision: 1 }
export interface PlanCardData {
  planId: string
}
