/*
 * Works out from a tool call's name and input which file it changes and how. buildPayloadToolDiff
 * finds the path, has segmentsOf translate the input of each known tool into a common list of
 * segments, and adds up their lines. Tools outside that list give null, which other code uses to
 * tell edits from other calls.
 */
import { asRecord, readName, readText } from '@/lib/read-record'
import { piEditReplacements } from './edit-replacements'

/** One replacement. Without a label, readers number it. */
export interface ToolDiffSegment {
  key: string
  label?: string
  oldString: string
  newString: string
}
/** The change that one call makes to a file. */
export interface ToolDiff {
  filePath: string
  segments: ToolDiffSegment[]
  insertions: number
  deletions: number
}

/** A final line feed ends the last line and begins no other. */
function lineCount(text: string): number {
  if (text === '') return 0
  // "a\nb\n" splits into three pieces but counts as 2 lines, and a lone line feed counts as 1.
  const pieces = text.split('\n').length
  return pieces > 1 && text.endsWith('\n') ? pieces - 1 : pieces
}

export const segmentLabel = ({ label }: ToolDiffSegment, index: number, count: number) =>
  label ?? `Edit ${index + 1}/${count}`

/**
 * Names are case-sensitive: "Edit" reads old_string and new_string, while "edit" reads the oldText
 * and newText form.
 */
function segmentsOf(toolName: string, input: Record<string, unknown>): ToolDiffSegment[] | null {
  const text = (value: unknown) => readText(value) ?? ''
  switch (toolName) {
    case 'Edit':
      return [{ key: 'edit:0', oldString: text(input.old_string), newString: text(input.new_string) }]
    case 'Write':
    case 'write':
      // The input does not hold the file's former content, so a write counts insertions only, even
      // if it replaces a file.
      return [{ key: 'write:0', oldString: '', newString: text(input.content) }]
    case 'edit':
      return piEditReplacements(input).map(({ oldText, newText }, index, all) => ({
        key: `edit:${index}`,
        ...(all.length > 1 && { label: `Edit ${index + 1}/${all.length}` }),
        oldString: oldText,
        newString: newText,
      }))
    case 'MultiEdit':
      // An entry that is no record still becomes an empty segment, which keeps the numbering in
      // step with the input.
      return (Array.isArray(input.edits) ? input.edits : []).map((value: unknown, index, all) => {
        const edit = asRecord(value)
        const label = `Edit ${index + 1}/${all.length}`
        return { key: `edit:${index}`, label, oldString: text(edit?.old_string), newString: text(edit?.new_string) }
      })
    default:
      return null
  }
}

/** Null for a call that edits no file. */
export function buildPayloadToolDiff(toolName: string, input: unknown): ToolDiff | null {
  const record = asRecord(input)
  // file_path wins when both members are usable.
  const filePath = readName(record?.file_path) ?? readName(record?.path)
  const segments = record && filePath ? segmentsOf(toolName, record) : null
  // An empty list of segments passes, so a MultiEdit call without edits gives a diff with zero
  // counts, not null.
  if (!filePath || !segments) return null
  const lines = (side: 'oldString' | 'newString') =>
    segments.reduce((total, segment) => total + lineCount(segment[side]), 0)
  return { filePath, segments, insertions: lines('newString'), deletions: lines('oldString') }
}
