/*
 * Stores the sessions, messages and named values of one computer in tables that it shares with
 * others, so queries are bound to the device id unless they count across computers. The content is
 * kept as JSON text, and the columns beside it serve for lookup and order. A message's number
 * gives its place in the conversation and is handed out as its rowid; paging and deleting from a
 * point onwards both rest on it.
 */
import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import type { State } from '../../../sandbox/src/state.ts'
import { type HostStore, type NewMessage, rowToKeep, type StoredMessage } from '../data/store.ts'

/**
 * AUTOINCREMENT keeps SQLite from giving a deleted message's number to a later one, so a new
 * message sorts after all earlier ones. Message ids are unique per computer, not per session.
 */
const MIGRATIONS = [
  `CREATE TABLE host_sessions (
     device_id TEXT NOT NULL, id TEXT NOT NULL, record TEXT NOT NULL, PRIMARY KEY (device_id, id)) STRICT;
   CREATE TABLE host_messages (
     number INTEGER PRIMARY KEY AUTOINCREMENT, device_id TEXT NOT NULL, session_id TEXT NOT NULL, id TEXT NOT NULL,
     client_id TEXT NOT NULL, row TEXT NOT NULL, UNIQUE (device_id, id)) STRICT;
   CREATE INDEX host_messages_by_session ON host_messages (device_id, session_id, number);
   CREATE TABLE host_values (
     device_id TEXT NOT NULL, name TEXT NOT NULL, value TEXT NOT NULL, PRIMARY KEY (device_id, name)) STRICT`,
]

interface MessageLine {
  number: number
  row: string
}

/** Keeps what several computers have in one database. */
export class SqlStore implements HostStore {
  private readonly state: State
  private readonly deviceId: string
  private readonly now: () => number

  constructor(state: State, deviceId: string, now: () => number) {
    // Comes first, because all queries below expect these tables.
    state.migrate('host', MIGRATIONS)
    this.state = state
    this.deviceId = deviceId
    this.now = now
  }

  time(): string {
    return new Date(this.now()).toISOString()
  }

  transaction<Result>(work: () => Result): Result {
    return this.state.transaction(work)
  }

  /**
   * Leaves out sessions with the status "deleted", though their rows are still there and session()
   * still returns them. The newest change comes first; the times are compared as text, which works
   * as long as they share the ISO form that time() writes.
   */
  sessions(): SessionRecord[] {
    return this.state
      .all<{ record: string }>('SELECT record FROM host_sessions WHERE device_id = ?', this.deviceId)
      .map(({ record }) => JSON.parse(record) as SessionRecord)
      .filter((session) => session.status !== 'deleted')
      .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
  }

  session(id: string): SessionRecord | null {
    const line = this.state.get<{ record: string }>(
      'SELECT record FROM host_sessions WHERE device_id = ? AND id = ?',
      this.deviceId,
      id,
    )
    return line ? (JSON.parse(line.record) as SessionRecord) : null
  }

  saveSession(session: SessionRecord): SessionRecord {
    this.state.run(
      'INSERT OR REPLACE INTO host_sessions VALUES (?, ?, ?)',
      this.deviceId,
      session.id,
      JSON.stringify(session),
    )
    return session
  }

  patchSession(id: string, patch: SessionPatch): SessionRecord | null {
    const session = this.session(id)
    // The patch is laid over the top level only, so a nested object in it replaces the old one
    // whole. An unknown id gives null and writes nothing.
    return session && this.saveSession({ ...session, ...patch })
  }

  /** A row that has the id or the client id already takes the place of the old one. */
  saveMessage(sessionId: string, message: NewMessage): StoredMessage {
    const { id: givenId = '', clientId: givenName = '' } = message
    // Searched within this session only; either of the two ids is enough for a match.
    const old = this.state.get<{ number: number; id: string; client_id: string }>(
      'SELECT number, id, client_id FROM host_messages WHERE device_id = ? AND session_id = ? AND (id = ? OR client_id = ?)',
      this.deviceId,
      sessionId,
      givenId,
      givenName,
    )
    // The ids of the old row are passed along, so that rowToKeep can take them into account when
    // it settles the final ones.
    const row = rowToKeep(sessionId, message, old ? { id: old.id, clientId: old.client_id } : null, this.time())
    const { id } = row
    const text = JSON.stringify(row)
    if (old) {
      // The number stays as it was, so a message that is saved again keeps its place in the
      // conversation instead of moving to the end.
      this.state.run(
        'UPDATE host_messages SET id = ?, client_id = ?, row = ? WHERE number = ?',
        id,
        row.clientId,
        text,
        old.number,
      )
      return { ...row, rowid: old.number }
    }
    this.state.run(
      'INSERT INTO host_messages (device_id, session_id, id, client_id, row) VALUES (?, ?, ?, ?, ?)',
      this.deviceId,
      sessionId,
      id,
      row.clientId,
      text,
    )
    // Has to follow the INSERT directly: SQLite reports the last row inserted over this
    // connection, and another insert in between would give this message a wrong rowid. The column
    // "number" is that rowid, being the INTEGER PRIMARY KEY.
    const { number } = this.state.get<{ number: number }>('SELECT last_insert_rowid() AS number') as { number: number }
    return { ...row, rowid: number }
  }

  /** In the order in which they were written. */
  messages(sessionId: string): StoredMessage[] {
    return this.state
      .all<MessageLine>(
        'SELECT number, row FROM host_messages WHERE device_id = ? AND session_id = ? ORDER BY number',
        this.deviceId,
        sessionId,
      )
      .map(toMessage)
  }

  /** The newest ones first, or those just older than the row `before`. */
  latestMessages(sessionId: string, limit: number, before?: string): StoredMessage[] {
    // Without `before` the bound lies above every number in use. An unknown `before` becomes 0,
    // and as numbers start at 1 the result is empty rather than the newest page. With rows 1 to 5,
    // `before` at row 4 and a limit of 2, the answer is 3, 2.
    const end = before === undefined ? Number.MAX_SAFE_INTEGER : (this.numberOf(sessionId, before) ?? 0)
    return this.state
      .all<MessageLine>(
        'SELECT number, row FROM host_messages WHERE device_id = ? AND session_id = ? AND number < ? ORDER BY number DESC LIMIT ?',
        this.deviceId,
        sessionId,
        end,
        limit,
      )
      .map(toMessage)
  }

  messageByClientId(sessionId: string, clientId: string): StoredMessage | null {
    const line = this.state.get<MessageLine>(
      'SELECT number, row FROM host_messages WHERE device_id = ? AND session_id = ? AND client_id = ?',
      this.deviceId,
      sessionId,
      clientId,
    )
    return line ? toMessage(line) : null
  }

  /** From all sessions. */
  messagesOfRole(role: string): StoredMessage[] {
    // No order is asked for here, unlike in messages().
    return this.state
      .all<MessageLine>(
        "SELECT number, row FROM host_messages WHERE device_id = ? AND json_extract(row, '$.role') = ?",
        this.deviceId,
        role,
      )
      .map(toMessage)
  }

  countMessages(sessionId: string): number {
    const line = this.state.get<{ count: number }>(
      'SELECT count(*) AS count FROM host_messages WHERE device_id = ? AND session_id = ?',
      this.deviceId,
      sessionId,
    )
    return line?.count ?? 0
  }

  /**
   * Removes the named message and all later ones of the session, and returns them in the order of
   * writing. An id that the session doesn't have removes nothing.
   */
  deleteMessagesFrom(sessionId: string, id: string): StoredMessage[] {
    const from = this.numberOf(sessionId, id)
    if (from === null) return []
    // Read before the DELETE, since the rows can't be had afterwards.
    const removed = this.messages(sessionId).filter((message) => message.rowid >= from)
    this.state.run(
      'DELETE FROM host_messages WHERE device_id = ? AND session_id = ? AND number >= ?',
      this.deviceId,
      sessionId,
      from,
    )
    return removed
  }

  value<Value>(name: string, fallback: Value): Value {
    const line = this.state.get<{ value: string }>(
      'SELECT value FROM host_values WHERE device_id = ? AND name = ?',
      this.deviceId,
      name,
    )
    // The fallback is for a name without a row; a stored null comes back as null.
    return line ? (JSON.parse(line.value) as Value) : fallback
  }

  /** How many computers of this sandbox hold exactly this value under the name. */
  countHolders(name: string, value: unknown): number {
    // Leaves out the device id on purpose of counting across computers. The comparison is between
    // JSON texts, so two objects with the same fields in another order count as different.
    const line = this.state.get<{ count: number }>(
      'SELECT count(*) AS count FROM host_values WHERE name = ? AND value = ?',
      name,
      JSON.stringify(value),
    )
    return line?.count ?? 0
  }

  setValue(name: string, value: unknown): void {
    this.state.run('INSERT OR REPLACE INTO host_values VALUES (?, ?, ?)', this.deviceId, name, JSON.stringify(value))
  }

  private numberOf(sessionId: string, id: string): number | null {
    const line = this.state.get<{ number: number }>(
      'SELECT number FROM host_messages WHERE device_id = ? AND session_id = ? AND id = ?',
      this.deviceId,
      sessionId,
      id,
    )
    return line?.number ?? null
  }
}

function toMessage({ number, row }: MessageLine): StoredMessage {
  // The number from the column comes last, so it wins over a rowid that the JSON may contain.
  return { ...(JSON.parse(row) as StoredMessage), rowid: number }
}
