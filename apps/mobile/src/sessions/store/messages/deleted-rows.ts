import type { RemoteMessage } from './message-identity'

/** Far more than one rewind takes away. */
const REMEMBERED_ROWS = 2_000

/** Rows that the host has deleted while a read of them may still be on its way. */
export class DeletedRows {
  private readonly ids = new Map<string, Set<string>>()

  note(sessionId: string, ids: Iterable<string>): void {
    const deleted = this.ids.get(sessionId) ?? new Set<string>()
    this.ids.set(sessionId, deleted)
    for (const id of ids) deleted.add(id)
    for (const id of deleted) {
      if (deleted.size <= REMEMBERED_ROWS) break
      deleted.delete(id)
    }
  }

  /** What an answer says that was asked for before the deletion. */
  without(sessionId: string, rows: readonly RemoteMessage[]): readonly RemoteMessage[] {
    const deleted = this.ids.get(sessionId)
    return deleted ? rows.filter((row) => !row.id || !deleted.has(row.id)) : rows
  }

  /** Pushes come in order: one that names the row again means that it is back. */
  restore(sessionId: string, row: RemoteMessage): void {
    if (row.id) this.ids.get(sessionId)?.delete(row.id)
  }

  forget(sessionId: string): boolean {
    return this.ids.delete(sessionId)
  }
  clear(): void {
    this.ids.clear()
  }
}
