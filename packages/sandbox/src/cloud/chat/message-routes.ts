/*
 * Turns HTTP calls about a room into calls on the stores. Each conversation handler first lets
 * `rooms.takesPart` refuse outsiders; new messages and new uploads also ask `rooms.open`, so a
 * dissolved or archived room takes neither. A message passes the content and mention checks, then
 * goes to `rooms.post` and at last to `bots.hear`. `/v1/changes` has no room in its path, so there
 * `checkScope` decides from the scope text.
 */
import { type ChatContentBlock, isChatCursor, isChatId } from 'tamber-shared/chat-records'
import { isRecord } from 'tamber-shared/is-record'
import { invalidParams, Refusal } from '../../server/reply.ts'
import type { RequestContext, Routes } from '../../server/router.ts'
import { textField } from '../../server/router.ts'
import type { createBots } from './bots.ts'
import { actorScope, type ChangeLogs } from './change-logs.ts'
import type { createChatCalls } from './chat-calls.ts'
import type { ChatStore } from './chat-store.ts'
import type { ChatMedia } from './media.ts'
import type { Rooms } from './rooms.ts'

const MAX_TEXT = 100_000
const MAX_BLOCKS = 64
const AUDIENCES = ['humans', 'bots', 'everyone'] as const

interface Parts {
  calls: ReturnType<typeof createChatCalls>
  store: ChatStore
  rooms: Rooms
  changes: ChangeLogs
  media: ChatMedia
  bots: ReturnType<typeof createBots>
}

/**
 * Reads a count or position from the query. A missing parameter gives the fallback, and text that
 * is no cursor is refused. A run of digits too long for an exact number is cut to
 * `MAX_SAFE_INTEGER` instead of being passed on rounded.
 */
const number = (request: RequestContext, name: string, fallback: number): number => {
  const text = request.url.searchParams.get(name)
  if (text !== null && !isChatCursor(text)) throw invalidParams(`"${name}" must be digits`)
  return text === null ? fallback : Math.min(Number(text), Number.MAX_SAFE_INTEGER)
}

/** What is said in a room, and how far each member has read. */
export function messageRoutes({ calls, store, rooms, changes, media, bots }: Parts): Routes {
  const { read, write } = calls

  // The whole list is refused if one block fails. A media block must name a file already sealed in
  // this same room, so a message cannot point at an upload that is unfinished or belongs
  // elsewhere.
  function readContent(roomId: string, value: unknown): ChatContentBlock[] {
    const isBlock = (block: unknown) =>
      isRecord(block) &&
      ((block.type === 'text' && typeof block.text === 'string') ||
        (block.type === 'card' && typeof block.namespace === 'string' && isRecord(block.data)) ||
        (block.type === 'media' && media.isSealed(roomId, String(block.mediaId))))
    if (!Array.isArray(value) || value.length === 0 || value.length > MAX_BLOCKS || !value.every(isBlock))
      throw invalidParams('"content" must be blocks of text, cards and files that were uploaded')
    // Measured on the JSON, so keys, quotes and card data count towards the limit as well as the
    // spoken text.
    if (JSON.stringify(value).length > MAX_TEXT) throw new Refusal(413, 'PAYLOAD_TOO_LARGE', 'The message is too long')
    return value as ChatContentBlock[]
  }
  // An empty list passes. The shape of the ids is checked before the store is asked, and one
  // member who is not joined refuses the whole message.
  function readMentions(roomId: string, value: unknown): string[] {
    if (!Array.isArray(value) || !value.every(isChatId)) throw invalidParams('"mentions" must be members')
    if (value.some((id) => store.member(roomId, id)?.state !== 'joined'))
      throw new Refusal(400, 'MENTION_UNAVAILABLE', 'Somebody mentioned has left the group')
    return value
  }

  return {
    'GET /v1/conversations/:id/snapshot': read(({ roomId, self }) => {
      rooms.takesPart(roomId, self.id)
      return rooms.snapshot(roomId, self.id)
    }),
    'GET /v1/conversations/:id/members': read(({ roomId, self }) => {
      rooms.takesPart(roomId, self.id)
      return rooms.viewMembers(roomId, self.id)
    }),
    'GET /v1/conversations/:id/messages': read(({ roomId, self, request }) => {
      rooms.takesPart(roomId, self.id)
      const query = request.url.searchParams
      // A thread wins over `all`; with neither, the main stream is read.
      const of = query.get('threadRootId') ?? (query.get('all') === 'true' ? 'all' : 'main')
      // The outer `min` caps what the caller asks for: `limit=500` gives 100, `limit=20` stays 20.
      const limit = Math.min(number(request, 'limit', 100), 100)
      const before = number(request, 'before', Number.MAX_SAFE_INTEGER)
      return store
        .messages(roomId, of, before, limit, number(request, 'after', 0))
        .map((message) => rooms.viewMessage(roomId, message))
    }),
    'GET /v1/conversations/:id/messages/:message': read(({ roomId, self, request }) => {
      rooms.takesPart(roomId, self.id)
      return rooms.viewMessage(roomId, store.knownMessage(roomId, request.params.message ?? ''))
    }),
    'POST /v1/conversations/:id/messages': write(({ roomId, actor, request }) => {
      rooms.takesPart(roomId, actor.id)
      rooms.open(roomId)
      const { content, mentions = [], mentionAudience, threadRootId } = request.body
      const audience = AUDIENCES.find((name) => name === mentionAudience)
      if (mentionAudience !== undefined && !audience) throw invalidParams('"mentionAudience" is not known')
      // 'bots' and 'everyone' both call all bots, so a room that forbids this still allows
      // 'humans'.
      if (audience && audience !== 'humans' && store.room(roomId).allow_mention_all_bots === false)
        throw new Refusal(403, 'ALL_BOTS_MENTION_DISABLED', 'All bots at once are not called here')
      const root = threadRootId ? store.knownMessage(roomId, String(threadRootId)) : null
      // Threads are one level deep: a message that itself has a `threadRootId` cannot become a
      // root.
      if (root?.threadRootId) throw invalidParams('A thread hangs on a message of the group')
      // `readContent` and `readMentions` run while the argument is being built, so when they throw
      // nothing has been stored or announced.
      const posted = rooms.post(roomId, actor.id, {
        content: readContent(roomId, content),
        mentions: readMentions(roomId, mentions),
        ...(audience && { mentionAudience: audience }),
        ...(root && { threadRootId: root.id }),
      })
      bots.hear(roomId, posted)
      return posted
    }),

    'POST /v1/conversations/:id/read': write(({ roomId, self, request }) => {
      // `rooms.open` is not asked here, so this handler itself lets a mark move in an archived or
      // dissolved room.
      rooms.takesPart(roomId, self.id)
      const { readSeq, threadRootId, following, notificationMode } = request.body
      if (!isChatCursor(readSeq)) throw invalidParams('"readSeq" must be 1 to 30 digits')
      const mark = rooms.readMark(roomId, self.id, typeof threadRootId === 'string' ? threadRootId : 'main')
      // Without a text mode this is `false`, and spreading `false` adds no keys, so the old mode
      // stays. With 'none', `muted` becomes true; another text sets it to false.
      const mode = typeof notificationMode === 'string' && {
        ...{ notification_scope: notificationMode, muted: notificationMode === 'none' },
      }
      // The sequence numbers are text and are compared as `BigInt`, since as text '9' would come
      // after '10'. With a mark at '12', a late call with '9' leaves '12' in place.
      const next = {
        ...mark,
        // It only ever moves on.
        read_seq: BigInt(readSeq) > BigInt(mark.read_seq) ? readSeq : mark.read_seq,
        ...(typeof following === 'boolean' && { following }),
        ...mode,
      }
      store.saveRead(roomId, self.id, next)
      // `next` starts as a spread of `mark`, so known keys keep their order and equal marks give
      // equal JSON. A repeated call therefore adds nothing to the log.
      if (JSON.stringify(next) !== JSON.stringify(mark))
        changes.append(actorScope(self.id), { type: 'read.changed', entityId: roomId })
      return { readSeq: next.read_seq, following: next.following }
    }),

    'POST /v1/conversations/:id/media': write(({ roomId, actor, request }) => {
      rooms.takesPart(roomId, actor.id)
      rooms.open(roomId)
      return media.create(request, roomId)
    }),
    'POST /v1/conversations/:id/media/:medium/complete': write(({ roomId, actor, request }) => {
      rooms.takesPart(roomId, actor.id)
      media.seal(roomId, request.params.medium ?? '')
    }),
    'GET /v1/conversations/:id/media/:medium': read(({ roomId, self, request }) => {
      rooms.takesPart(roomId, self.id)
      return media.read(request, roomId, request.params.medium ?? '')
    }),

    'GET /v1/changes': read(({ self, request }) => {
      const scope = textField(Object.fromEntries(request.url.searchParams), 'scope', 100)
      // Has to come before the log is read, because `changes.read` is given the scope but not who
      // asks.
      checkScope(scope, self.id, rooms)
      return changes.read(scope, request.url.searchParams.get('after') ?? '0', number(request, 'limit', 100))
    }),
  }
}

/** A log is read by whom it concerns. */
export function checkScope(scope: string, actorId: string, rooms: Pick<Rooms, 'takesPart'>): void {
  // For 'conversation:r1' the kind is 'conversation' and membership of r1 decides. Other scopes
  // must equal the caller's own actor scope exactly.
  const [kind, id = ''] = scope.split(':')
  if (kind === 'conversation') rooms.takesPart(id, actorId)
  else if (scope !== actorScope(actorId)) throw new Refusal(403, 'FORBIDDEN', 'This log belongs to somebody else')
}
