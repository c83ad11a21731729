import type { BotGroupAttachment, BotGroupChatData, BotGroupMessage } from 'tamber-shared/bot-groups/chat-data'
import type { UnknownRecord } from '@/lib/read-record'
import type { ChatAttachment, ChatUploadSource } from '../uploads/chat-upload'

export type BotGroupChatState =
  | { kind: 'loading' }
  | { kind: 'ready'; group: BotGroupChatData }
  /** Gone for this user. */
  | { kind: 'missing' }
  | { kind: 'error'; message: string }

/** The answer to an action, as computers and the chat service give it alike. */
export interface BotGroupActionReply {
  effects: readonly unknown[]
  result?: unknown
}

/** A message that the phone has accepted and the service does not have yet. */
export interface PendingBotGroupMessage extends BotGroupMessage {
  /** Why it waits for the user; without it, it is on its way. */
  failure?: string
  /** The newest message that its writer saw; it stands behind that one, and without it at the end. */
  afterServerSequence?: string
}

export interface BotGroupThreadMeta {
  /** By the id of a reply: the message that shows it to the whole group. */
  shares: Readonly<Record<string, { messageId: string; bySelf: boolean }>>
  readSeq?: string
  /** Missing outside a thread. */
  following?: boolean
}

/** One group as its screen reads and steers it, wherever it lives. What a computer does not offer is missing. */
export interface BotGroupChat {
  state: BotGroupChatState
  reload(): void
  act(actionId: string, input?: UnknownRecord): Promise<BotGroupActionReply>
  online: boolean
  server: boolean
  listHidden: boolean
  isListHidden?(): boolean
  acceptListState?(listState: unknown): Promise<void>
  loadOlder?: () => Promise<void>
  loadingOlder: boolean
  media?: (attachmentId: string, signal?: AbortSignal) => Promise<BotGroupAttachment>
  markRead(messageIds: readonly string[]): Promise<void>
  uploadAttachment?: (source: ChatUploadSource, signal?: AbortSignal) => Promise<ChatAttachment>
  pending: readonly PendingBotGroupMessage[]
  /** For a pending message that failed, by its row's id. */
  pendingAction?: { retry(id: string): Promise<void>; remove(id: string): Promise<void> }
  /** A message can be written now, with or without a network. */
  canQueue: boolean
  threadMeta?: BotGroupThreadMeta
  followThread?: (following: boolean) => Promise<boolean>
  shareToMain?: (message: BotGroupMessage) => Promise<void>
  react?: undefined
}
