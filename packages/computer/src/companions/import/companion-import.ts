/*
 * Offers companions of other products for import and makes companions of this computer from them.
 * The id of a resource says what is read: `sources`, `preview:<source>`, `result:<request>` or
 * `chunk:<answer>:<offset>`. The `import` action on a preview stores a job, which has no timer of
 * its own: reading its result moves it on, and the sixth read finishes it. Jobs are kept in the
 * store, while long answers and unfinished selections are held in memory.
 */
import {
  COMPANION_IMPORT,
  COMPANION_IMPORT_CHUNK_LENGTH,
  COMPANION_IMPORT_CHUNK_PRIMITIVE,
  type CompanionImportReceipt,
  type CompanionImportSubmission,
} from 'tamber-shared/companion-import'
import type { OpenRecord } from 'tamber-shared/records'
import type { RemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import { fields, text } from '../../channels/arguments.ts'
import type { CreateCollection } from '../../collections/collection.ts'
import type { Desktop } from '../../desktop.ts'
import { invalidRequest, Refusal, unknownId } from '../../refusal.ts'
import { addCompanion, hasCompanionNamed, type KeptPicture, keepPicture } from '../create/add-companion.ts'
import { type OtherCompanion, otherCompanions } from './other-products.ts'
import { createSelectionPieces } from './selection-pieces.ts'

interface ImportJob {
  sourceId: string
  receipt: CompanionImportReceipt
  picture: KeptPicture
  submission: CompanionImportSubmission
  /** The companion that has come of it; sent again, the import goes on with it. */
  companionId?: string
  /** How often somebody has looked: each time it is one step further. */
  looks: number
}

const JOBS = 'companion imports'
const LOOKS_UNTIL_DONE = 6

/** Takes over a companion that lives in another product on this computer. */
export const createCompanionImport: CreateCollection = (desktop) => {
  const { store } = desktop
  const jobs = () => store.value<Record<string, ImportJob>>(JOBS, {})
  // Keyed by the request id, so saving a job again replaces its earlier state and leaves the other
  // jobs alone.
  const save = (job: ImportJob) => store.setValue(JOBS, { ...jobs(), [job.submission.requestId]: job })
  const pieces = createSelectionPieces()
  const longAnswers = new Map<string, string>()
  let products: OtherCompanion[] | null = null
  const companions = () => (products ??= otherCompanions())
  const find = (sourceId: string): OtherCompanion => {
    const found = companions().find(({ source }) => source.id === sourceId)
    if (!found) throw new Refusal('SOURCE_CHANGED', 'It is not there any more')
    return found
  }
  // The number of entries is part of the id: Basil with 200 entries gives `hermes-basil-200`. Once
  // the number differs, `begin` refuses a submission that was made from the earlier preview.
  const previewIdOf = ({ source, entries }: OtherCompanion) => `${source.id}-${entries.length}`

  function previewOf(companion: OtherCompanion): OpenRecord {
    const { name, source, entries } = companion
    const accepts = { selectionChunks: true, selectionRanges: true }
    return { id: previewIdOf(companion), name, source: { id: source.id, kind: source.kind }, entries, ...accepts }
  }

  function look(job: ImportJob | undefined): OpenRecord {
    if (!job) return {}
    const next = { ...job, looks: job.looks + 1 }
    // `finish` writes the receipt and the companion's id into `next`, so it has to run before
    // `save`. Once the status is no longer `running`, further reads just count on and give the
    // same receipt.
    if (next.receipt.status === 'running' && next.looks >= LOOKS_UNTIL_DONE) finish(desktop, next, find(next.sourceId))
    save(next)
    return { result: next.receipt }
  }

  function read(readId: string): OpenRecord {
    // Splits at every colon and uses the first three parts, so the ids in here must not contain
    // one themselves.
    const [kind, id = '', offset] = readId.split(':')
    if (kind === 'sources') return { sources: companions().map(({ source }) => source) }
    if (kind === 'preview') return { preview: previewOf(find(id)) }
    if (kind === 'result') return look(jobs()[id])
    const whole = longAnswers.get(id)
    if (kind !== 'chunk' || whole === undefined) throw unknownId('answer')
    return pieceOf(whole, id, Number(offset))
  }

  async function begin(sourceId: string, submission: CompanionImportSubmission): Promise<void> {
    // This is the one wait in here. It comes before the jobs are read, so no other request can get
    // in between that reading and `save`.
    const picture = await keepPicture(desktop, submission.avatarImageBase64)
    const known = jobs()[submission.requestId]
    // Sending a request again while it runs or after it is complete changes nothing; one that
    // needs attention starts another round.
    if (known && known.receipt.status !== 'needs-attention') return
    const companion = find(sourceId)
    if (submission.previewId !== previewIdOf(companion)) throw new Refusal('PREVIEW_EXPIRED', 'Look at it again')
    // Asked at the first round only: in a later one the name can be taken by the very companion
    // that this import has made.
    if (!known && hasCompanionNamed(desktop, submission.name))
      throw new Refusal('IMPORT_NAME_EXISTS', 'Somebody has this name')
    const receipt = { requestId: submission.requestId, status: 'running' as const, checks: [] }
    // `known` is spread first to carry over `companionId`, which keeps `finish` from adding a
    // second companion. The looks go back to 0, so the new round again takes six.
    save({ ...known, sourceId, submission, picture, receipt, looks: 0 })
  }

  return {
    id: COMPANION_IMPORT,
    get(ref, { client }) {
      const data = read(ref.id)
      const whole = JSON.stringify(data)
      // A piece goes out as it is, whatever its length: its text may fill the limit by itself, and
      // with the wrapping around it, it would otherwise be cut up again and again.
      const isShort = whole.length <= COMPANION_IMPORT_CHUNK_LENGTH || 'chunk' in data
      if (isShort || !client.primitives.includes(COMPANION_IMPORT_CHUNK_PRIMITIVE)) return resource(ref, data)
      // The full text is put aside under a new id, and the client gets its beginning with `total`;
      // it reads on with `chunk:<id>:<offset>` until it has that many characters.
      const id = globalThis.crypto.randomUUID()
      longAnswers.set(id, whole)
      return resource(ref, pieceOf(whole, id, 0))
    },
    async invoke({ actionId, resourceRef, input }) {
      const [kind, sourceId = ''] = resourceRef?.id.split(':') ?? []
      if (actionId !== 'import' || kind !== 'preview') throw unknownId('action')
      // `join` gives null while pieces of the selection are missing. Such a request gets the same
      // empty answer, and the import begins with the last piece.
      const submission = pieces.join(fields(input, 'input'))
      if (submission) await begin(sourceId, readSubmission(submission))
      return { effects: [] }
    },
  }
}

const resource = (ref: RemoteResourceRef, data: OpenRecord) => ({
  ...{ ref, revision: '0', display: { title: 'Import' }, links: [] },
  blocks: [{ id: 'import', primitive: COMPANION_IMPORT, fallbackMarkdown: '', data }],
})

const pieceOf = (whole: string, id: string, offset: number): OpenRecord => ({
  chunk: { id, offset, total: whole.length, text: whole.slice(offset, offset + COMPANION_IMPORT_CHUNK_LENGTH) },
})

function readSubmission(value: OpenRecord): CompanionImportSubmission {
  for (const name of ['requestId', 'previewId', 'name']) text(value[name], name)
  if (!Array.isArray(value.entryIds)) throw invalidRequest('entryIds is no list')
  return value as unknown as CompanionImportSubmission
}

/** What can't come over at the first try can at the second: its owner has seen to it meanwhile. */
function finish(desktop: Desktop, job: ImportJob, companion: OtherCompanion): void {
  const { submission, receipt, picture } = job
  // Needs count in the first round only. Basil's `shop` fails there and leaves the job at
  // `needs-attention`; when the request is sent again, it is done.
  const isAgain = job.companionId !== undefined
  // Both ends of a range belong to it: `[0, 2]` takes the entries at 0, 1 and 2, hence the `+ 1`
  // for `slice`.
  const byRange = new Set(submission.entryRanges?.flatMap(([first, last]) => companion.entries.slice(first, last + 1)))
  const byId = new Set(submission.entryIds)
  // Filtering the companion's own list keeps its order and takes an entry once, even if a range
  // and an id both name it. Ids that it doesn't have are passed over.
  const chosen = companion.entries.filter((entry) => byRange.has(entry) || byId.has(entry.id))
  const checks = chosen.map(({ id }) => {
    const code = isAgain ? undefined : companion.needs[id]
    return { entryId: id, status: code ? ('failed' as const) : ('done' as const), ...(code && { code }) }
  })
  const status = checks.some((check) => check.status === 'failed') ? 'needs-attention' : 'complete'
  job.receipt = { ...receipt, status, checks }
  // The companion is added even if some checks have failed; a later round finds its id here and
  // adds nobody.
  job.companionId ??= addCompanion(desktop, { name: submission.name, about: companion.about, picture })
}
