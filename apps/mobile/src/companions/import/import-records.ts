/*
 * Turns untyped answers into the shared import types, field by field, and gives `null` where a
 * required field is missing or wrong. The import client turns that `null` into its error. Fields
 * that an import can do without fall back to a plain value instead, so one of them missing does
 * not cost the whole preview.
 */
import {
  type CompanionImportEntry,
  type CompanionImportPreview,
  type CompanionImportReceipt,
  type CompanionImportSource,
  companionImportCategories,
} from 'tamber-shared/companion-import'
import type { CompanionImportCheck } from 'tamber-shared/remote-resources'
import { asRecord, readFitting, readList, readName, readOneOf, readText } from '@/lib/read-record'

const KINDS = ['hermes', 'openclaw'] as const

export const readSources = (value: unknown): CompanionImportSource[] | null =>
  readList(value, (source) => {
    const record = asRecord(source)
    const id = readName(record?.id)
    const name = readName(record?.name)
    const kind = readOneOf(record?.kind, KINDS)
    // Empty names are refused here too, as all three fields have to be truthy.
    return id && name && kind ? { id, name, kind } : null
  })

export function readPreview(value: unknown): CompanionImportPreview | null {
  const record = asRecord(value)
  const id = readName(record?.id)
  const entries = readList(record?.entries, readEntry)
  // Only the id and the entries are required; name, picture and source fall back below.
  if (!record || !id || !entries) return null
  const source = asRecord(record.source)
  // Both flags count only when they are exactly `true`, so a computer that does not mention them
  // gets the selection whole and by ids. A source kind other than `hermes` is read as `openclaw`,
  // where `readSources` would refuse it.
  return {
    ...{ id, entries, name: readText(record.name) ?? '', avatarImageBase64: readText(record.avatarImageBase64) ?? '' },
    source: { id: readText(source?.id) ?? '', kind: source?.kind === 'hermes' ? 'hermes' : 'openclaw' },
    selectionChunks: record.selectionChunks === true,
    selectionRanges: record.selectionRanges === true,
  }
}

function readEntry(value: unknown): CompanionImportEntry | null {
  const record = asRecord(value)
  const id = readName(record?.id)
  const name = readText(record?.name)
  const category = readOneOf(record?.category, companionImportCategories)
  // An entry may have an empty name, but not a missing one, hence the comparison with `null`.
  if (!id || name === null || !category) return null
  const entry = { id, name, category, selected: record?.selected === true }
  // The field stays absent rather than empty; the selection code supplies its own empty list.
  if (record?.exclusiveWith === undefined) return entry
  return { ...entry, exclusiveWith: readFitting(record.exclusiveWith, (other) => readName(other)) }
}

export function readReceipt(value: unknown, requestId: string): CompanionImportReceipt | null {
  const record = asRecord(value)
  const status = readOneOf(record?.status, ['running', 'complete', 'needs-attention'])
  // A receipt for another request is refused even if it is otherwise well formed.
  if (record?.requestId !== requestId || !status || !Array.isArray(record.checks)) return null
  return { requestId, status, checks: readFitting(record.checks, readCheck) }
}

/** What became of one entry. */
function readCheck(value: unknown): CompanionImportCheck | null {
  const record = asRecord(value)
  const entryId = readName(record?.entryId)
  const status = readOneOf(record?.status, ['done', 'skipped', 'failed'])
  const code = readName(record?.code)
  // Without a code the key is left out altogether, because spreading `null` adds nothing.
  return entryId && status ? { entryId, status, ...(code && { code }) } : null
}
