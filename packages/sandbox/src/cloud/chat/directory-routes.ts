/*
 * Answers the chat service's requests about the caller: who it is, which actors and direct rooms
 * it has, which rooms it hides and which preferences it keeps. Each handler is wrapped by `read`
 * or `write` of the chat calls, which hand it the caller, and then works on the store, the rooms
 * or the list states; preferences alone lie in a table made here. Hiding a room and setting a
 * preference both need the revision the client last saw, and a mismatch is refused with 409.
 */
import { randomUUID } from 'node:crypto'
import { CHAT_PATHS } from 'tamber-shared/chat'
import { CHAT_CAPABILITY_FIELDS, isChatId } from 'tamber-shared/chat-records'
import { invalidParams, notFound, Refusal } from '../../server/reply.ts'
import type { RequestContext, Routes } from '../../server/router.ts'
import { optionalText, textField } from '../../server/router.ts'
import type { State } from '../../state.ts'
import { type ChatCall, type createChatCalls, wholeRevision } from './chat-calls.ts'
import type { ChatStore, Room } from './chat-store.ts'
import type { CompanionHomes } from './companion-homes.ts'
import type { ListStates } from './list-states.ts'
import type { Rooms } from './rooms.ts'

const PREFERENCES = [
  `CREATE TABLE chat_preferences (
     account_id TEXT NOT NULL, key TEXT NOT NULL, value TEXT NOT NULL, revision INTEGER NOT NULL,
     PRIMARY KEY (account_id, key)) STRICT`,
]
const PAGE = 100

interface Parts {
  state: State
  calls: ReturnType<typeof createChatCalls>
  store: ChatStore
  rooms: Rooms
  lists: ListStates
  homes: Pick<CompanionHomes, 'move'>
}

/** Pages of a list that is sorted by id. */
function pageOf<Entry>(entries: readonly Entry[], idOf: (entry: Entry) => string, { url }: RequestContext): Entry[] {
  // `after` is the last id of the page before and is itself left out, so 250 entries come as 100,
  // 100 and 50. Ids are compared as plain strings, so the entries must arrive in that same order:
  // in any other, the cut at PAGE could drop entries that no later page brings back.
  const after = url.searchParams.get('after') ?? ''
  return entries.filter((entry) => idOf(entry) > after).slice(0, PAGE)
}
const conflict = () => new Refusal(409, 'REVISION_CONFLICT', 'Somebody else changed this')

/** Who somebody is to the chat service, which rooms and bots they have, and how they like things. */
export function directoryRoutes({ state, calls, store, rooms, lists, homes }: Parts): Routes {
  // Runs while the routes are being built, so the table is there before the first request reads
  // from it.
  state.migrate('chat-start', PREFERENCES)
  const { read, write } = calls
  /** People's preferences lie under their account, those of a bot under its own id. */
  const holderOf = ({ actor, self, accountId }: ChatCall) => (actor === self ? accountId : actor.id)

  return {
    'GET /v1/me': read(({ self }) => ({
      actor: { id: self.id, kind: 'human' },
      capabilities: Object.fromEntries(Object.values(CHAT_CAPABILITY_FIELDS).map((name) => [name, 1])),
    })),
    [`GET /v1${CHAT_PATHS.capabilities}`]: read(() => ({ companionHome: 1 })),
    'GET /v1/actors': read(({ self }) =>
      store
        .actors()
        .filter(({ id, ownerId }) => id === self.id || ownerId === self.id)
        .map(({ ownerId: _, livesInCloud, homeDeviceId, ...actor }) => ({
          ...actor,
          homeDeviceId: livesInCloud ? homeDeviceId : null,
        })),
    ),
    'PATCH /v1/actors/:id': read(({ self, request }) => {
      const actor = store.actor(request.params.id ?? '')
      // An unknown id ends here too, because a missing actor has no owner that could equal the
      // caller, so it gets the same 403 as somebody else's companion.
      if (actor?.ownerId !== self.id) throw new Refusal(403, 'ACTOR_NOT_OWNED', 'Not your companion')
      if (!actor.livesInCloud) throw new Refusal(409, 'COMPANION_HOME_UNSUPPORTED', 'It belongs to its computer')
      const expected = optionalText(request.body, 'expectedHomeDeviceId') ?? null
      const target = textField(request.body, 'homeDeviceId', 128)
      // Compared before `homes.move` is called, so that it speaks of the home as it was when the
      // request came, whatever the move does to it. The home that `move` returns goes into both
      // answers: plainly on success, in the details of the 409 on a mismatch.
      const isThere = expected === actor.homeDeviceId
      const homeDeviceId = homes.move(actor, expected, target)
      if (!isThere)
        throw new Refusal(409, 'HOME_DEVICE_CONFLICT', 'It lives elsewhere by now', { details: { homeDeviceId } })
      return { homeDeviceId }
    }),

    'GET /v1/conversations': read(({ self, request }) =>
      pageOf(store.roomsOf(self.id), ({ id }) => id, request).map((room) => rooms.viewRoom(room, self.id)),
    ),
    'POST /v1/conversations': write(({ self, request }) => {
      const { kind, participants } = request.body
      if (kind !== 'direct' || !Array.isArray(participants) || !participants.every(isChatId))
        throw invalidParams('Only talks with a companion begin here')
      // Only the first participant counts. Further ids have had their form checked above but are
      // not used.
      const [companionId = ''] = participants
      if (store.actor(companionId)?.ownerId !== self.id) throw new Refusal(403, 'ACTOR_NOT_OWNED', 'Not your companion')
      const name = textField(request.body, 'name', 160)
      // Repeating the request gives back the direct room that the caller already shares with this
      // companion, under its old name. The name sent along is used only when a new room is made.
      const known = store.roomsOf(self.id).find(({ id, kind }) => kind === 'direct' && store.member(id, companionId))
      if (known) return { id: known.id }
      const room: Room = { id: randomUUID(), kind: 'direct', name, revision: 1, created_at: rooms.now() }
      // The room is stored first, since `addMember` is given no more than its id.
      store.saveRoom(room)
      rooms.addMember(room.id, self.id, 'owner')
      rooms.addMember(room.id, companionId)
      return { id: room.id }
    }),

    'GET /v1/conversation-list-state': read(({ self, request }) =>
      pageOf(lists.of(self.id), ({ conversationId }) => conversationId, request),
    ),
    'POST /v1/conversations/:id/list-state': write(({ roomId, self, request }) => {
      store.room(roomId)
      const { hidden, expectedRevision } = request.body
      if (typeof hidden !== 'boolean') throw invalidParams('"hidden" must be true or false')
      return lists.set(self.id, roomId, hidden, wholeRevision(expectedRevision))
    }),

    'GET /v1/preferences': read((call) => {
      const key = call.request.url.searchParams.get('key') ?? ''
      const sql = 'SELECT key, value, revision FROM chat_preferences WHERE account_id = ? AND key = ?'
      // Account and key form the primary key, so this finds one row or none, and a preference that
      // was never set gives an empty list instead of an error.
      const rows = state.all<{ key: string; value: string; revision: number }>(sql, holderOf(call), key)
      return rows.map((row) => ({ ...row, value: JSON.parse(row.value) }))
    }),
    'POST /v1/preferences': read((call) => {
      const key = textField(call.request.body, 'key', 128)
      const { expectedRevision, value } = call.request.body
      // `null` is a value like others and is stored as such. Only a missing value is refused, for
      // which `JSON.stringify` would give no text to store.
      if (value === undefined) throw invalidParams('"value" is missing')
      const holder = holderOf(call)
      // Comparing the revision and replacing the row happen in one transaction, so that no other
      // write comes between them.
      return state.transaction(() => {
        const sql = 'SELECT revision FROM chat_preferences WHERE account_id = ? AND key = ?'
        // A key without a row counts as revision 0: the first write must expect 0 and stores 1,
        // the next must expect 1 and stores 2. As the comparison is strict, a request that leaves
        // out `expectedRevision` conflicts too.
        const revision = state.get<{ revision: number }>(sql, holder, key)?.revision ?? 0
        if (expectedRevision !== revision) throw conflict()
        const text = JSON.stringify(value)
        state.run('INSERT OR REPLACE INTO chat_preferences VALUES (?, ?, ?, ?)', holder, key, text, revision + 1)
        return { key, value, revision: revision + 1 }
      })
    }),
    [`GET /v1${CHAT_PATHS.companionProfile}`]: read(({ actor: { kind, name } }) => {
      if (kind !== 'bot') throw notFound('Only companions have a profile')
      // Nobody has given the seeded companions a character yet.
      return { deleted: false, value: { name, description: '', soul: '', systemPrompt: '', user: '' } }
    }),
  }
}
