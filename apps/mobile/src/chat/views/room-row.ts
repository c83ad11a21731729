/*
 * Turns a chat room and, where there is one, its snapshot into the row that chat lists show. The
 * row builder gathers the members, a preview text, the times, the last reply of others and the
 * unread counts, and leaves a field out when its input is absent. Message sequences are put in
 * order through compareChatCursors, while times are numbers in which an unreadable one counts as
 * 0. No state is kept here, but the preview reads i18n at the moment of the call, so part of it is
 * in the language then in use.
 */
import { type ChatMessage, type ChatRoom, type ChatSnapshot, compareChatCursors } from 'tamber-shared/chat-records'
import { i18n } from '@/i18n/i18n'
import { SUPPORTED_LOCALES } from '@/i18n/locales'
import { readMoment } from '@/lib/read-record'
import type { RemoteText } from '@/resources/remote-text'
import type { ChatRosterRow } from '@/resources/snapshot-record'
import { mobileMarkdownPreviewText } from '@/sessions/rich-text/markdown/markdown-plain-text'
import { BOT_GROUP_REMOTE_COLLECTION_ID, BOT_GROUP_REMOTE_RESOURCE_KIND } from '../bot-group-collection'
import { botGroupMessageSummaryText } from '../cards/task-cards'
import { readBotGroupThreadShareCard } from '../cards/thread-shares'
import { chatCursor } from '../client/chat-checks'
import {
  botGroupActivityAt,
  chatMediaNames,
  chatMessageText,
  chatTaskCard,
  joinedMemberName,
  latestBotGroupMessage,
} from '../records/chat-messages'
import { chatGroupMemberName } from '../records/member-names'
import { isReplyOfOthers, latestTime } from '../records/read-marks'
import { chatMemberAvatar } from './member-avatar'

const MAX_PREVIEW = 160
const JOINED = 'groupChat.notice.memberJoined'

export const joinedMembers = (snapshot: ChatSnapshot | undefined) =>
  (snapshot?.members ?? []).filter(({ state }) => state === 'joined')
const momentOf = (time: unknown) => readMoment(time) ?? 0

/**
 * Gives the highest cursor among the replies that isReplyOfOthers lets through, whatever the order
 * of the list, and '0' when there is none. With cursors 7, 12 and 9 the result goes from 0 to 7 to
 * 12 and stays there. As plain strings '9' would beat '12', which is why the cursors are compared
 * by their own function.
 */
export function chatLastReplySequence(messages: readonly ChatMessage[], selfActorId: string): string {
  let latest = '0'
  for (const message of messages) {
    const sequence = chatCursor(message.seq)
    if (isReplyOfOthers(message, selfActorId) && compareChatCursors(sequence, latest) > 0) latest = sequence
  }
  return latest
}

/** Only what wants the user's attention: not the talk in threads that they don't follow. */
function unreadOf({ room, reads = [], messages }: ChatSnapshot, selfActorId: string): ChatRosterRow['chatUnread'] {
  // Marks are kept by the id of a thread's root, with 'main' for the talk outside threads.
  const markOf = (key: string) => reads.find(({ thread_key }) => thread_key === key)
  // A muted main talk silences its threads too, just as an archived or dissolved room does: both
  // counts then come out as 0.
  const isQuiet = markOf('main')?.muted || room.archived || room.dissolved_at
  const mentionsSelf = ({ mentions }: ChatMessage) => mentions?.includes(selfActorId) === true
  const unread = messages.filter((message) => {
    const { threadRootId, origin, seq } = message
    if (isQuiet || message.deleted || message.authorId === selfActorId) return false
    const mark = markOf(threadRootId ?? 'main')
    if (origin === 'system' || origin === 'import' || mark?.muted) return false
    // Without a mark the user counts as being at '0', so whatever lies above that is unread. A
    // message exactly at the mark has been read.
    if (compareChatCursors(chatCursor(seq), mark?.read_seq ?? '0') <= 0) return false
    // Talk outside threads passes at once; a reply in a thread needs either a thread that the user
    // follows or a mention of the user.
    return !threadRootId || mark?.following === true || mentionsSelf(message)
  })
  // These are a part of unread, not an addition to it: three messages in the main talk and two
  // replies in followed threads give a count of 5 and a threadCount of 2.
  const replies = unread.filter(({ threadRootId }) => threadRootId)
  return {
    ...{ count: unread.length, mentioned: unread.some(mentionsSelf) },
    ...{ threadCount: replies.length, threadMentioned: replies.some(mentionsSelf) },
  }
}

/** In all languages at once: the row outlives a change of them. */
const memberJoinedText = (name: string): RemoteText => ({
  fallback: i18n.t(JOINED, { name, lng: 'en' }),
  translations: Object.fromEntries(
    SUPPORTED_LOCALES.filter((locale) => i18n.stored(locale, JOINED) !== null).map((locale) => [
      locale,
      i18n.t(JOINED, { name, lng: locale }),
    ]),
  ),
})

/**
 * Tries a notice of a new member first, then a shared thread, then the summary of the message,
 * then the names of its media. Only the notice carries its translations along; the others are
 * plain text.
 */
function previewOf(snapshot: ChatSnapshot, selfActorId: string | undefined, subtitle: string): RemoteText {
  const latest = latestBotGroupMessage(snapshot.messages)
  if (!latest) return ''
  const newcomer = joinedMemberName(latest)
  if (newcomer) return memberJoinedText(newcomer)
  const members = joinedMembers(snapshot)
  const author = members.find(({ id }) => id === latest.authorId)
  // Somebody who has left is no longer among the joined members, so the name that the message
  // itself carries is used instead.
  const name = author ? chatGroupMemberName(author, members) : latest.author.name
  const summary = { content: chatMessageText(latest), task: chatTaskCard(latest) ?? undefined, deleted: latest.deleted }
  const text = readBotGroupThreadShareCard(latest)
    ? i18n.t(`groupChat.thread.sidebar${latest.authorId === selfActorId ? 'Own' : 'Other'}`, { name })
    : botGroupMessageSummaryText(summary) || chatMediaNames(latest)
  // Markdown goes before the cut, so the 160 characters are spent on readable text and no markup
  // is cut in half. If nothing is left, the names of the members stand in.
  return mobileMarkdownPreviewText(text).slice(0, MAX_PREVIEW) || subtitle
}

/** A room of the chat service as lists show it. Without a snapshot it has no more than its name. */
export function chatRoomRow(
  room: ChatRoom,
  snapshot?: ChatSnapshot,
  selfActorId?: string,
  teammateActivity?: { phase: string },
): ChatRosterRow {
  const joined = joinedMembers(snapshot)
  // In a direct room names are formed against an empty list, in a group against all who joined.
  const scope = room.kind === 'direct' ? [] : joined
  const members = joined.map((member) => {
    const { avatar, avatarUrl } = chatMemberAvatar(member.groupAvatar ?? member.avatar ?? member.defaultAvatarUrl)
    const name = chatGroupMemberName(member, scope)
    return { botId: member.id, name, avatar, ...(avatarUrl && { avatarUrl }), avatarColor: '' }
  })
  const subtitle = members.map(({ name }) => name).join(' · ')
  const latest = latestBotGroupMessage(snapshot?.messages ?? [])
  const lastMessage = latest ? { createdAt: momentOf(latest.createdAt) } : null
  const replies = selfActorId
    ? (snapshot?.messages ?? []).filter((message) => isReplyOfOthers(message, selfActorId))
    : []
  // Without read marks the unread field is left out altogether, which keeps "not known" apart from
  // a count of 0.
  const hasReads = snapshot?.reads !== undefined && selfActorId !== undefined
  return {
    key: `chat:${room.id}`,
    host: { deviceId: '', deviceName: '' },
    ...(snapshot && { groupMembers: members }),
    ...(snapshot && selfActorId && { lastReplySequence: chatLastReplySequence(snapshot.messages, selfActorId) }),
    ...(hasReads && { chatUnread: unreadOf(snapshot, selfActorId) }),
    item: {
      ref: { collectionId: BOT_GROUP_REMOTE_COLLECTION_ID, kind: BOT_GROUP_REMOTE_RESOURCE_KIND, id: room.id },
      revision: String(room.head ?? room.revision),
      display: {
        title: room.name,
        subtitle,
        ...(teammateActivity && { teammateActivity }),
        ...(snapshot && { preview: previewOf(snapshot, selfActorId, subtitle) }),
        timestamp: botGroupActivityAt({ createdAt: momentOf(room.created_at), lastMessage }),
        ...(snapshot && selfActorId && { lastReplyAt: latestTime(replies) }),
      },
      links: members.map(({ botId, name }) => ({
        ...{ rel: 'member', label: name },
        target: { kind: 'resource', ref: { collectionId: 'teammates', kind: 'bot', id: botId } },
      })),
    },
  }
}
