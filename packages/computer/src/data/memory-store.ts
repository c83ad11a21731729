import type { SessionPatch, SessionRecord } from 'tamber-shared/records'
import { type HostStore, type NewMessage, rowToKeep, type StoredMessage } from './store.ts'

/** Keeps everything of one computer until the program ends. Whoever reads gets copies, as from a database. */
export class MemoryStore implements HostStore {
  private readonly now: () => number
  private kept = { sessions: new Map<string, string>(), values: new Map<string, string>(), rows: [] as string[] }
  private lastRow = 0

  constructor(now: () => number) {
    this.now = now
  }

  time(): string {
    return new Date(this.now()).toISOString()
  }

  transaction<Result>(work: () => Result): Result {
    const { sessions, values, rows } = this.kept
    const before = { sessions: new Map(sessions), values: new Map(values), rows: [...rows] }
    try {
      return work()
    } catch (error) {
      this.kept = before
      throw error
    }
  }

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
    const old = this.messages(sessionId).find(
      ({ id, clientId }) => id === message.id || (message.clientId !== undefined && clientId === message.clientId),
    )
    const row = { ...rowToKeep(sessionId, message, old ?? null, this.time()), rowid: old?.rowid ?? ++this.lastRow }
    this.kept.rows[row.rowid] = JSON.stringify(row)
    return row
  }
  messages(sessionId: string): StoredMessage[] {
    return this.rows().filter((row) => row.sessionId === sessionId)
  }
  latestMessages(sessionId: string, limit: number, before?: string): StoredMessage[] {
    const all = this.messages(sessionId)
    const end =
      before === undefined
        ? all.length
        : Math.max(
            0,
            all.findIndex(({ id }) => id === before),
          )
    return all.slice(0, end).reverse().slice(0, limit)
  }
  messageByClientId(sessionId: string, clientId: string): StoredMessage | null {
    return this.messages(sessionId).find((row) => row.clientId === clientId) ?? null
  }
  messagesOfRole(role: string): StoredMessage[] {
    return this.rows().filter((row) => row.role === role)
  }
  countMessages(sessionId: string): number {
    return this.messages(sessionId).length
  }
  deleteMessagesFrom(sessionId: string, id: string): StoredMessage[] {
    const all = this.messages(sessionId)
    const from = all.findIndex((row) => row.id === id)
    const removed = from < 0 ? [] : all.slice(from)
    for (const { rowid } of removed) delete this.kept.rows[rowid]
    return removed
  }

  value<Value>(name: string, fallback: Value): Value {
    const text = this.kept.values.get(name)
    return text === undefined ? fallback : (JSON.parse(text) as Value)
  }
  countHolders(name: string, value: unknown): number {
    return Number(this.kept.values.get(name) === JSON.stringify(value))
  }
  setValue(name: string, value: unknown): void {
    // As a database does with what JSON can't say.
    this.kept.values.set(name, JSON.stringify(value ?? null))
  }

  /** Sparse: what was deleted leaves a hole. */
  private rows(): StoredMessage[] {
    return this.kept.rows.flatMap((text) => JSON.parse(text) as StoredMessage)
  }
}
