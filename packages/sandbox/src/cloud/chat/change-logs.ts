import { type ChatChange, type ChatChangesReply, isChatCursor } from 'tamber-shared/chat-records'
import { invalidParams, Refusal } from '../../server/reply.ts'
import type { State } from '../../state.ts'

const MIGRATIONS = [
  `CREATE TABLE chat_scopes (scope TEXT PRIMARY KEY, head INTEGER NOT NULL, lost INTEGER NOT NULL) STRICT;
   CREATE TABLE chat_changes (
     scope TEXT NOT NULL, cursor INTEGER NOT NULL, change TEXT NOT NULL, PRIMARY KEY (scope, cursor)) STRICT`,
]
const MAX_BATCH = 100

export const actorScope = (actorId: string) => `actor:${actorId}`
export const conversationScope = (roomId: string) => `conversation:${roomId}`

/** What has happened, for each person and each room, in order. Whoever was away reads on where they stopped. */
export interface ChangeLogs {
  append(scope: string, change: ChatChange): string
  head(scope: string): string
  /** Refuses a place that the log no longer reaches back to, and one that lies ahead of it. */
  read(scope: string, after: string, limit?: number): ChatChangesReply
  /** What the log holds is lost, as after a repair. */
  reset(scope?: string): void
  /** The listener is called once the change is stored for good. */
  onAppended(listener: (scope: string) => void): void
}

export function createChangeLogs(state: State): ChangeLogs {
  state.migrate('chat-changes', MIGRATIONS)
  const listeners: ((scope: string) => void)[] = []
  const fresh = new Set<string>()
  const scopeOf = (scope: string) =>
    state.get<{ head: number; lost: number }>('SELECT * FROM chat_scopes WHERE scope = ?', scope) ?? {
      head: 0,
      lost: 0,
    }

  function tell(scope: string): void {
    if (fresh.size === 0)
      queueMicrotask(() => {
        const scopes = [...fresh]
        fresh.clear()
        for (const changed of scopes) for (const listener of listeners) listener(changed)
      })
    fresh.add(scope)
  }

  return {
    append(scope, change) {
      const { head, lost } = scopeOf(scope)
      state.run('INSERT OR REPLACE INTO chat_scopes VALUES (?, ?, ?)', scope, head + 1, lost)
      state.run('INSERT INTO chat_changes VALUES (?, ?, ?)', scope, head + 1, JSON.stringify(change))
      tell(scope)
      return String(head + 1)
    },
    head: (scope) => String(scopeOf(scope).head),
    read(scope, after, limit = MAX_BATCH) {
      if (!isChatCursor(after)) throw invalidParams('"after" must be 1 to 30 digits')
      const { head, lost } = scopeOf(scope)
      const details = { head: String(head) }
      if (BigInt(after) > BigInt(head))
        throw new Refusal(409, 'CURSOR_AHEAD', 'This lies ahead of the log', { details })
      if (BigInt(after) < BigInt(lost)) throw new Refusal(409, 'RESET_REQUIRED', 'The log begins later', { details })
      const rows = state.all<{ cursor: number; change: string }>(
        'SELECT cursor, change FROM chat_changes WHERE scope = ? AND cursor > ? ORDER BY cursor LIMIT ?',
        scope,
        Number(after),
        Math.min(limit, MAX_BATCH),
      )
      const cursor = rows.at(-1)?.cursor ?? Number(after)
      const changes = rows.map(({ change }) => JSON.parse(change) as ChatChange)
      return { cursor: String(cursor), changes, hasMore: cursor < head, head: String(head) }
    },
    reset(scope) {
      const scopes = scope
        ? [scope]
        : state.all<{ scope: string }>('SELECT scope FROM chat_scopes').map((row) => row.scope)
      for (const name of scopes) {
        const { head } = scopeOf(name)
        state.run('DELETE FROM chat_changes WHERE scope = ?', name)
        // One place further: whoever had read everything must read anew too.
        state.run('INSERT OR REPLACE INTO chat_scopes VALUES (?, ?, ?)', name, head + 1, head + 1)
        tell(name)
      }
    },
    onAppended: (listener) => void listeners.push(listener),
  }
}
