import { asRecord, readInteger, readName } from '@/lib/read-record'

/** A stretch of a sent text, the end not included. */
export interface SentTextRange {
  start: number
  end: number
}
/** A paste, shown by its label. */
export interface SentPastedTextRange extends SentTextRange {
  display: string
}

/** The ranges in text order; null as soon as one does not lie where it may. */
function readRanges<Range extends SentTextRange>(
  value: unknown,
  text: string,
  read: (range: SentTextRange, entry: Record<string, unknown>) => Range | null,
): Range[] | null {
  if (!Array.isArray(value)) return null
  const ranges: Range[] = []
  for (const entry of value) {
    const record = asRecord(entry)
    const start = readInteger(record?.start, ranges.at(-1)?.end ?? 0)
    const end = start === null ? null : readInteger(record?.end, start + 1, text.length)
    const range = record && start !== null && end !== null ? read({ start, end }, record) : null
    if (!range) return null
    ranges.push(range)
  }
  return ranges
}

export function readSentPastedTextRanges(value: unknown, text: string): SentPastedTextRange[] | null {
  const ranges = readRanges(value, text, (range, entry) => {
    const display = readName(entry.display)
    return display ? { ...range, display } : null
  })
  return ranges && ranges.length > 0 ? ranges : null
}

/** An empty list says that there are no commands, which differs from saying nothing. */
export function readSentSlashCommandRanges(value: unknown, text: string): SentTextRange[] | null {
  return readRanges(value, text, (range) => (/^\/\S+$/.test(text.slice(range.start, range.end)) ? range : null))
}
