import { messageNames, type RemoteMessage } from './message-identity'

/**
 * How the phone knows its rows. A page says nothing of rows that were pushed while it was on its way, and the last word
 * about those that are from before the present connection.
 */
export class RowOrigins {
  private readonly pushed = new Map<string, Set<string>>()
  private readonly remembered = new Map<string, Set<string>>()

  notePushed(sessionId: string, row: RemoteMessage): void {
    const pushed = this.pushed.get(sessionId) ?? new Set<string>()
    this.pushed.set(sessionId, pushed)
    for (const name of messageNames(row)) {
      pushed.add(name)
      this.remembered.get(sessionId)?.delete(name)
    }
  }

  /** From disk, or from before the computer was out of reach. */
  noteRemembered(sessionId: string, rows: readonly RemoteMessage[]): void {
    this.pushed.delete(sessionId)
    const remembered = this.remembered.get(sessionId) ?? new Set<string>()
    for (const row of rows) for (const name of messageNames(row)) remembered.add(name)
    this.remembered.set(sessionId, remembered)
  }

  /** The host has been asked: what it did not name is gone, but for rows that it may still be writing. */
  noteConfirmed(sessionId: string, isUnfinished: (name: string) => boolean): void {
    const unfinished = [...(this.remembered.get(sessionId) ?? [])].filter(isUnfinished)
    if (unfinished.length > 0) this.remembered.set(sessionId, new Set(unfinished))
    else this.remembered.delete(sessionId)
  }

  wasPushed = (sessionId: string, row: RemoteMessage): boolean => has(this.pushed.get(sessionId), row)
  isRemembered = (sessionId: string, row: RemoteMessage): boolean => has(this.remembered.get(sessionId), row)

  forget(sessionId: string): void {
    this.pushed.delete(sessionId)
    this.remembered.delete(sessionId)
  }
  clear(): void {
    this.pushed.clear()
    this.remembered.clear()
  }
}

const has = (names: ReadonlySet<string> | undefined, row: RemoteMessage) =>
  names !== undefined && messageNames(row).some((name) => names.has(name))
