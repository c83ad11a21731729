import { parseMobileMarkdownInlines } from './markdown-inlines'
import type { MobileMarkdownBlock, MobileMarkdownTable } from './markdown-model'

/** The cells of one line. "\|" is a "|" within a cell. */
export function parseTableRow(line: string): string[] {
  let row = line.trim()
  if (row.startsWith('|')) row = row.slice(1)
  if (row.endsWith('|') && !/(?<!\\)(?:\\\\)*\\\|$/.test(row)) row = row.slice(0, -1)
  const cells: string[] = []
  let cell = ''
  let from = 0
  for (let bar = row.indexOf('|'); bar >= 0; bar = row.indexOf('|', bar + 1)) {
    const isEscaped = row[bar - 1] === '\\'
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

const rowSources = new WeakMap<MobileMarkdownBlock, string[]>()

/** A table from its lines without the one below the header. Lines that the earlier table had too keep their cells. */
export function tableBlock(
  key: string,
  lines: string[],
  earlier: MobileMarkdownBlock | undefined,
  inComment: boolean,
): MobileMarkdownTable {
  const known = earlier?.type === 'table' ? earlier : undefined
  const knownLines = (known && rowSources.get(known)) ?? []
  const [header = [], ...rows] = lines.map((line, index) => {
    const cells = index === 0 ? known?.header : known?.rows[index - 1]?.cells
    if (cells && knownLines[index] === line) return cells
    return parseTableRow(line).map((cell) => parseMobileMarkdownInlines(cell, inComment))
  })
  const table: MobileMarkdownTable = { type: 'table', key, header, rows: rows.map((cells) => ({ cells })) }
  rowSources.set(table, lines)
  return table
}
