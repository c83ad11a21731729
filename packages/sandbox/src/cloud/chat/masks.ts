/*
 * Lets a companion stand in for a person in a room, and lists the mentions which that person has
 * not read. For each room and person there is one mask, kept as a JSON record that `changeMask`
 * works out and `change` stores; which mentions were read lies in a table of its own. The routes
 * first make sure that the caller takes part in the room and then pass on to `createMasks`, whose
 * `standIns` names the companions that may answer a given message.
 */
import { changeMask, type Mask } from 'computer/groups/personal-mask'
import { CHAT_PATHS } from 'tamber-shared/chat'
import { type ChatMaskPerson, type ChatMessage, isChatCursor, isChatId } from 'tamber-shared/chat-records'
import { isRecord } from 'tamber-shared/is-record'
import { invalidParams } from '../../server/reply.ts'
import type { Routes } from '../../server/router.ts'
import type { State } from '../../state.ts'
import { maskPerson } from './bot-work.ts'
import type { createChatCalls } from './chat-calls.ts'
import type { ChatStore } from './chat-store.ts'
import type { Rooms } from './rooms.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_masks (
     room_id TEXT NOT NULL, actor_id TEXT NOT NULL, record TEXT NOT NULL, PRIMARY KEY (room_id, actor_id)) STRICT;
   CREATE TABLE chat_mask_reads (
     actor_id TEXT NOT NULL, message_id TEXT NOT NULL, PRIMARY KEY (actor_id, message_id)) STRICT`,
]
const PAGE = 100
/**
 * How many messages `missed` looks through, while PAGE limits how many mentions it gives back.
 */
const SEARCHED = 2_000

interface MaskState extends Mask {
  toolAccessSupported: boolean
  self: ChatMaskPerson
  companions: ChatMaskPerson[]
}
const DEFAULTS = {
  ...{ enabled: false, access: 'chat', trigger: 'always', start: '09:00', end: '18:00', timeZone: 'UTC' },
  ...{ resumeMinutes: 15, collectTodos: true, digest: 'manual' },
}

export type Masks = ReturnType<typeof createMasks>

/** Companions that answer for their people who are away, and what these have missed. */
export function createMasks(state: State, store: ChatStore) {
  state.migrate('chat-masks', MIGRATIONS)
  const companionsOf = (personId: string) =>
    store.actors().filter(({ kind, ownerId }) => kind === 'bot' && ownerId === personId)

  // Without a record this gives a mask that is off, at revision 0, with the person's first
  // companion chosen. Nothing is stored by asking: the row appears with the first `change`, and
  // from then on the record is returned as it is, so later changes to DEFAULTS do not reach it.
  function maskOf(roomId: string, personId: string): Mask {
    const sql = 'SELECT record FROM chat_masks WHERE room_id = ? AND actor_id = ?'
    const stored = state.get<{ record: string }>(sql, roomId, personId)
    if (stored) return JSON.parse(stored.record)
    const settings = { ...DEFAULTS, companionId: companionsOf(personId)[0]?.id ?? '' }
    return { revision: 0, status: 'off', manualRunning: false, settings }
  }

  const masks = {
    /** Null for whoever has no companion that could stand in. */
    view(roomId: string, personId: string): MaskState | null {
      const person = store.actor(personId)
      const companions = companionsOf(personId).map(maskPerson)
      if (!person || companions.length === 0) return null
      return { ...maskOf(roomId, personId), toolAccessSupported: true, self: maskPerson(person), companions }
    },
    change(roomId: string, personId: string, action: Record<string, unknown>): void {
      const mask = maskOf(roomId, personId)
      // The callback tells `changeMask` which companions may be chosen, namely those that belong
      // to this person. An action that yields no new mask is refused before anything is stored.
      const next = changeMask(mask, action, (id) => companionsOf(personId).some((companion) => companion.id === id))
      if (!next) throw invalidParams('Nothing to do with a mask')
      state.run('INSERT OR REPLACE INTO chat_masks VALUES (?, ?, ?)', roomId, personId, JSON.stringify(next))
    },
    /** Who is mentioned and lets a companion answer. */
    standIns: (roomId: string, { authorId, mentions = [] }: ChatMessage) =>
      mentions
        .filter((id) => id !== authorId && store.actor(id)?.kind === 'human')
        .map((personId) => ({ personId, mask: maskOf(roomId, personId) }))
        .filter(({ mask }) => mask.status === 'enabled')
        .map(({ personId, mask }) => ({ personId, companionId: mask.settings.companionId })),

    missed(roomId: string, personId: string, before: number) {
      // The same messages serve two searches, for the mentions and for the replies to them. What
      // lies outside this stretch is neither listed nor counted in `hasMore`.
      const messages = store.messages(roomId, 'all', Number.MAX_SAFE_INTEGER, SEARCHED)
      const isRead = ({ id }: ChatMessage) =>
        state.get('SELECT 1 FROM chat_mask_reads WHERE actor_id = ? AND message_id = ?', personId, id) !== undefined
      // `before` itself is left out: 50 finds mentions up to number 49. Whether a message was read
      // costs a query each, so it is asked last, only for those that passed the other tests.
      const missed = messages
        .filter(
          ({ seq, authorId, mentions }) =>
            Number(seq) < before && authorId !== personId && mentions?.includes(personId),
        )
        .filter((message) => !isRead(message))
      const mentions = missed.slice(0, PAGE).map((message) => {
        // A reply given through a mask stands under the person's own id and points to the mention
        // in `maskAttribution`. The person's other messages lack that link and are not taken for
        // replies.
        const reply = messages.find(
          ({ authorId, maskAttribution }) => authorId === personId && maskAttribution?.sourceMessageId === message.id,
        )
        return reply ? { ...message, reply } : message
      })
      // Counted before the cut to PAGE: 101 missed mentions give 100 and `hasMore` true, exactly
      // 100 give `hasMore` false.
      return { mentions, hasMore: missed.length > PAGE }
    },
    markRead(personId: string, messageIds: readonly string[]): void {
      // Marking a message twice keeps the first row and raises no error, so clients may send the
      // same ids again.
      for (const id of messageIds) state.run('INSERT OR IGNORE INTO chat_mask_reads VALUES (?, ?)', personId, id)
    },
  }
  return masks
}

interface Parts {
  calls: ReturnType<typeof createChatCalls>
  rooms: Pick<Rooms, 'takesPart'>
  masks: Masks
}

export const maskRoutes = ({ calls: { read, write }, rooms, masks }: Parts): Routes => ({
  [`GET /v1${CHAT_PATHS.mask(':id')}`]: read(({ roomId, self }) => {
    rooms.takesPart(roomId, self.id)
    return { state: masks.view(roomId, self.id) }
  }),
  [`POST /v1${CHAT_PATHS.mask(':id')}`]: write(({ roomId, self, request }) => {
    rooms.takesPart(roomId, self.id)
    const { action } = request.body
    if (!isRecord(action)) throw invalidParams('"action" is missing')
    masks.change(roomId, self.id, action)
    // Viewed anew after the change, so the answer shows the mask as stored, together with the
    // companions to choose from.
    return { state: masks.view(roomId, self.id) }
  }),
  'GET /v1/conversations/:id/mentions': read(({ roomId, self, request }) => {
    rooms.takesPart(roomId, self.id)
    const before = request.url.searchParams.get('before')
    // A missing or malformed cursor sets no upper bound and is not refused.
    return masks.missed(roomId, self.id, isChatCursor(before) ? Number(before) : Number.MAX_SAFE_INTEGER)
  }),
  'POST /v1/conversations/:id/mentions/read': write(({ roomId, self, request }) => {
    rooms.takesPart(roomId, self.id)
    const { messageIds } = request.body
    // One id of the wrong form refuses the whole list, before any of it is marked.
    if (!Array.isArray(messageIds) || !messageIds.every(isChatId)) throw invalidParams('"messageIds" must be messages')
    masks.markRead(self.id, messageIds)
  }),
})
