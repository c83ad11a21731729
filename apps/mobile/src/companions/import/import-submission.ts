import {
  COMPANION_IMPORT,
  COMPANION_IMPORT_BOTS_PRIMITIVE,
  COMPANION_IMPORT_CHUNK_PRIMITIVE,
  COMPANION_IMPORT_SELECTION_CHUNK_LENGTH,
  type CompanionImportPart,
  type CompanionImportSubmission,
} from 'tamber-shared/companion-import'
import {
  parseRemoteActionInvokeRequest,
  REMOTE_RESOURCE_PROTOCOL_VERSION,
} from 'tamber-shared/remote-resource-requests'
import { companionImportRef } from 'tamber-shared/remote-resources'

/** What goes out one after the other. The computer joins the pieces of a long selection. */
export function companionImportSubmissions(
  submission: CompanionImportSubmission,
  isChunked = false,
): CompanionImportPart[] {
  const text = isChunked ? JSON.stringify(submission) : ''
  const total = text.length
  if (total <= COMPANION_IMPORT_SELECTION_CHUNK_LENGTH) return [submission]
  const parts: CompanionImportPart[] = []
  for (let offset = 0; offset < total; offset += COMPANION_IMPORT_SELECTION_CHUNK_LENGTH) {
    const piece = text.slice(offset, offset + COMPANION_IMPORT_SELECTION_CHUNK_LENGTH)
    parts.push({ selectionChunk: { id: submission.requestId, offset, total, text: piece } })
  }
  return parts
}

export const describeImportClient = (locale: string) => ({
  protocolVersion: REMOTE_RESOURCE_PROTOCOL_VERSION,
  primitives: [COMPANION_IMPORT, COMPANION_IMPORT_CHUNK_PRIMITIVE, COMPANION_IMPORT_BOTS_PRIMITIVE],
  locale,
})

/** The request that carries a part. */
export const companionImportRequest = (sourceId: string, part: CompanionImportPart, locale: string) => ({
  client: describeImportClient(locale),
  collectionId: COMPANION_IMPORT,
  actionId: 'import',
  resourceRef: companionImportRef(`preview:${sourceId}`),
  input: part,
})

/** A computer that takes no pieces refuses a long selection, and nothing of it may go out then. */
export const fitsIntoRequests = (
  submission: CompanionImportSubmission,
  { sourceId, isChunked }: { sourceId: string; isChunked: boolean },
  locale: string,
): boolean =>
  companionImportSubmissions(submission, isChunked).every(
    (part) => parseRemoteActionInvokeRequest(companionImportRequest(sourceId, part, locale)) !== null,
  )
