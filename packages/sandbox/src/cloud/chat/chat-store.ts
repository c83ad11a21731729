/*
 * Keeps the chat's actors, rooms, members, messages, read marks, plans and executions in SQL
 * tables. The whole object lies as JSON in a `record` column, and the columns beside it repeat
 * what is needed for keys, lookups and order. Reading parses the record, saving writes it whole,
 * so a caller changes something by reading, altering and saving the object. Nothing here checks
 * rights or tells followers; that is left to the callers.
 */
import type { ChatExecution, ChatMessage, ChatPlan, ChatReadMark, ChatRoom } from 'tamber-shared/chat-records'
import { notFound, Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'

export interface Actor {
  id: string
  kind: 'human' | 'bot'
  name: string
  /** What the bot's own computer calls it. */
  externalId: string | null
  ownerId: string | null
  homeDeviceId: string | null
  /** It can move from one computer to another; any other bot belongs to the one that it was made on. */
  livesInCloud?: true
  avatar: string | null
}
/**
 * Leaving or being removed is a state and not the end of the row, so `members` and `member` also
 * give people who are no longer in the room.
 */
export interface Member {
  id: string
  state: 'joined' | 'left' | 'removed'
  role: 'owner' | 'admin' | 'member'
  nickname: string | null
  groupAvatar: string | null
  access: 'none' | 'chat' | 'tools'
  accessRevision: number
}
/**
 * `state` and `head` are not part of the saved record, so whoever needs a full `ChatRoom` has to
 * add them.
 */
export type Room = Omit<ChatRoom, 'state' | 'head'>
export interface Execution extends ChatExecution {
  created_at: string
  /** The step of its plan that it works on. */
  step: number | null
  /** The person in whose name the bot answers. */
  mask_of?: string
}

/**
 * `json_extract` in the queries below reads fields inside `record`, so renaming a field of a saved
 * type changes what those queries find, without any type error.
 */
const MIGRATIONS = [
  `CREATE TABLE chat_actors (id TEXT PRIMARY KEY, record TEXT NOT NULL) STRICT;
   CREATE TABLE chat_rooms (id TEXT PRIMARY KEY, record TEXT NOT NULL) STRICT;
   CREATE TABLE chat_members (
     room_id TEXT NOT NULL, actor_id TEXT NOT NULL, record TEXT NOT NULL, PRIMARY KEY (room_id, actor_id)) STRICT;
   CREATE INDEX chat_members_by_actor ON chat_members (actor_id);
   CREATE TABLE chat_messages (
     room_id TEXT NOT NULL, seq INTEGER NOT NULL, id TEXT NOT NULL UNIQUE, root_id TEXT, record TEXT NOT NULL,
     PRIMARY KEY (room_id, seq)) STRICT;
   CREATE INDEX chat_messages_by_root ON chat_messages (room_id, root_id, seq);
   CREATE TABLE chat_reads (
     room_id TEXT NOT NULL, actor_id TEXT NOT NULL, thread_key TEXT NOT NULL, record TEXT NOT NULL,
     PRIMARY KEY (room_id, actor_id, thread_key)) STRICT;
   CREATE TABLE chat_plans (id TEXT PRIMARY KEY, room_id TEXT NOT NULL, record TEXT NOT NULL) STRICT;
   CREATE TABLE chat_executions (id TEXT PRIMARY KEY, room_id TEXT NOT NULL, record TEXT NOT NULL) STRICT;
   CREATE INDEX chat_executions_by_room ON chat_executions (room_id)`,
]

/**
 * A missing row becomes null. `Value` is a promise by the caller; the parsed record is not checked
 * against it.
 */
const parse = <Value>(row: { record: string } | undefined): Value | null => (row ? JSON.parse(row.record) : null)
const parseAll = <Value>(rows: { record: string }[]): Value[] => rows.map(({ record }) => JSON.parse(record))

export type ChatStore = ReturnType<typeof createChatStore>

/** Who there is, where they talk and what was said. */
export function createChatStore(state: State) {
  state.migrate('chat', MIGRATIONS)
  const one = <Value>(sql: string, ...values: (string | number)[]) => parse<Value>(state.get(sql, ...values))
  const many = <Value>(sql: string, ...values: (string | number | null)[]) => parseAll<Value>(state.all(sql, ...values))

  const store = {
    actor: (id: string) => one<Actor>('SELECT record FROM chat_actors WHERE id = ?', id),
    // `rowid` gives the order of first saving. The upsert in `saveActor` updates the row in place,
    // so an actor keeps its position when it is changed.
    actors: () => many<Actor>('SELECT record FROM chat_actors ORDER BY rowid'),
    saveActor: (actor: Actor) =>
      void state.run(
        'INSERT INTO chat_actors VALUES (?1, ?2) ON CONFLICT (id) DO UPDATE SET record = ?2',
        actor.id,
        JSON.stringify(actor),
      ),

    // Throws for an unknown id, unlike `actor`, `member` and `message`, which give null.
    room(id: string): Room {
      const room = one<Room>('SELECT record FROM chat_rooms WHERE id = ?', id)
      if (!room) throw new Refusal(404, 'CONVERSATION_NOT_FOUND', 'This conversation is not known')
      return room
    },
    rooms: () => many<Room>('SELECT record FROM chat_rooms ORDER BY rowid'),
    saveRoom: (room: Room) =>
      void state.run(
        'INSERT INTO chat_rooms VALUES (?1, ?2) ON CONFLICT (id) DO UPDATE SET record = ?2',
        room.id,
        JSON.stringify(room),
      ),
    // Takes just the rooms where the actor is joined now, in the order of their ids and not of
    // their making.
    roomsOf: (actorId: string) =>
      many<Room>(
        `SELECT r.record FROM chat_rooms r JOIN chat_members m ON m.room_id = r.id
         WHERE m.actor_id = ? AND json_extract(m.record, '$.state') = 'joined' ORDER BY r.id`,
        actorId,
      ),

    members: (roomId: string) =>
      many<Member>('SELECT record FROM chat_members WHERE room_id = ? ORDER BY rowid', roomId),
    member: (roomId: string, actorId: string) =>
      one<Member>('SELECT record FROM chat_members WHERE room_id = ? AND actor_id = ?', roomId, actorId),
    saveMember: (roomId: string, member: Member) =>
      void state.run(
        'INSERT INTO chat_members VALUES (?1, ?2, ?3) ON CONFLICT (room_id, actor_id) DO UPDATE SET record = ?3',
        roomId,
        member.id,
        JSON.stringify(member),
      ),

    message: (roomId: string, id: string) =>
      one<ChatMessage>('SELECT record FROM chat_messages WHERE room_id = ? AND id = ?', roomId, id),
    // Goes through the `store` constant and not `this`, so it also works when it is taken off the
    // object.
    knownMessage(roomId: string, id: string): ChatMessage {
      const message = store.message(roomId, id)
      if (!message) throw new Refusal(404, 'MESSAGE_NOT_FOUND', 'This message is not known')
      return message
    },
    // `max` over no rows still gives one row, with null in it; the fallback makes that 0 for a
    // room without messages.
    lastSeq: (roomId: string) =>
      state.get<{ seq: number | null }>('SELECT max(seq) AS seq FROM chat_messages WHERE room_id = ?', roomId)?.seq ??
      0,
    // Saving under a known id replaces that message. A different message with the same room and
    // `seq` would be replaced as well, so a new message needs a number of its own, such as one
    // above `lastSeq`.
    saveMessage: (roomId: string, message: ChatMessage) =>
      void state.run(
        'INSERT OR REPLACE INTO chat_messages VALUES (?, ?, ?, ?, ?)',
        roomId,
        Number(message.seq),
        message.id,
        message.threadRootId ?? null,
        JSON.stringify(message),
      ),
    // A reply counts as long as its record has no `deleted` value; the row of a deleted one may
    // stay in the table.
    countReplies: (roomId: string, rootId: string) =>
      state.get<{ count: number }>(
        `SELECT count(*) AS count FROM chat_messages
         WHERE room_id = ? AND root_id = ? AND json_extract(record, '$.deleted') IS NULL`,
        roomId,
        rootId,
      )?.count ?? 0,
    /** Newest first. "all" takes threads along, "main" leaves them out, an id gives the replies to it. */
    messages(roomId: string, of: 'all' | 'main' | string, before: number, limit: number, after = 0): ChatMessage[] {
      // Both bounds are exclusive: with messages 1 to 12, `before` 10, `after` 5 and `limit` 3
      // give 9, 8 and 7.
      const where = of === 'all' ? '' : of === 'main' ? 'AND root_id IS NULL' : 'AND root_id = ?5'
      const sql = `SELECT record FROM chat_messages
        WHERE room_id = ?1 AND seq < ?2 AND seq > ?3 ${where} ORDER BY seq DESC LIMIT ?4`
      const values = [roomId, before, after, limit] as const
      // `?5` stands in the statement just for a thread. SQLite refuses a value that has no place
      // in the statement, so it is left out otherwise.
      return of === 'all' || of === 'main' ? many(sql, ...values) : many(sql, ...values, of)
    },

    reads: (roomId: string, actorId: string) =>
      many<ChatReadMark>(
        'SELECT record FROM chat_reads WHERE room_id = ? AND actor_id = ? ORDER BY rowid',
        roomId,
        actorId,
      ),
    // One mark for each thread key of an actor in a room; a newer mark overwrites the older
    // without comparing them.
    saveRead: (roomId: string, actorId: string, mark: ChatReadMark) =>
      void state.run(
        'INSERT INTO chat_reads VALUES (?1, ?2, ?3, ?4) ON CONFLICT (room_id, actor_id, thread_key) DO UPDATE SET record = ?4',
        roomId,
        actorId,
        mark.thread_key,
        JSON.stringify(mark),
      ),

    plans: (roomId: string) => many<ChatPlan>('SELECT record FROM chat_plans WHERE room_id = ? ORDER BY rowid', roomId),
    // Asks for the room too, so the id of a plan from another room counts as not known.
    plan(roomId: string, id: string): ChatPlan {
      const plan = one<ChatPlan>('SELECT record FROM chat_plans WHERE room_id = ? AND id = ?', roomId, id)
      if (!plan) throw notFound('This plan is not known')
      return plan
    },
    // On a second save just the record changes. The `room_id` column keeps its first value, so a
    // plan cannot move to another room this way.
    savePlan: (roomId: string, plan: ChatPlan) =>
      void state.run(
        'INSERT INTO chat_plans VALUES (?1, ?2, ?3) ON CONFLICT (id) DO UPDATE SET record = ?3',
        plan.id,
        roomId,
        JSON.stringify(plan),
      ),

    executions: (roomId: string) =>
      many<Execution>('SELECT record FROM chat_executions WHERE room_id = ? ORDER BY rowid', roomId),
    // Covers all rooms, oldest first. A status that is missing from this list counts as finished
    // here, so a new unfinished status has to be added to it.
    openExecutions: () =>
      many<Execution>(
        `SELECT record FROM chat_executions WHERE json_extract(record, '$.status') IN
         ('queued', 'running', 'needs_input', 'stopping') ORDER BY rowid`,
      ),
    execution: (id: string) => one<Execution>('SELECT record FROM chat_executions WHERE id = ?', id),
    // The room column is filled from `conversation_id`, which is what `executions` searches by.
    saveExecution: (execution: Execution) =>
      void state.run(
        'INSERT INTO chat_executions VALUES (?1, ?2, ?3) ON CONFLICT (id) DO UPDATE SET record = ?3',
        execution.id,
        execution.conversation_id,
        JSON.stringify(execution),
      ),
  }
  return store
}
