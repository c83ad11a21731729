interface TableCell {
  type: string
  text?: string
  width?: number
}
type TableRow = readonly (readonly TableCell[])[]

const CHARACTER_WIDTH = 7.4
const UNSIZED_IMAGE_WIDTH = 150
const CELL_PADDING = 20
const WIDE_GLYPH = /[\u1100-\u11ff\u2e80-\u9fff\uf900-\ufaff\uff00-\uffef]/

const textWidth = (text: string) =>
  [...text].reduce((sum, glyph) => sum + (/\s/.test(glyph) ? 0.5 : WIDE_GLYPH.test(glyph) ? 1.9 : 1), 0) *
  CHARACTER_WIDTH

const cellWidth = (cell: readonly TableCell[] = []) =>
  cell.reduce(
    (sum, { type, text = '', width }) => sum + (type === 'image' ? (width ?? UNSIZED_IMAGE_WIDTH) : textWidth(text)),
    0,
  )

/** The width of each column, estimated from its text before anything is laid out. */
export function buildMobileMarkdownTableColumnWidths(table: {
  header: TableRow
  rows: readonly TableRow[]
  availableWidth?: number
  minWidth: number
  maxWidth?: number
}): number[] {
  const { minWidth, maxWidth = 220, availableWidth } = table
  const lines = [table.header, ...table.rows]
  const count = Math.max(...lines.map((line) => line.length))
  const cap = Math.max(minWidth, maxWidth)
  const widths = Array.from({ length: count }, (_, column) => {
    const content = Math.max(...lines.map((line) => cellWidth(line[column])))
    return Math.min(cap, Math.max(minWidth, Math.ceil(content + CELL_PADDING)))
  })
  if (!availableWidth || !Number.isFinite(availableWidth) || count === 0) return widths
  const slack = Math.floor(availableWidth) - widths.reduce((sum, width) => sum + width, 0)
  if (slack <= 0) return widths
  return widths.map((width, column) => width + Math.floor(slack / count) + (column < slack % count ? 1 : 0))
}
