/*
 * Splits table lines into cells, tells whether two lines begin a table, and builds its header and
 * rows. Parsed cells are taken over from the earlier table where the source line at the same place
 * is unchanged. For that the caller has to pass the finished table to keepFor, or the next call
 * parses all its lines anew.
 */
import { parseMobileMarkdownInlines } from './markdown-inlines'
import type { MobileMarkdownCell, MobileMarkdownTable } from './markdown-model'

/** The cells of one line. "\|" is a "|" within a cell. */
export function parseTableRow(line: string): string[] {
  let row = line.trim()
  if (row.startsWith('|')) row = row.slice(1)
  // The last bar belongs to the cell if an odd number of backslashes stands before it.
  if (row.endsWith('|') && !/(?<!\\)(?:\\\\)*\\\|$/.test(row)) row = row.slice(0, -1)
  const cells: string[] = []
  let cell = ''
  let from = 0
  for (let bar = row.indexOf('|'); bar >= 0; bar = row.indexOf('|', bar + 1)) {
    const isEscaped = row[bar - 1] === '\\'
    // In a\|b|c the first bar adds "a" without the backslash and then the bar itself; the second
    // bar ends the cell "a|b".
    cell += row.slice(from, isEscaped ? bar - 1 : bar)
    from = bar + 1
    if (isEscaped) cell += '|'
    else {
      cells.push(cell.trim())
      cell = ''
    }
  }
  return [...cells, (cell + row.slice(from)).trim()]
}

const DELIMITER_LINE = /^[\s|:-]*$/
const DELIMITER_CELL = /^:?-+:?$/

/** Whether the second line makes the first one the header of a table. */
export function startsTable(header: string, delimiters: string): boolean {
  if (!DELIMITER_LINE.test(delimiters) || !delimiters.includes('-')) return false
  const cells = parseTableRow(delimiters)
  return cells.every((cell) => DELIMITER_CELL.test(cell)) && cells.length === parseTableRow(header).length
}

type Row = MobileMarkdownTable['rows'][number]
/**
 * Held weakly, so the lines do not outlive their table.
 */
const rowSources = new WeakMap<MobileMarkdownTable, string[]>()

/** The header and rows of a table; lines that the earlier table had too keep their cells. */
export function tableContent(
  header: string,
  lines: string[],
  previous: MobileMarkdownTable | undefined,
  inComment: boolean,
): { header: MobileMarkdownCell[]; rows: Row[]; keepFor: (table: MobileMarkdownTable) => void } {
  const known = previous && rowSources.get(previous)
  const cellsOf = (line: string) => parseTableRow(line).map((cell) => parseMobileMarkdownInlines(cell, inComment))
  const sources = [header, ...lines]
  return {
    header: known?.[0] === header ? (previous as MobileMarkdownTable).header : cellsOf(header),
    rows: lines.map((line, index) => {
      const row = known?.[index + 1] === line ? previous?.rows[index] : undefined
      return row ?? { cells: cellsOf(line) }
    }),
    keepFor: (table) => void rowSources.set(table, sources),
  }
}
