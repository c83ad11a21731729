/*
 * Works out what a loaded chat page can tell about its threads. The page's three lists of messages
 * are first merged by id; the metadata and the thread previews are both built on that merged map.
 * createThreadViews groups the replies by their root once and returns functions that share this
 * grouping, so they describe the page they were made from and a changed page needs a new call.
 * Unread counts go another way: they look at the messages of the snapshot alone.
 */
import type {
  BotGroupThreadItem,
  BotGroupThreadPreview,
  BotGroupThreadShare,
  BotGroupThreadUnread,
} from 'tamber-shared/bot-groups/chat-data'
import { type ChatMessage, compareChatCursors } from 'tamber-shared/chat-records'
import { groupBy } from '@/lib/group-by'
import { readMoment } from '@/lib/read-record'
import { mobileMarkdownPreviewText } from '@/sessions/rich-text/markdown/markdown-plain-text'
import { readBotGroupThreadShareCard } from '../cards/thread-shares'
import { chatMessageAttachments, chatMessageText } from '../records/chat-messages'
import { readSeqOf } from '../records/read-marks'
import type { BotGroupThreadMeta } from '../server-group/bot-group-chat'
import type { ChatPage } from './chat-page'

const SHOWN_REPLIES = 2
const SHOWN_RESPONDERS = 3

/** All that a page holds, each message once; what was loaded counts more than what came along. */
export function messagesOfPage(page: ChatPage): Map<string, ChatMessage> {
  // A Map keeps the place of the first insertion but the value of the last. An id that is in the
  // snapshot and in page.messages therefore stays at its place from the snapshot and holds the
  // version from page.messages.
  const messages = new Map<string, ChatMessage>()
  for (const message of [...page.snapshot.messages, ...(page.previewMessages ?? []), ...page.messages])
    messages.set(message.id, message)
  return messages
}

/** Which replies were shown to the whole group, and how far the user is in this thread. */
export function chatThreadMetadata(page: ChatPage, selfActorId: string): BotGroupThreadMeta {
  const shares: Record<string, { messageId: string; bySelf: boolean }> = {}
  for (const message of messagesOfPage(page).values()) {
    const card = readBotGroupThreadShareCard(message)
    // Later shares of the same reply replace earlier ones until one by the user is met, and that
    // one stays. Shares by A, the user and B end as the user's; shares by A and then B end as B's.
    if (!card || shares[card.messageId]?.bySelf) continue
    shares[card.messageId] = { messageId: message.id, bySelf: message.authorId === selfActorId }
  }
  const { reads } = page.snapshot
  const { threadRootId } = page
  const mark = reads?.find(({ thread_key }) => thread_key === threadRootId)
  // Without read marks neither readSeq nor following is given. With them, a page outside threads
  // gets the position in the main talk, and a thread without a mark of its own counts as not
  // followed.
  return {
    shares,
    ...(reads && { readSeq: readSeqOf(reads, threadRootId ?? 'main') }),
    ...(reads && threadRootId && { following: mark?.following === true }),
  }
}

/** What a message in the group says of the thread that hangs on it. */
export function createThreadViews(page: ChatPage, selfActorId: string, nameOf: (message: ChatMessage) => string) {
  const isReply = ({ deleted, origin, threadRootId }: ChatMessage) =>
    !deleted && origin !== 'system' && Boolean(threadRootId)
  // Deleted and system messages are dropped before the grouping, so they take up none of the few
  // places in a preview.
  const replies = groupBy([...messagesOfPage(page).values()].filter(isReply), ({ threadRootId }) => threadRootId)

  const toItem = (message: ChatMessage): BotGroupThreadItem => ({
    id: message.id,
    authorKind: message.author.kind === 'human' ? 'user' : 'bot',
    ...{ authorBotId: message.authorId, authorName: nameOf(message), isSelf: message.authorId === selfActorId },
    text: mobileMarkdownPreviewText(chatMessageText(message)),
    attachments: chatMessageAttachments(message).map(({ name, category }) => ({ name, category })),
    createdAt: readMoment(message.createdAt) ?? 0,
  })

  function previewOf(rootId: string, extra?: ChatMessage): BotGroupThreadPreview | undefined {
    const own = replies.get(rootId) ?? []
    // The extra message may be on the page already; comparing ids keeps it from being shown twice.
    const all = extra && !own.some(({ id }) => id === extra.id) ? [...own, extra] : own
    if (all.length === 0) return
    // toSorted makes a new array. Sorting in place would reorder the list that the replies map
    // holds.
    const newest = all.toSorted((a, b) => compareChatCursors(b.seq, a.seq))
    const isFirstOfAuthor = ({ authorId }: ChatMessage, at: number) =>
      newest.findIndex((other) => other.authorId === authorId) === at
    // Both lists are cut while the newest comes first and then turned back into reading order. For
    // replies 1 to 5 by A, B, C, A and D, replies holds 4 and 5, and responders holds 3, 4 and 5,
    // the latest words of C, A and D.
    return {
      replies: newest.slice(0, SHOWN_REPLIES).reverse().map(toItem),
      responders: newest.filter(isFirstOfAuthor).slice(0, SHOWN_RESPONDERS).reverse().map(toItem),
    }
  }

  function unreadOf(rootId: string): BotGroupThreadUnread | undefined {
    const { reads, messages } = page.snapshot
    if (!reads) return
    const mark = readSeqOf(reads, rootId)
    // Imported messages can appear in a preview, but they don't count as unread, and neither do
    // the user's own.
    const unread = messages.filter(
      (message) =>
        message.threadRootId === rootId &&
        isReply(message) &&
        message.origin !== 'import' &&
        message.authorId !== selfActorId &&
        compareChatCursors(message.seq, mark) > 0,
    )
    return { count: unread.length, mentioned: unread.some(({ mentions }) => mentions?.includes(selfActorId)) }
  }

  const viewOf = (rootId: string, extra?: ChatMessage) => {
    const threadPreview = previewOf(rootId, extra)
    const threadUnread = unreadOf(rootId)
    return { ...(threadPreview && { threadPreview }), ...(threadUnread && { threadUnread }) }
  }

  return {
    viewOf,
    /** The reply behind a message that shows it to the whole group. */
    shareOf(message: ChatMessage): BotGroupThreadShare | undefined {
      const card = readBotGroupThreadShareCard(message)
      if (!card) return
      const { messageId, threadRootId } = card
      const source = page.threadSources?.[messageId]
      const thread = { messageId, threadRootId, ...viewOf(threadRootId, source ?? undefined) }
      // Here undefined and null differ: undefined means that the source is still awaited, null
      // that there is none to show. A deleted source, or one that belongs to another thread than
      // the card says, is treated like null. In each case the preview and unread count of the
      // thread are passed on.
      if (source === undefined) return { status: 'loading', ...thread }
      if (source === null || source.deleted || source.threadRootId !== threadRootId)
        return { status: 'unavailable', ...thread }
      return {
        ...{ status: 'available', ...thread, authorName: nameOf(source), content: chatMessageText(source) },
        ...{ authorKind: source.author.kind === 'human' ? 'user' : 'bot', attachments: chatMessageAttachments(source) },
        ...{ sharedByAuthor: source.authorId === message.authorId, edited: (source.revision ?? 1) > 1 },
      }
    },
  }
}
