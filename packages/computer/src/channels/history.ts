/*
 * Answers reads of a conversation's folded history: one handler returns a page, another the
 * details of a stretch of work between two messages. Both take an optional cursor from the options
 * and pass it on to desktop.history. The third handler only looks the session up and answers
 * nothing.
 */
import { HOST } from 'tamber-shared/channels'
import type { HistoryViewPage } from 'tamber-shared/records'
import { fields, knownSession, text } from './arguments.ts'
import { type ChannelGroup, serve } from './channel.ts'
import { withoutKnownBodies } from './messages.ts'

/**
 * A missing cursor and a null one both become undefined; anything else has to pass text.
 */
const cursorIn = (options: unknown) => {
  const { cursor } = fields(options ?? {}, 'options')
  return cursor === undefined || cursor === null ? undefined : text(cursor, 'cursor')
}

/** The folded history: pages of what was said, and the work behind it on request. */
export const historyChannels: ChannelGroup = (desktop) => [
  serve(HOST.messagesView, ([id, options]) => {
    const page = desktop.history.page(knownSession(desktop, id).id, cursorIn(options))
    // A version 1 offer with a list of known bodies turns the answer into a record of format and
    // value; otherwise the page goes out unchanged.
    return withoutKnownBodies(page, fields(options ?? {}).messageBodies) as HistoryViewPage
  }),
  serve(HOST.messagesWorkDetails, ([id, reference, options]) => {
    const { firstMessageId, lastMessageId, parentToolUseId } = fields(reference, 'The work')
    const work = {
      firstMessageId: text(firstMessageId, 'firstMessageId'),
      lastMessageId: text(lastMessageId, 'lastMessageId'),
      ...(parentToolUseId !== undefined && { parentToolUseId: text(parentToolUseId, 'parentToolUseId') }),
    }
    return desktop.history.details(knownSession(desktop, id).id, work, cursorIn(options))
  }),
  // Followers hear of every change anyway, whatever they have open.
  serve(HOST.messagesViewIntent, ([id]) => void knownSession(desktop, id)),
]
