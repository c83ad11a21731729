/*
 * Talks to a computer through two passed functions, one that reads by id and one that submits a
 * part. Each answer is unwrapped from its block, joined if it came in pieces, and then checked by
 * a record reader before a caller sees it. `preview` notes where each preview came from in the
 * shared `previews` map, and `start` needs that note to know the target and the form of the
 * submission. After sending, `start` reads the receipt back through `status`.
 */
import {
  COMPANION_IMPORT,
  COMPANION_IMPORT_CHUNK_LENGTH,
  COMPANION_IMPORT_READ_MAX_LENGTH,
  type CompanionImportPart,
  type CompanionImportPreview,
  type CompanionImportReceipt,
  type CompanionImportSource,
  type CompanionImportSubmission,
} from 'tamber-shared/companion-import'
import { asRecord, matches, readInteger, readText, type UnknownRecord } from '@/lib/read-record'
import { readPreview, readReceipt, readSources } from './import-records'
import { companionImportSubmissions } from './import-submission'

/** Where a preview came from, and whether its computer takes a long selection in pieces. */
export interface PreviewOrigin {
  sourceId: string
  isChunked: boolean
}

export interface CompanionImportApi {
  sources(): Promise<CompanionImportSource[]>
  preview(sourceId: string): Promise<CompanionImportPreview>
  start(submission: CompanionImportSubmission): Promise<CompanionImportReceipt>
  status(requestId: string): Promise<CompanionImportReceipt | undefined>
}

/** `previews`: those that this client has read, and those of an earlier one whose import may go on. */
export function remoteCompanionImportApi(
  read: (readId: string) => Promise<unknown>,
  submit: (sourceId: string, part: CompanionImportPart) => Promise<unknown>,
  previews = new Map<string, PreviewOrigin>(),
): CompanionImportApi {
  async function status(requestId: string) {
    const { result } = await readAnswer(read, `result:${requestId}`)
    // No result means there is no receipt to tell of and gives `undefined`; a result that is there
    // but cannot be read throws.
    return result === undefined || result === null ? undefined : whole(readReceipt(result, requestId))
  }
  return {
    status,
    async sources() {
      return whole(readSources((await readAnswer(read, 'sources')).sources))
    },
    async preview(sourceId) {
      const preview = whole(readPreview((await readAnswer(read, `preview:${sourceId}`)).preview))
      // Keyed by the id the computer gave the preview, because a submission names only its
      // `previewId` and not its source.
      previews.set(preview.id, { sourceId, isChunked: preview.selectionChunks })
      return preview
    },
    async start(submission) {
      const origin = previews.get(submission.previewId)
      if (!origin) throw new Error('PREVIEW_EXPIRED')
      // Parts go out strictly one after the other, and a part that fails stops the rest and the
      // reading of the receipt.
      for (const part of companionImportSubmissions(submission, origin.isChunked)) await submit(origin.sourceId, part)
      const receipt = await status(submission.requestId)
      if (!receipt) throw new Error('IMPORT_RECEIPT_MISSING')
      return receipt
    },
  }
}

const invalid = () => new Error('INVALID_IMPORT_RESPONSE')

/**
 * The readers say `null` for what they cannot accept; here that becomes the one error for
 * malformed answers.
 */
function whole<Value>(value: Value | null): Value {
  if (value === null) throw invalid()
  return value
}

/** What the computer answers, put together from as many pieces as it came in. */
async function readAnswer(read: (readId: string) => Promise<unknown>, readId: string): Promise<UnknownRecord> {
  const data = await readData(read, readId)
  // Most of the work below is skipped for a short answer, which arrives whole in its first read.
  if (data.chunk === undefined) return data
  const first = whole(readChunk(data.chunk))
  const following = piecesAfter(first, read)
  const texts: string[] = []
  let received = 0
  // With pieces of length L and a total of 2L + 10, the offsets must be 0, L and 2L, and
  // `received` goes L, 2L, 2L + 10. The id and total must stay those of the first piece, or parts
  // of two different answers would be mixed.
  for (let chunk = first; ; chunk = whole(readChunk((await following.next()).chunk))) {
    const { id, total, offset, text } = chunk
    const isNext = id === first.id && total === first.total && offset === received
    received += text.length
    if (!isNext || received > total) throw invalid()
    texts.push(text)
    // Tested before the length rule below, since only the last piece may be shorter than a full
    // one.
    if (received === total) return whole(asRecord(JSON.parse(texts.join(''))))
    // Later offsets are asked for in steps of a full piece, so a shorter one in the middle would
    // leave a gap.
    if (text.length !== COMPANION_IMPORT_CHUNK_LENGTH) throw invalid()
  }
}

const AT_ONCE = 4

/** Each piece is a way to the computer and back: some are on theirs while another is read. */
function piecesAfter({ id, total }: ReplyChunk, read: (readId: string) => Promise<unknown>) {
  const underWay: Promise<UnknownRecord>[] = []
  // The piece at offset 0 has already arrived with the first answer.
  let asked = COMPANION_IMPORT_CHUNK_LENGTH
  return {
    next(): Promise<UnknownRecord> {
      // Tops the queue up on each call: the first call asks for up to four pieces, later ones
      // replace the piece that was handed out. Answers may arrive in any order, but the queue
      // hands them out by offset.
      for (; underWay.length < AT_ONCE && asked < total; asked += COMPANION_IMPORT_CHUNK_LENGTH) {
        const piece = readData(read, `chunk:${id}:${asked}`)
        // Nobody waits any more for those behind one that failed.
        piece.catch(() => undefined)
        underWay.push(piece)
      }
      // An empty queue means that everything up to `total` was handed out, so another call is a
      // malformed answer and not a wait.
      return underWay.shift() ?? Promise.reject(invalid())
    },
  }
}

async function readData(read: (readId: string) => Promise<unknown>, readId: string): Promise<UnknownRecord> {
  const blocks = asRecord(await read(readId))?.blocks
  const block = Array.isArray(blocks) ? blocks.find((one) => asRecord(one)?.primitive === COMPANION_IMPORT) : null
  const data = asRecord(asRecord(block)?.data)
  // Covers an answer without blocks, one without a block of this kind, and a block without data.
  if (!data) throw new Error('IMPORT_UNAVAILABLE')
  return data
}

interface ReplyChunk {
  id: string
  offset: number
  total: number
  text: string
}

function readChunk(value: unknown): ReplyChunk | null {
  const chunk = asRecord(value)
  const offset = readInteger(chunk?.offset, 0)
  const total = readInteger(chunk?.total, 1)
  const text = readText(chunk?.text, COMPANION_IMPORT_CHUNK_LENGTH)
  // The id becomes part of the next read id, `chunk:id:offset`, so it may hold no colon. An empty
  // text is refused like a missing one, as it could not move the joining forward.
  if (!matches(/^[A-Za-z0-9-]{1,64}$/, chunk?.id) || offset === null || !text) return null
  return total !== null && total <= COMPANION_IMPORT_READ_MAX_LENGTH
    ? { id: chunk?.id as string, offset, total, text }
    : null
}
