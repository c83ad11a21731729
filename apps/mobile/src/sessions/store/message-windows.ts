import {
  isLocalSystemCard,
  isSameMessage,
  isStreamingRow,
  preferCompleteMessage,
  type RemoteMessage,
} from './message-identity'
import { compareMessageOrder } from './message-window-paging'
import { shallowRecordEqual } from './record-equality'
import type { StoreCore } from './store-core'

/** The span of the host's history that a window holds without holes. */
interface Coverage {
  since: string
  until: string
}
const NONE: readonly RemoteMessage[] = []

/** The newest rows of each session that was looked at, in order. Lists are replaced, never changed in place. */
export class MessageWindows {
  private readonly core: StoreCore
  private readonly windows = new Map<string, readonly RemoteMessage[]>()
  private readonly coverage = new Map<string, Coverage>()

  constructor(core: StoreCore) {
    this.core = core
  }

  get(sessionId: string): readonly RemoteMessage[] {
    return this.windows.get(sessionId) ?? NONE
  }

  /** The newest page stands for its whole span: what it lacks there is gone at the host. False for one that is too old. */
  setLatest(sessionId: string, rows: readonly RemoteMessage[], moreBeyondWindow: boolean): boolean {
    const page = sorted(rows)
    const held = this.get(sessionId)
    const [first] = page
    const last = page.at(-1)
    if (!first || !last) {
      if (held.some(isStreamingRow)) return false
      this.coverage.delete(sessionId)
      this.commit(sessionId, held.filter(isLocalSystemCard))
      return true
    }
    const coverage = this.coverage.get(sessionId)
    if (coverage && last.createdAt < coverage.since) return false
    const overlaps = page.some((row) => held.some((other) => isSameMessage(row, other)))
    const joins = coverage !== undefined && first.createdAt <= coverage.until && overlaps
    const kept = held.filter(
      (row) =>
        isLocalSystemCard(row) ||
        isStreamingRow(row) ||
        !row.id ||
        row.createdAt >= last.createdAt ||
        (row.createdAt < first.createdAt && (joins ? row.createdAt >= coverage.since : overlaps && !moreBeyondWindow)),
    )
    this.coverage.set(sessionId, {
      since: joins && coverage.since < first.createdAt ? coverage.since : first.createdAt,
      until: last.createdAt,
    })
    this.commit(sessionId, merged(kept, page, held))
    return true
  }

  /** Whether older pages must be read before this one joins what the phone holds. */
  needsBridge(sessionId: string, page: readonly RemoteMessage[], moreBeyondPage: boolean): boolean {
    const coverage = this.coverage.get(sessionId)
    const oldest = sorted(page)[0]
    return (
      moreBeyondPage && !!coverage && !!oldest && this.get(sessionId).length > 0 && oldest.createdAt > coverage.until
    )
  }

  mergeEarlier(sessionId: string, rows: readonly RemoteMessage[], before?: string): boolean {
    const held = this.get(sessionId)
    // A page that was asked for before the window was emptied belongs to another history.
    if (before !== undefined && !held.some((row) => row.id === before)) return false
    const oldest = sorted(rows)[0]
    const coverage = this.coverage.get(sessionId)
    if (oldest && coverage && oldest.createdAt < coverage.since)
      this.coverage.set(sessionId, { ...coverage, since: oldest.createdAt })
    this.commit(sessionId, merged(held, rows, held))
    return true
  }

  merge(sessionId: string, rows: readonly RemoteMessage[]): void {
    const held = this.get(sessionId)
    this.commit(sessionId, merged(held, rows, held))
  }

  remove(sessionId: string, ids: readonly string[]): void {
    const gone = new Set(ids.filter(Boolean))
    const held = this.get(sessionId)
    this.coverage.delete(sessionId)
    this.commit(
      sessionId,
      held.filter((row) => !gone.has(row.id ?? '') && !gone.has(row.clientId ?? '')),
    )
  }

  /** The rows rewritten one by one; a row returned as it was stays. */
  map(sessionId: string, change: (row: RemoteMessage) => RemoteMessage): void {
    this.commit(sessionId, this.get(sessionId).map(change))
  }

  drop(sessionId: string): void {
    this.coverage.delete(sessionId)
    if (!this.windows.delete(sessionId)) return
    this.core.bumpMessages(sessionId)
    this.core.emit()
  }

  clear(): void {
    this.windows.clear()
    this.coverage.clear()
    this.core.bumpMessages()
  }

  private commit(sessionId: string, rows: readonly RemoteMessage[]): void {
    const before = this.get(sessionId)
    if (before.length === rows.length && rows.every((row, at) => shallowRecordEqual(row, before[at] as RemoteMessage)))
      return
    this.windows.set(sessionId, rows)
    this.core.bumpMessages(sessionId)
    this.core.emit()
  }
}

const sorted = (rows: readonly RemoteMessage[]) => [...rows].sort(compareMessageOrder)

function merged(
  kept: readonly RemoteMessage[],
  incoming: readonly RemoteMessage[],
  held: readonly RemoteMessage[],
): RemoteMessage[] {
  const rows = [...kept]
  for (const row of incoming) {
    const whole = preferCompleteMessage(
      held.find((other) => isSameMessage(other, row)),
      row,
    )
    const at = rows.findIndex((other) => isSameMessage(other, row))
    if (at < 0) rows.push(whole)
    else rows[at] = whole
  }
  return sorted(rows)
}
