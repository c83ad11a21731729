/** Rows of a text that are drawn, and can be selected, together. */
export interface TextBlock {
  key: string
  /** Place of the first row among all rows. */
  firstRow: number
  rowCount: number
  text: string
  /** One line for each row; empty where a long line goes on. */
  numbers: string
}
export interface TextRows {
  blocks: TextBlock[]
  /** Of the widest row, in characters of a fixed width. */
  columns: number
  lineCount: number
  rowOfLine(line: number): number
}

/** A program without line breaks would otherwise be one row of a million characters. */
const MAX_COLUMNS = 400
const MIN_BLOCK_ROWS = 40
const MAX_BLOCK_ROWS = 80
const WIDE = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\ufe30-\ufe4f\uff00-\uff60\uffe0-\uffe6]/g
const TAB = '  '

const columnsOf = (row: string) => row.length + (WIDE.test(row) ? (row.match(WIDE)?.length ?? 0) : 0)

/** Cuts a text into blocks of whole rows, where possible at an empty line: a comment that is cut in two loses its colour. */
export function textRows(source: string): TextRows {
  const lines = source.replace(/\n$/, '').split('\n')
  const blocks: TextBlock[] = []
  const longLines: number[] = []
  let columns = 0
  let row = 0
  let rows: string[] = []
  let numbers: string[] = []
  const close = () => {
    if (rows.length === 0) return
    const firstRow = row - rows.length
    blocks.push({
      ...{ key: String(firstRow), firstRow, rowCount: rows.length },
      ...{ text: rows.join('\n'), numbers: numbers.join('\n') },
    })
    rows = []
    numbers = []
  }
  for (const [at, raw] of lines.entries()) {
    const line = raw.replace(/\r$/, '').replaceAll('\t', TAB)
    if (rows.length >= MAX_BLOCK_ROWS || (rows.length >= MIN_BLOCK_ROWS && line === '')) close()
    const isLong = line.length > MAX_COLUMNS
    if (isLong) longLines.push(at)
    for (let start = 0; start === 0 || start < line.length; start += MAX_COLUMNS) {
      const part = isLong ? line.slice(start, start + MAX_COLUMNS) : line
      WIDE.lastIndex = 0
      columns = Math.max(columns, columnsOf(part))
      rows.push(part)
      numbers.push(start === 0 ? String(at + 1) : '')
      row += 1
      if (rows.length >= MAX_BLOCK_ROWS * 2) close()
    }
  }
  close()
  /** Only long lines take more than one row. */
  const rowOfLine = (line: number) => {
    let extra = 0
    for (const at of longLines) if (at < line - 1) extra += Math.ceil((lines[at]?.length ?? 0) / MAX_COLUMNS) - 1
    return Math.min(Math.max(0, line - 1 + extra), row - 1)
  }
  return { blocks, columns, lineCount: lines.length, rowOfLine }
}
