/*
 * Keeps one prepared import for each computer and checks its shape when it is read back. What
 * doesn't hold together reads as null, just as if nothing had been kept.
 */
import type { CompanionImportSubmission } from 'tamber-shared/companion-import'
import { asRecord, readList, readName, readText } from '@/lib/read-record'
import { type KeptRequest, keptRequest } from '../kept-request'
import type { PreviewOrigin } from './import-client'

/** An import as it goes out, with where its preview came from. */
export interface PreparedImport {
  submission: CompanionImportSubmission
  origin: PreviewOrigin
}

export const keptImport = (deviceId: string): KeptRequest<PreparedImport> =>
  keptRequest('import', deviceId, readPreparedImport)

function readPreparedImport(value: unknown): PreparedImport | null {
  const record = asRecord(value)
  const submission = asRecord(record?.submission)
  const origin = asRecord(record?.origin)
  const sourceId = readName(origin?.sourceId)
  const isWhole =
    readName(submission?.requestId) &&
    readName(submission?.previewId) &&
    readText(submission?.name) !== null &&
    readList(submission?.entryIds, (id) => readName(id))
  if (!submission || !sourceId || !isWhole) return null
  // The cast vouches only for the four fields checked above; other fields of the submission pass
  // through as they were stored.
  const prepared = submission as unknown as CompanionImportSubmission
  // Anything but a stored `true` counts as not chunked and doesn't spoil the record.
  return { submission: prepared, origin: { sourceId, isChunked: origin?.isChunked === true } }
}
