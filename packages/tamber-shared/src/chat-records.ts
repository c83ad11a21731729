import type { ChatRoomSettings } from './chat.ts'

/** What the chat service answers, as far as anybody reads it. Times are date-time texts; the mixed spelling is the wire's. */

const UUID = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i
const DIGITS = /^[0-9]{1,30}$/

export const isChatId = (value: unknown): value is string => typeof value === 'string' && UUID.test(value)
/** Places of messages and changes are texts of digits: they outgrow numbers. */
export const isChatCursor = (value: unknown): value is string => typeof value === 'string' && DIGITS.test(value)

/** Below zero when the first place comes first. */
export function compareChatCursors(a: string, b: string): number {
  const [one, other] = [a.replace(/^0+(?=.)/, ''), b.replace(/^0+(?=.)/, '')]
  return one.length - other.length || (one < other ? -1 : one > other ? 1 : 0)
}
export const chatCursorAfter = (cursor: string): string => (BigInt(cursor) + 1n).toString()

export interface ChatRoom extends ChatRoomSettings {
  id: string
  kind: 'direct' | 'group' | 'channel'
  state: string
  name: string
  archived?: boolean
  dissolved_at?: string | null
  /** Changes whenever anything in the room does. */
  head?: string | number
  revision: number
  created_at: string
}

export interface ChatMember {
  id: string
  kind: string
  state: string
  role: string
  ownerActorId?: string | null
  name: string
  /** What this group calls the member. */
  nickname?: string | null
  ownerName?: string | null
  homeDeviceId?: string | null
  groupAvatar?: string | null
  avatar?: string | null
  defaultAvatarUrl?: string | null
  /** What a bot may do here, and the revision of that setting. */
  guestAccess?: string | null
  accessRevision?: number | null
}

export interface ChatCardBlock {
  type: 'card'
  namespace: string
  schemaRevision: number
  /** What is shown by whoever does not know the card. */
  fallback: string
  data: unknown
}
export type ChatContentBlock =
  { type: 'text'; text: string } | { type: 'media'; mediaId: string; caption?: string } | ChatCardBlock

export interface ChatMaskPerson {
  id: string
  name: string
  avatarUrl?: string | null
}
/** A companion wrote this in its person's name. */
export interface ChatMaskAttribution {
  self: ChatMaskPerson
  companion: ChatMaskPerson
  sourceMessageId?: string
}

export interface ChatMessage {
  id: string
  seq: string
  /** A lower one never replaces a higher one. */
  revision?: number
  authorId: string
  author: { kind: string; name: string }
  origin?: string | null
  deleted?: boolean
  threadRootId?: string | null
  replyCount?: number
  reactions?: unknown
  mentions?: string[]
  mentionAudience?: 'humans' | 'bots' | 'everyone' | null
  content: ChatContentBlock[]
  maskAttribution?: ChatMaskAttribution
  createdAt: string
}

export interface ChatReadMark {
  /** "main", or the message that a thread hangs on. */
  thread_key: string
  read_seq: string
  following: boolean
  muted: boolean
  notification_scope?: string | null
  marked_unread?: boolean
}

export interface ChatSnapshot {
  room: ChatRoom
  members: ChatMember[]
  /** The newest of all threads, newest first. */
  messages: ChatMessage[]
  cursor: string
  reads?: ChatReadMark[]
  /** Another one says that the phone's copy was made anew. */
  cacheGeneration?: string
}

export interface ChatActor {
  id: string
  kind: string
  externalId: string
  name: string
  avatar: string | null
  homeDeviceId: string | null
}

export interface ChatPlanStep {
  position: number
  status: 'pending' | 'running' | 'done' | 'failed' | 'skipped'
  botId: string
  botName: string
  task: string
  resultMessageId?: string | null
}

export interface ChatPlan {
  id: string
  revision: number
  status: 'proposed' | 'running' | 'waiting' | 'done' | 'stopped' | 'dismissed' | 'superseded'
  kind?: 'talk' | 'work'
  creator_id: string
  organizer_id: string
  current_step: number | null
  steps: ChatPlanStep[]
  activeExecution?: { id: string; status: string } | null
  supportsPendingSkip?: boolean
  created_at: string
  updated_at: string
}

/** One turn of a bot. */
export interface ChatExecution {
  id: string
  status: 'queued' | 'running' | 'needs_input' | 'stopping' | 'succeeded' | 'failed' | 'cancelled'
  plan_id: string | null
  requester_id?: string | null
  bot_id: string
  source_message_id: string
  conversation_id: string
  epoch: number
  failure_code?: string | null
  failure_reason?: string | null
  created_at?: string
  updated_at: string
}

/** Whether somebody hides a room from their list. */
export interface ConversationListStateRecord {
  conversationId: string
  hidden: boolean
  revision: number
}

export interface ChatChange {
  type: string
  data?: { message?: ChatMessage } & Record<string, unknown>
  entityId?: string
}
export interface ChatChangesReply {
  cursor: string
  changes: ChatChange[]
  hasMore: boolean
  head: string
}

export interface ChatInvitePreview {
  groupId: string
  name: string
  inviterName: string
  joined: boolean
  expiresAt?: string | null
  reusable?: boolean
  memberAvatars?: { avatar: string | null; initial: string }[]
  avatar?: string | null
  memberCount?: number
}

/** On for the value 1 alone. */
export const CHAT_CAPABILITY_FIELDS = {
  supportsDissolve: 'groupLifecycleVersion',
  supportsListRemoval: 'conversationListStateVersion',
  singleSpeaker: 'groupSingleSpeaker',
  personalMask: 'personalMask',
  supportsMemberAvatar: 'groupMemberAvatar',
  supportsNotificationSettings: 'groupNotificationSettings',
  supportsMentionAudiences: 'groupMentionAudiences',
} as const
export type ChatCapabilities = Record<keyof typeof CHAT_CAPABILITY_FIELDS, boolean>
