/*
 * Plays the computer's side of a session in memory. Rows are appended, projected into items when
 * asked for, and given out in pages from the newest end backwards. Reads use whatever `rows` holds
 * at that moment, so a test may grow or replace the array between calls.
 */
import { isRowNamed } from 'tamber-shared/history/history-items'
import { projectHistoryView } from 'tamber-shared/history/history-projection'
import type {
  HistoryDetailPage,
  HistoryRow,
  HistoryViewItem,
  HistoryViewPage,
  HistoryWorkReference,
} from 'tamber-shared/records'

const START = Date.parse('2026-01-05T09:00:00.000Z')

const firstRowOf = (item: HistoryViewItem) =>
  item.type === 'work' ? item.summary.firstMessageId : (item.messages[0]?.id ?? '')

/** A computer with one session, in small pages. */
export class FakeHistoryHost {
  rows: HistoryRow[] = []
  running = false
  /** The work that the phone says it holds open. */
  open: string[] = []
  reads = 0
  private readonly pageItems: number

  constructor(pageItems = 3) {
    this.pageItems = pageItems
  }

  /**
   * The row count gives name, time and rowid: the fifth row ends in `-4` and is four seconds after
   * `START`. `more` comes last and may replace any of them.
   */
  add(role: string, content: unknown, more: Partial<HistoryRow> = {}): HistoryRow {
    const id = `${role}-${this.rows.length}`
    const createdAt = new Date(START + this.rows.length * 1_000).toISOString()
    const row = { id, clientId: id, role, content, createdAt, rowid: this.rows.length, ...more }
    // A new array, so one that a test kept from before does not grow.
    this.rows = [...this.rows, row]
    return row
  }
  call(toolName = 'Read'): void {
    const id = `call-${this.rows.length}`
    this.add('tool_use', { toolName, input: {} }, { toolUseId: id })
    this.add('tool_result', 'ok', { toolUseId: id })
  }
  turn(words: string): void {
    this.add('user', words)
    this.call()
    this.add('assistant', 'Hm.')
    this.call()
    this.add('assistant', `${words}!`, { agentMeta: { turnCompleted: true } })
  }

  items = (): HistoryViewItem[] => projectHistoryView(this.rows, this.running)

  page(cursor?: string): HistoryViewPage {
    this.reads++
    const items = this.items()
    // The cursor names the first item already given, and the page ends before it. With five items
    // and pages of three, items 2 to 4 come first, then 0 and 1.
    const end = cursor === undefined ? items.length : items.findIndex((item) => firstRowOf(item) === cursor)
    if (end < 0) throw new Error('no such place')
    const start = Math.max(0, end - this.pageItems)
    const shown = items.slice(start, end)
    return { items: shown, hasMore: start > 0, nextCursor: start > 0 && shown[0] ? firstRowOf(shown[0]) : null }
  }
  details(work: HistoryWorkReference, cursor?: string): HistoryDetailPage {
    const at = (id: string) => this.rows.findIndex((row) => isRowNamed(row, id))
    const rows = this.rows.slice(at(cursor ?? work.firstMessageId), at(work.lastMessageId) + 1)
    // Two rows make a page; a third one is the cursor, and the next page starts with it.
    const next = rows[2]
    return { messages: rows.slice(0, 2), hasMore: !!next, nextCursor: next?.id ?? null }
  }
}
