/*
 * Works out how far the user has read a room and when the newest reply that they have seen was
 * written. The main read mark becomes a cursor, replies of others up to and including it are kept,
 * and the latest of their times is the answer.
 */
import { type ChatMessage, type ChatReadMark, type ChatSnapshot, compareChatCursors } from 'tamber-shared/chat-records'
import { readMoment } from '@/lib/read-record'
import { chatCursor } from '../client/chat-checks'

export const readSeqOf = (reads: readonly ChatReadMark[] | undefined, key: string): string =>
  reads?.find(({ thread_key }) => thread_key === key)?.read_seq ?? '0'

/** What somebody else said to the whole group. */
export const isReplyOfOthers = (message: ChatMessage, selfActorId: string): boolean =>
  !message.deleted && !message.threadRootId && message.origin !== 'system' && message.authorId !== selfActorId
/**
 * Gives 0 for an empty list; a time that can't be read counts as 0 too.
 */
export const latestTime = (messages: readonly ChatMessage[]): number =>
  messages.reduce((latest, { createdAt }) => Math.max(latest, readMoment(createdAt) ?? 0), 0)

export const chatReadSequence = ({ reads }: ChatSnapshot): string => chatCursor(readSeqOf(reads, 'main'))
/** When the newest reply was written that the user has seen. */
export function chatReadAt(snapshot: ChatSnapshot, selfActorId: string): number {
  const mark = chatReadSequence(snapshot)
  // Cursors are text, where '10' would sort before '9', hence the comparison through a function.
  const isSeen = (message: ChatMessage) => compareChatCursors(chatCursor(message.seq), mark) <= 0
  return latestTime(snapshot.messages.filter((message) => isReplyOfOthers(message, selfActorId) && isSeen(message)))
}
