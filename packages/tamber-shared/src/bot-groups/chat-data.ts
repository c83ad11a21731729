/*
 * Describes a bot group as its screens read it: the group holds members, loaded messages, plans
 * and the current round, and these refer to each other by id. Nothing here runs except the
 * constant lists, which serve both as values and as the source of the matching types. Optional
 * members may be missing, so readers need an answer for that case. Where null is allowed as well,
 * the two can differ in meaning.
 */
import type { ChatMaskAttribution } from '../chat-records.ts'
import type { BotGroupLiveTask, BotGroupTask } from './task-cards.ts'

/** A group of people and bots as its screens read it, wherever it lives. Records are never changed after they are built. */
export interface BotGroupChatData {
  id: string
  name: string
  topic?: string
  description?: string
  revision?: number
  /** Lives at the chat service, not on a computer. */
  serverBacked?: boolean
  selfActorId?: string
  archived?: boolean
  /**
   * Text or number, unlike `createdAt` and `updatedAt`. Bring it to one form before comparing it
   * with them.
   */
  dissolvedAt?: string | number
  notificationMode?: string
  replyMode?: 'all' | 'mentioned'
  speakingMode?: 'auto' | 'sequential'
  organizerBotId?: string
  /**
   * May be missing, null or a path, so a test against undefined alone is not enough.
   */
  projectDir?: string | null
  projectDirName?: string
  members: readonly BotGroupMember[]
  /** The loaded ones, ascending by `sequence`. */
  messages: readonly BotGroupMessage[]
  plans?: readonly BotGroupPlan[]
  round: BotGroupRound
  createdAt: number
  updatedAt: number
  /**
   * From here to `supportsDissolve` each flag may be missing. A plain truth test then treats the
   * ability as absent, so a source has to set what it offers.
   */
  allowMentionAllBots?: boolean
  supportsSettingsManagement?: boolean
  supportsMentionAudiences?: boolean
  supportsMemberRemoval?: boolean
  supportsNotificationSettings?: boolean
  supportsMemberAvatar?: boolean
  supportsScopedStop?: boolean
  canStopAll?: boolean
  supportsReadReceipts?: boolean
  supportsLocalReadSync?: boolean
  supportsPersonalMask?: boolean
  supportsGroupLeave?: boolean
  supportsListRemoval?: boolean
  supportsDissolve?: boolean
}

/**
 * `as const` keeps the literal words. Without it the types derived from these lists would widen to
 * string and accept any text.
 */
export const BOT_GROUP_MEMBER_STATUSES = ['active', 'paused', 'error', 'archived', 'deleting', 'missing'] as const
export const BOT_GROUP_MEMBER_ROLES = ['owner', 'admin', 'member', 'guest'] as const
export const BOT_GROUP_ACTOR_KINDS = ['human', 'bot', 'integration'] as const
export const BOT_GROUP_MESSAGE_KINDS = ['message', 'round-end', 'notice', 'plan', 'plan-end'] as const
export const BOT_GROUP_AUTHOR_KINDS = ['user', 'bot', 'system'] as const
export const BOT_GROUP_NOTICE_CODES = [
  'member-joined',
  'member-failed',
  'member-timeout',
  'member-unavailable',
  'plan-failed',
  'plan-stopped',
  'workdir-unavailable',
] as const
/**
 * The inner `as const` and the spread yield the same seven literals as a plain list would, so
 * `OneOf` works on it as on the others.
 */
export const BOT_GROUP_PLAN_STATUSES = [
  ...(['proposed', 'running', 'waiting', 'done', 'stopped', 'dismissed', 'superseded'] as const),
] as const
export const BOT_GROUP_STEP_STATUSES = ['pending', 'running', 'done', 'failed', 'skipped'] as const
export const BOT_GROUP_SPEAKER_ACTIVITIES = ['reply', 'planning', 'step'] as const
export const BOT_GROUP_SPEAKER_STATUSES = ['queued', 'running', 'needs_input', 'stopping'] as const
export const BOT_GROUP_ATTACHMENT_CATEGORIES = ['image', 'pdf', 'text', 'office', 'file'] as const
export const BOT_GROUP_ATTACHMENT_STATES = ['loading', 'unavailable'] as const

/**
 * Gives the union of a list's entries: for `BOT_GROUP_AUTHOR_KINDS` it is 'user', 'bot' or
 * 'system'. A word added to a list thus widens the type too, and exhaustive switches over it have
 * to follow.
 */
type OneOf<List extends readonly unknown[]> = List[number]

export interface BotGroupMember {
  /** The member's id in the group, for a person too. */
  botId: string
  name: string
  displayName?: string
  nickname?: string
  /** The person to whom a bot belongs. */
  ownerName?: string
  actorId?: string
  actorKind?: OneOf<typeof BOT_GROUP_ACTOR_KINDS>
  isOwned?: boolean
  homeDeviceId?: string | null
  isSelf?: boolean
  role?: OneOf<typeof BOT_GROUP_MEMBER_ROLES>
  /**
   * This and `avatarColor` are required, while `avatarUrl` and `groupAvatar` may be missing. A
   * drawing of the member has to work without the latter two.
   */
  avatar: string
  avatarUrl?: string
  avatarColor: string
  status: OneOf<typeof BOT_GROUP_MEMBER_STATUSES>
  guestAccess?: string
  accessRevision?: number
  groupAvatar?: string
}

/**
 * `all` and `botIds` are required even when nobody is mentioned: that is `{ all: false, botIds: []
 * }`.
 */
export interface BotGroupMentions {
  /** All people. With `allBots` everybody. */
  all: boolean
  allBots?: boolean
  botIds: readonly string[]
}

export interface BotGroupAttachment {
  id: string
  name: string
  category: OneOf<typeof BOT_GROUP_ATTACHMENT_CATEGORIES>
  mimeType: string
  /** 0 when unknown. */
  size: number
  /**
   * `url` and `path` can each be null, and the type does not rule out both at once. Check the one
   * you need before opening it.
   */
  url: string | null
  path: string | null
  /** Not ready. */
  state?: OneOf<typeof BOT_GROUP_ATTACHMENT_STATES>
}

/**
 * Carries its own copy of the author's name and an excerpt, so it can be shown when the original
 * is not among the loaded messages.
 */
export interface BotGroupQuote {
  messageId: string
  authorName: string
  authorKind: 'user' | 'bot'
  excerpt: string
  attachmentCount: number
  attachmentName: string | null
  sequence: number | null
  /**
   * True or missing, never false.
   */
  originalDeleted?: true
}

/** A bot's run in a session of its own. */
export interface BotGroupProcessRef {
  groupId: string
  executionId: string
  sessionId: string
  clientId: string
  deviceId?: string
  durationMs?: number
}

/**
 * A reduced message for previews. Its attachments have only name and category, so they can be
 * labelled but not opened from here.
 */
export interface BotGroupThreadItem {
  id: string
  authorKind: 'user' | 'bot'
  authorBotId: string
  authorName: string
  isSelf: boolean
  text: string
  attachments: readonly Pick<BotGroupAttachment, 'name' | 'category'>[]
  createdAt: number
}
export interface BotGroupThreadPreview {
  replies: readonly BotGroupThreadItem[]
  responders: readonly BotGroupThreadItem[]
}
export interface BotGroupThreadUnread {
  count: number
  mentioned: boolean
}
/** A reply of a thread that was also shown to the whole group. */
export interface BotGroupThreadShare {
  /**
   * The only required member. The type does not tie the others to 'available', so check each of
   * them even then.
   */
  status: 'available' | 'loading' | 'unavailable'
  threadRootId?: string
  messageId?: string
  authorName?: string
  authorKind?: 'user' | 'bot'
  sharedByAuthor?: boolean
  edited?: boolean
  content?: string
  attachments?: readonly BotGroupAttachment[]
  threadPreview?: BotGroupThreadPreview
  threadUnread?: BotGroupThreadUnread
}

/**
 * One shape for all kinds, not a union by `kind`. Testing `kind` therefore does not narrow
 * `noticeCode` or `planId`, and their null has to be handled separately.
 */
export interface BotGroupMessage {
  id: string
  /**
   * The number that orders the loaded messages. `serverSequence` is no drop-in replacement: it is
   * text, and as text '10' sorts before '9'.
   */
  sequence: number
  /** The service's place of the message: digits. */
  serverSequence?: string
  kind: OneOf<typeof BOT_GROUP_MESSAGE_KINDS>
  authorKind: OneOf<typeof BOT_GROUP_AUTHOR_KINDS>
  /**
   * Can be null, unlike the member of the same name in a thread item.
   */
  authorBotId: string | null
  authorName: string
  isSelf?: boolean
  content: string
  mentions: BotGroupMentions
  quote?: BotGroupQuote
  noticeCode: OneOf<typeof BOT_GROUP_NOTICE_CODES> | null
  capabilityNoticeCode?: string
  runtimeFailureCode?: string
  runtimeFailureReason?: string
  planId: string | null
  threadRootId?: string | null
  replyCount?: number
  threadPreview?: BotGroupThreadPreview
  threadUnread?: BotGroupThreadUnread
  threadShare?: BotGroupThreadShare
  /**
   * Left unknown on purpose of the type: its form has to be checked before anything is read from
   * it.
   */
  reactions?: unknown
  maskAttribution?: ChatMaskAttribution
  task?: BotGroupTask
  liveTask?: BotGroupLiveTask
  process?: BotGroupProcessRef
  /** Paths on the computer. */
  files: readonly string[]
  attachments: readonly BotGroupAttachment[]
  deleted?: boolean
  createdAt: number
}

export interface BotGroupPlanStep {
  position: number
  botId: string
  botName: string
  task: string
  status: OneOf<typeof BOT_GROUP_STEP_STATUSES>
  /** Null: it ended without a message. Missing: unknown. */
  resultMessageId?: string | null
  executionId?: string
  /**
   * Open text here, whereas a speaker's `executionStatus` comes from a fixed list. Code shared by
   * both has to expect unknown words.
   */
  executionStatus?: string
}

export interface BotGroupPlan {
  id: string
  revision?: number
  status: OneOf<typeof BOT_GROUP_PLAN_STATUSES>
  /** Turns of speaking, or steps of work. */
  kind?: 'talk' | 'work'
  /**
   * This and `canSetAutoContinue` must be stated by whoever builds a plan. `canManage`, `canAdd`
   * and `autoContinue` may be left out.
   */
  supportsPendingSkip: boolean
  canManage?: boolean
  canAdd?: boolean
  autoContinue?: boolean
  canSetAutoContinue: boolean
  organizerBotId: string
  organizerName: string
  steps: readonly BotGroupPlanStep[]
  /**
   * Compare with null and not by truth, since the type allows 0 as a number.
   */
  currentStep: number | null
  /**
   * The type admits nothing but null, so a plan cannot carry a path here.
   */
  workDir: null
  branch: string | null
  createdAt: number
  updatedAt: number
}

export interface BotGroupSpeaker {
  botId: string
  sessionId: string | null
  activity: OneOf<typeof BOT_GROUP_SPEAKER_ACTIVITIES>
  executionId?: string
  startedAt?: number
  /**
   * True or missing. `executionStatus` can say 'stopping' as well, so a reader has two members to
   * look at.
   */
  stopping?: true
  executionStatus?: OneOf<typeof BOT_GROUP_SPEAKER_STATUSES>
}
export interface BotGroupRound {
  /**
   * Open text with no fixed list behind it, so a switch over it needs a default.
   */
  status: string
  /**
   * An empty list does not prove that the group is quiet, because `othersActive` can still be
   * true.
   */
  speakers: readonly BotGroupSpeaker[]
  /** Bots of other people work too. */
  othersActive: boolean
}
