import type { BotGroupMessage, BotGroupQuote } from 'tamber-shared/bot-groups/chat-data'
import { CodedError } from '@/lib/coded-error'
import type { ChatDestination } from '@/sessions/outbox/chat-destination'
import type { DurableOutbox } from '@/sessions/outbox/records/durable-outbox'
import { buildOutboxItem } from '@/sessions/outbox/records/outbox-item'
import type { OutboxRecord } from '@/sessions/outbox/records/outbox-record'
import { botGroupThreadShareOperationId } from '../cards/thread-shares'
import type { ChatInput } from '../client/send-operations'
import type { PendingBotGroupMessage } from '../server-group/bot-group-chat'
import type { ChatAttachment } from '../uploads/chat-upload'

/** How the copy for the whole group stands. */
export interface ChatShare {
  state: 'pending' | 'failed' | 'sent' | 'unavailable'
  error?: 'THREAD_SHARE_FAILED' | 'SHARE_UNAVAILABLE'
  messageId?: string | null
  body?: Record<string, unknown>
}
export interface ChatRecord extends OutboxRecord {
  chat: ChatDestination & {
    input: Omit<ChatInput, 'attachments'> & { alsoSendToMain?: boolean; attachments?: readonly ChatAttachment[] }
    quote?: BotGroupQuote
    shareToMain?: ChatShare
    body?: Record<string, unknown>
    /** When the service had the message, and when its copy. */
    postedAt?: number
    sharedAt?: number
    /** Who was mentioned and has left since is no longer named. */
    withoutMissing?: boolean
  }
}
export const isChatRecord = (record: OutboxRecord): record is ChatRecord => record.chat !== undefined
export const chatRecordsIn = (records: readonly OutboxRecord[], roomId?: string): ChatRecord[] =>
  records.filter(isChatRecord).filter(({ chat }) => roomId === undefined || chat.roomId === roomId)
export const chatRecordsOf = (outbox: Pick<DurableOutbox, 'getSnapshot'>, roomId?: string): ChatRecord[] =>
  chatRecordsIn(outbox.getSnapshot(), roomId)

const STORED_SEQUENCE = /^[1-9][0-9]{0,18}$/

function checkOwner(outbox: DurableOutbox, accountKey: string): void {
  if (!accountKey || outbox.getAccountId() !== accountKey) throw new CodedError('OUTBOX_OWNER_CHANGED')
}

const itemFor = (roomId: string, { clientId, text, attachments = [] }: ChatRecord['chat']['input']) =>
  buildOutboxItem({
    ...{ clientId, sessionId: roomId, text, permissionModeAtSend: 'default', claimedUploads: [] },
    readyAttachments: attachments.map((attachment) => ({ ...attachment })),
  })

/** From here on the message is certain: it outlives the screen, the network and the app. */
export async function enqueueChatMessage(
  outbox: DurableOutbox,
  accountKey: string,
  roomId: string,
  input: ChatRecord['chat']['input'],
  after: number,
  quote?: BotGroupQuote,
  afterServerSequence?: string,
): Promise<void> {
  checkOwner(outbox, accountKey)
  const goesToMain = input.alsoSendToMain && input.threadRootId
  await outbox.add({
    ...{ version: 1, accountId: accountKey, deviceId: '', createdAt: Date.now(), uploads: [] },
    ...{ state: 'queued', enqueueStarted: false, item: itemFor(roomId, input) },
    chat: {
      ...{ roomId, input: input as unknown as ChatDestination['input'], after },
      // A place that is too long to be stored is no place: the row then stands at the end.
      ...(STORED_SEQUENCE.test(afterServerSequence ?? '') && { afterServerSequence }),
      ...(goesToMain && { shareToMain: { state: 'pending' } }),
      ...(quote && { quote }),
    },
  })
}

/** Shows a reply of a thread to the whole group; asking twice is asking once. */
export async function enqueueChatShare(
  outbox: DurableOutbox,
  accountKey: string,
  roomId: string,
  message: Pick<BotGroupMessage, 'id' | 'sequence' | 'kind' | 'deleted' | 'threadRootId' | 'content'>,
): Promise<void> {
  checkOwner(outbox, accountKey)
  const { id, sequence, kind, deleted, threadRootId, content } = message
  if (!threadRootId || deleted || kind !== 'message') throw new CodedError('SHARE_UNAVAILABLE')
  const clientId = botGroupThreadShareOperationId(id)
  const queued = () =>
    chatRecordsOf(outbox, roomId).find(
      ({ item, chat }) => item.clientId === clientId || (chat.messageId === id && chat.shareToMain),
    )
  const earlier = queued()
  if (earlier) return shareAgain(outbox, earlier)
  const input = { clientId, text: content, mentions: { all: false, botIds: [] as string[] }, threadRootId }
  try {
    await outbox.add({
      ...{ version: 1, accountId: accountKey, deviceId: '', createdAt: Date.now(), uploads: [] },
      ...{ state: 'confirming', enqueueStarted: true, item: itemFor(roomId, input) },
      chat: { roomId, messageId: id, after: sequence, shareToMain: { state: 'pending' }, input },
    })
  } catch (error) {
    if (outbox.getAccountId() !== accountKey || !queued()) throw error
  }
}

/** A copy for the whole group that could not be posted is tried once more. */
export async function shareAgain(outbox: DurableOutbox, record: ChatRecord): Promise<void> {
  const { chat } = record
  if (!hasFailedToShare(record)) return
  const { error: _, ...share } = chat.shareToMain as ChatShare
  await outbox.update(record, { chat: { ...chat, shareToMain: { ...share, state: 'pending' } } })
}
export const hasFailedToShare = ({ chat }: ChatRecord): boolean =>
  chat.shareToMain?.state === 'failed' || chat.shareToMain?.state === 'unavailable'

/** What the group shows of a record until its history has the message. */
export function pendingChatMessage(record: ChatRecord): PendingBotGroupMessage {
  const { item, chat, createdAt, state, error } = record
  const { input, quote, after, afterServerSequence, shareToMain } = chat
  return {
    ...{ id: `local:${item.clientId}`, sequence: Number(after), kind: 'message' },
    ...{ authorKind: 'user', authorBotId: null, authorName: '', isSelf: true },
    ...{ content: input.text, mentions: input.mentions, noticeCode: null, planId: null, files: [] },
    ...(quote && { quote }),
    ...(input.threadRootId && { threadRootId: input.threadRootId }),
    attachments: (input.attachments ?? []).map(({ id, name, size = 0, mimeType, category }) => ({
      ...{ id, name, size, mimeType: mimeType ?? 'application/octet-stream', category, url: null, path: null },
    })),
    createdAt,
    ...(state === 'failed' && { failure: error ?? 'CHAT_SEND_FAILED' }),
    ...(hasFailedToShare(record) && { failure: shareToMain?.error ?? 'THREAD_SHARE_FAILED' }),
    ...(afterServerSequence && { afterServerSequence }),
  }
}

/** Access to the room is lost: what was not sent stays, with the reason, for its writer to take elsewhere. */
export async function suspendChatOutbox(outbox: DurableOutbox, roomId: string): Promise<void> {
  for (const record of chatRecordsOf(outbox, roomId))
    if (!record.suspended)
      await outbox.update(record, { state: 'failed', suspended: true, error: 'CONVERSATION_NOT_FOUND' })
}
