/*
 * Remembers for each person and room whether the room is hidden from that person's list. Both ways
 * to change this, `set` for one person and `reveal` for all who hide a room, end in `save`, which
 * stores the row and appends the new state to the person's change log, so that the two stay in
 * step.
 */
import type { ConversationListStateRecord } from 'tamber-shared/chat-records'
import { Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'
import { actorScope, type ChangeLogs } from './change-logs.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_list_states (
     actor_id TEXT NOT NULL, room_id TEXT NOT NULL, hidden INTEGER NOT NULL, revision INTEGER NOT NULL,
     PRIMARY KEY (actor_id, room_id)) STRICT`,
]
interface Row {
  actor_id: string
  room_id: string
  hidden: number
  revision: number
}
const toRecord = ({ room_id, hidden, revision }: Row): ConversationListStateRecord => ({
  ...{ conversationId: room_id, hidden: hidden === 1, revision },
})

export type ListStates = ReturnType<typeof createListStates>

/** Which rooms people keep out of their lists. A room comes back with its next message. */
export function createListStates(state: State, changes: Pick<ChangeLogs, 'append'>) {
  state.migrate('chat-lists', MIGRATIONS)
  // Expects a row whose revision the caller has already raised, and replaces the stored one as a
  // whole.
  function save(row: Row): ConversationListStateRecord {
    const { actor_id, room_id, hidden, revision } = row
    state.run('INSERT OR REPLACE INTO chat_list_states VALUES (?, ?, ?, ?)', actor_id, room_id, hidden, revision)
    const data = toRecord(row)
    changes.append(actorScope(actor_id), { type: 'conversation.list.changed', entityId: room_id, data: { ...data } })
    return data
  }
  return {
    // The order by room id matters to the route that pages through this list, since it goes on
    // from the last id it gave out.
    of: (actorId: string): ConversationListStateRecord[] =>
      state.all<Row>('SELECT * FROM chat_list_states WHERE actor_id = ? ORDER BY room_id', actorId).map(toRecord),
    set(actorId: string, roomId: string, hidden: boolean, expectedRevision: number): ConversationListStateRecord {
      const sql = 'SELECT * FROM chat_list_states WHERE actor_id = ? AND room_id = ?'
      // A room never hidden has no row and counts as revision 0, so the first change must expect 0
      // and stores 1.
      const revision = state.get<Row>(sql, actorId, roomId)?.revision ?? 0
      if (expectedRevision !== revision) throw new Refusal(409, 'REVISION_CONFLICT', 'Somebody else changed this')
      return save({ actor_id: actorId, room_id: roomId, hidden: Number(hidden), revision: revision + 1 })
    },
    reveal(roomId: string): void {
      // Rows that hide nothing are left alone and log nothing. A room hidden at revision 3 becomes
      // visible at 4, and a `set` that still expects 3 is then refused.
      const hiding = state.all<Row>('SELECT * FROM chat_list_states WHERE room_id = ? AND hidden = 1', roomId)
      for (const row of hiding) save({ ...row, hidden: 0, revision: row.revision + 1 })
    },
  }
}
