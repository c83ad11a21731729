/*
 * Gathers the text replacements from an edit call's untyped input, whether it lists them, names
 * one directly or does both.
 */
import { asRecord, readFitting } from '@/lib/read-record'

export interface PiEditReplacement {
  oldText: string
  newText: string
}

/**
 * One side is enough: a missing oldText or newText becomes empty. Only an entry with neither is
 * refused.
 */
function readReplacement(value: unknown): PiEditReplacement | null {
  const record = asRecord(value)
  const oldText = record?.oldText
  const newText = record?.newText
  if (typeof oldText !== 'string' && typeof newText !== 'string') return null
  return { oldText: typeof oldText === 'string' ? oldText : '', newText: typeof newText === 'string' ? newText : '' }
}

/** The replacements of an edit call that lists them, then the one that it names directly. */
export function piEditReplacements(input: unknown): PiEditReplacement[] {
  const record = asRecord(input)
  if (!record) return []
  const listed = readFitting(record.edits, readReplacement)
  const { oldText, newText } = record
  // Stricter than for listed entries: the direct pair counts only when both sides are strings.
  return typeof oldText === 'string' && typeof newText === 'string' ? [...listed, { oldText, newText }] : listed
}
