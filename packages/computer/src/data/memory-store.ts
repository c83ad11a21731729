/*
 * Implements the host store in plain maps and an array. Sessions, values and message rows are held
 * as JSON text, written on every save and parsed on every read, so a caller that changes an object
 * afterwards does not change what is kept. Rows of all sessions share one array, indexed by rowid,
 * which gives the order of writing. A transaction puts the earlier maps and array back when its
 * work throws.
 */
import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import { type HostStore, type NewMessage, rowToKeep, type StoredMessage } from './store.ts'

/** What rows are looked for by stands beside their text: reading the text of all of them takes long. */
type KeptRow = Pick<StoredMessage, 'id' | 'clientId' | 'sessionId' | 'role' | 'rowid'> & { text: string }

const toMessage = ({ text }: KeptRow): StoredMessage => JSON.parse(text)

/** Keeps everything of one computer until the program ends. Whoever reads gets copies, as from a database. */
export class MemoryStore implements HostStore {
  private readonly now: () => number
  private kept = { sessions: new Map<string, string>(), values: new Map<string, string>(), rows: [] as KeptRow[] }
  private lastRow = 0

  constructor(now: () => number) {
    this.now = now
  }

  time(): string {
    return new Date(this.now()).toISOString()
  }

  transaction<Result>(work: () => Result): Result {
    // Shallow copies are enough, because strings and row objects are replaced and not changed in
    // place. The work has to be synchronous: a promise that rejects later is past the catch.
    const { sessions, values, rows } = this.kept
    const before = { sessions: new Map(sessions), values: new Map(values), rows: [...rows] }
    try {
      return work()
    } catch (error) {
      this.kept = before
      throw error
    }
  }

  /**
   * A session with the status deleted is left out here, but can still be read by its id.
   */
  sessions(): SessionRecord[] {
    return [...this.kept.sessions.values()]
      .map((text) => JSON.parse(text) as SessionRecord)
      .filter(({ status }) => status !== 'deleted')
      .sort((a, b) => (a.updatedAt < b.updatedAt ? 1 : -1))
  }
  session(id: string): SessionRecord | null {
    return JSON.parse(this.kept.sessions.get(id) ?? 'null')
  }
  saveSession(session: SessionRecord): SessionRecord {
    this.kept.sessions.set(session.id, JSON.stringify(session))
    return session
  }
  patchSession(id: string, patch: SessionPatch): SessionRecord | null {
    const session = this.session(id)
    return session && this.saveSession({ ...session, ...patch })
  }

  saveMessage(sessionId: string, message: NewMessage): StoredMessage {
    // Either name finds the old row. Without the check for undefined, the intent that a message
    // lacking a client id matches by id alone would rest on the stored rows.
    const old = this.rowsOf(sessionId).find(
      ({ id, clientId }) => id === message.id || (message.clientId !== undefined && clientId === message.clientId),
    )
    // A replaced row keeps its rowid and with it its place in the conversation; a new one gets the
    // next number, starting at 1. A rollback does not turn the counter back, so numbers may be
    // skipped.
    const row = { ...rowToKeep(sessionId, message, old ?? null, this.time()), rowid: old?.rowid ?? ++this.lastRow }
    const { id, clientId, role, rowid } = row
    this.kept.rows[rowid] = { id, clientId, sessionId, role, rowid, text: JSON.stringify(row) }
    return row
  }
  messages(sessionId: string): StoredMessage[] {
    return this.rowsOf(sessionId).map(toMessage)
  }
  latestMessages(sessionId: string, limit: number, before?: string): StoredMessage[] {
    const all = this.rowsOf(sessionId)
    // For rows a, b, c with c as the limit row, the slice is a, b and the newest one is b. An
    // unknown id gives -1, raised to 0 for an empty result; a slice to -1 would drop just the last
    // row.
    const end =
      before === undefined
        ? all.length
        : Math.max(
            0,
            all.findIndex(({ id }) => id === before),
          )
    return all.slice(0, end).reverse().slice(0, limit).map(toMessage)
  }
  messageByClientId(sessionId: string, clientId: string): StoredMessage | null {
    const row = this.rowsOf(sessionId).find((one) => one.clientId === clientId)
    return row ? toMessage(row) : null
  }
  messagesOfRole(role: string): StoredMessage[] {
    return this.kept.rows.filter((row) => row.role === role).map(toMessage)
  }
  countMessages(sessionId: string): number {
    return this.rowsOf(sessionId).length
  }
  deleteMessagesFrom(sessionId: string, id: string): StoredMessage[] {
    const all = this.rowsOf(sessionId)
    const from = all.findIndex((row) => row.id === id)
    const removed = from < 0 ? [] : all.slice(from)
    // Deleting keeps the other indexes equal to their rowids, which a splice would shift.
    for (const { rowid } of removed) delete this.kept.rows[rowid]
    return removed.map(toMessage)
  }

  value<Value>(name: string, fallback: Value): Value {
    const text = this.kept.values.get(name)
    // A stored null counts as a value and wins over the fallback.
    return text === undefined ? fallback : (JSON.parse(text) as Value)
  }
  countHolders(name: string, value: unknown): number {
    // This store is a single computer, so the answer is 0 or 1. The JSON texts are compared, so
    // the order of keys matters.
    return Number(this.kept.values.get(name) === JSON.stringify(value))
  }
  setValue(name: string, value: unknown): void {
    // As a database does with what JSON can't say.
    this.kept.values.set(name, JSON.stringify(value ?? null))
  }

  /** What was deleted leaves a hole, which is passed over here. */
  private rowsOf(sessionId: string): KeptRow[] {
    return this.kept.rows.filter((row) => row.sessionId === sessionId)
  }
}
