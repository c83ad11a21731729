/*
 * Moves the user's read position forward on the service and turns its loose answers on threads,
 * media and mentions into typed records. The methods share one `request` function and the history
 * store and keep no state of their own: `markRead` works on the `reads` of the page it is given,
 * while `followThread` takes its position from the history snapshot. Room ids pass through
 * `chatId` before they become part of a path. Mentions run through `readMention`, which yields
 * null for an entry that is no readable message.
 */
import type { BotGroupAttachment } from 'tamber-shared/bot-groups/chat-data'
import { CHAT_PATHS } from 'tamber-shared/chat'
import { type ChatMessage, compareChatCursors } from 'tamber-shared/chat-records'
import { CodedError } from '@/lib/coded-error'
import { asRecord, readFitting, readFlag, readInteger, readText } from '@/lib/read-record'
import { readChatMessage } from '../history/apply-changes'
import { chatMessageText } from '../records/chat-messages'
import { readSeqOf } from '../records/read-marks'
import type { ChatPage } from '../views/chat-page'
import { chatCursor, chatHttpsUrl, chatId } from './chat-checks'
import type { ChatIdentity } from './chat-identity'
import type { ChatService } from './chat-service'

export interface MaskMention {
  messageId: string
  sequence: string
  threadRootId?: string
  authorName: string
  text: string
  /** What the user's companion answered in their name. */
  reply?: { companion: unknown; text: string }
}

/** How far the user has read, and what came with the messages. */
export function readingOperations({ request, history }: ChatService, { identity, capabilities }: ChatIdentity) {
  const conversation = (roomId: string) => `/conversations/${chatId(roomId)}`
  return {
    /** Tells the service of the newest message that was seen, and writes its answer into the page. */
    async markRead(roomId: string, page: ChatPage, seenIds: ReadonlySet<string>): Promise<void> {
      const { snapshot, threadRootId } = page
      const { reads } = snapshot
      // Without read marks there is no position to compare with, so nothing is sent.
      if (!reads) return
      const key = threadRootId ?? 'main'
      const current = readSeqOf(reads, key)
      // The target starts at the stored mark and can only rise. With the mark at 40 and seen
      // messages 38, 42 and 45 under this key, it ends at 45; seen messages of other threads don't
      // count.
      let target = current
      for (const { id, seq, threadRootId: rootId } of page.messages)
        if (seenIds.has(id) && (rootId ?? 'main') === key && compareChatCursors(seq, target) > 0) target = seq
      if (target === current) return
      // The operation id is made of key and target, such as `read-main:45`, so a repeat of the
      // same mark carries the same id.
      const reply = await request(`${conversation(roomId)}/read`, 'POST', {
        ...{ operationId: `read-${key}:${target}`, readSeq: target, ...(threadRootId && { threadRootId }) },
      })
      const read_seq = chatCursor(asRecord(reply)?.readSeq)
      // The mark is looked up after the answer has come, and the service's position is stored, not
      // the one that was sent. An existing mark is replaced only by a later position, so a late
      // answer can't move it back, and the copy keeps `following` and `muted`.
      const mark = reads.find(({ thread_key }) => thread_key === key)
      if (!mark) reads.push({ thread_key: key, read_seq, following: false, muted: false })
      else if (compareChatCursors(read_seq, mark.read_seq) > 0)
        reads.splice(reads.indexOf(mark), 1, { ...mark, read_seq })
    },

    /** Resolves to whether the user follows the thread now. */
    async followThread(
      roomId: string,
      threadRootId: string,
      following: boolean,
      operationId: string,
    ): Promise<boolean> {
      const { reads } = await history.snapshot(chatId(roomId))
      if (!reads) throw new CodedError('THREAD_FOLLOW_UNSUPPORTED')
      // Following shares the `/read` route with `markRead`, so the position already known goes
      // along with the flag.
      const readSeq = chatCursor(readSeqOf(reads, threadRootId))
      const body = { operationId, threadRootId: chatId(threadRootId), readSeq, following }
      return readFlag(asRecord(await request(`${conversation(roomId)}/read`, 'POST', body))?.following) ?? following
    },

    async media(roomId: string, mediaId: string, signal?: AbortSignal): Promise<BotGroupAttachment> {
      const path = `${conversation(roomId)}/media/${chatId(mediaId)}`
      const reply = asRecord(await request(path, 'GET', undefined, undefined, signal))
      // `Number` lets a size sent as text, such as `"2048"`, count too. A size that `readInteger`
      // answers with null fails the call instead of reaching the attachment.
      const size = readInteger(Number(reply?.size), 0)
      if (size === null) throw new CodedError('INVALID_MEDIA_SIZE')
      const mimeType = readText(reply?.type) ?? ''
      return {
        ...{ id: mediaId, name: readText(reply?.name) ?? '', mimeType, size, path: null },
        ...{ category: mimeType.startsWith('image/') ? 'image' : 'file', url: chatHttpsUrl(reply?.url) },
      }
    },

    /** Messages that mention the user while their companion stands in for them. */
    async maskMentions(
      roomId: string,
      before: string | undefined,
      readIds: readonly string[],
      operationId: string,
    ): Promise<{ mentions: MaskMention[]; hasMore: boolean }> {
      // Awaited though its result is unused: the capabilities are looked at after the identity has
      // resolved.
      await identity()
      if (!capabilities().personalMask) return { mentions: [], hasMore: false }
      const path = `${conversation(roomId)}/mentions`
      // Read mentions are reported before the list is asked for; if that report fails, no list is
      // fetched.
      if (readIds.length > 0) await request(`${path}/read`, 'POST', { operationId, messageIds: readIds.map(chatId) })
      const query = before ? `&before=${chatCursor(before)}` : ''
      const reply = asRecord(await request(`${path}?limit=100${query}`))
      return { hasMore: reply?.hasMore === true, mentions: readFitting(reply?.mentions, readMention) }
    },
    // The state is passed on as `unknown`, so callers have to check its shape.
    mask: async (roomId: string): Promise<unknown> => asRecord(await request(CHAT_PATHS.mask(chatId(roomId))))?.state,
    actMask: async (roomId: string, action: object, operationId: string): Promise<unknown> =>
      asRecord(await request(CHAT_PATHS.mask(chatId(roomId)), 'POST', { operationId, action }))?.state,
  }
}

function readMention(value: unknown): MaskMention | null {
  const message = readChatMessage(value)
  if (!message) return null
  // The companion's answer lies beside the message's own fields in the raw record, so it is read
  // from `value` and not from the parsed message.
  const reply = asRecord((value as ChatMessage & { reply?: unknown }).reply)
  const { id: messageId, seq: sequence, threadRootId, author } = message
  const blocks = Array.isArray(reply?.content) ? reply.content.map(asRecord) : []
  // The first of text, fallback and caption that can be read wins: a block with only the caption
  // `Plan` gives `Plan`. A block with none still takes up a line in the joined text.
  const wordsOf = (block: ReturnType<typeof asRecord>) =>
    readText(block?.text) ?? readText(block?.fallback) ?? readText(block?.caption) ?? ''
  return {
    ...{ messageId, sequence, ...(threadRootId && { threadRootId }), authorName: author.name },
    text: chatMessageText(message),
    ...(reply && {
      reply: { companion: asRecord(reply.maskAttribution)?.companion, text: blocks.map(wordsOf).join('\n') },
    }),
  }
}
