/*
 * Lays out the change a tool call makes to a file, for display and as plain text. The three
 * formatters build on each other: formatDiffPayloadView splits the segments into numbered lines,
 * formatDiffPayloadRows flattens those into one list of rows, and formatDiffPayload joins the rows
 * into text. The order of the rows therefore matters to the last step.
 */
import { memoizedTranslation as text } from '@/i18n/presentation-localizer'
import { segmentLabel, type ToolDiff } from './tool-diff'

export interface DiffPayloadRow {
  key: string
  kind: 'header' | 'stats' | 'segment' | 'delete' | 'add'
  text: string
}
export interface DiffPayloadLine {
  key: string
  /** From 1. */
  lineNumber: number
  text: string
}
export interface DiffPayloadSection {
  key: string
  label: string
  oldLines: DiffPayloadLine[]
  newLines: DiffPayloadLine[]
}
export interface DiffPayloadView {
  filePath: string
  stats: string
  sections: DiffPayloadSection[]
}

export function formatDiffStats({ insertions, deletions }: ToolDiff): string {
  return text('message.payloadPresentation.diffStats', { insertions, deletions })
}

export function formatDiffPayloadView(diff: ToolDiff): DiffPayloadView {
  const sections = diff.segments.map((segment, index) => {
    const linesOf = (side: 'old' | 'new', content: string) =>
      (content === '' ? [] : content.split('\n')).map((line, at) => ({
        key: `${segment.key}:${side}:${at}`,
        lineNumber: at + 1,
        text: line,
      }))
    return {
      key: segment.key,
      label: segmentLabel(segment, index, diff.segments.length),
      oldLines: linesOf('old', segment.oldString),
      newLines: linesOf('new', segment.newString),
    }
  })
  return { filePath: diff.filePath, stats: formatDiffStats(diff), sections }
}

export function formatDiffPayloadRows(diff: ToolDiff): DiffPayloadRow[] {
  const { filePath, stats, sections } = formatDiffPayloadView(diff)
  // The signs are added only to the text; the keys stay those of the view's lines.
  const changed = (kind: 'delete' | 'add', lines: DiffPayloadLine[]): DiffPayloadRow[] =>
    lines.map((line) => ({ key: line.key, kind, text: `${kind === 'add' ? '+' : '-'} ${line.text}` }))
  return [
    { key: 'header', kind: 'header', text: filePath },
    { key: 'stats', kind: 'stats', text: stats },
    ...sections.flatMap(({ key, label, oldLines, newLines }): DiffPayloadRow[] => [
      { key: `${key}:label`, kind: 'segment', text: label },
      ...changed('delete', oldLines),
      ...changed('add', newLines),
    ]),
  ]
}

export function formatDiffPayload(diff: ToolDiff): string {
  // Relies on the header and stats being the first two rows, and on each segment opening with its
  // label row.
  const [header, stats, ...rows] = formatDiffPayloadRows(diff)
  const blocks = [header?.text, stats?.text]
  for (const row of rows) {
    if (row.kind === 'segment') blocks.push(row.text)
    else blocks.push(`${blocks.pop()}\n${row.text}`)
  }
  return blocks.join('\n\n')
}
