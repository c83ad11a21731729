/*
 * Keeps attachment bytes on the phone in two trees under the document directory: one for inputs
 * that wait in the outbox, one for files staged in the composer. Addresses are worked out anew
 * from the record, or from scope and id, with the same encoding each time, so that writing,
 * removing and sweeping agree on them. Before a tree gets its first copy of the run its leftovers
 * are dealt with: the stage is emptied whole, while the outbox loses only files that no record
 * names.
 */
import { isAttachmentOssRef, isPeerAttachmentRef } from 'tamber-shared/attachments'
import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'
import { CodedError, errorMessage } from '@/lib/coded-error'
import { log } from '@/lib/log'
import { asRecord, parseJson, readName } from '@/lib/read-record'
import { files } from '@/platform/files/files'
import { keyValueStore } from '@/platform/storage/key-value-store'
import {
  type AnnotationRegion,
  sanitizeAnnotationRegions,
  summarizeAnnotationRegions,
} from '../../composer/annotations/annotation-regions'
import { DURABLE_OUTBOX_PREFIX, type OutboxRecord, type RetainedUpload } from './outbox-record'

const OUTBOX_FOLDER = 'message-outbox/'
const STAGE_FOLDER = 'outbox-attachment-stage/'
/**
 * A matching name holds no slash and a single dot, so it cannot lead out of its folder. The part
 * after the number may be missing: slot-0.png passes as well as slot-0-old.png.
 */
const FILE_NAME = /^slot-\d+(?:-[a-z0-9]+)?\.[a-z0-9]{1,12}$/
/** Account, computer, session and input. */
const FOLDER_DEPTH = 4

/**
 * One folder name out of any text. Ids come from other people's computers: written once, "%2E%2E" would be read back as
 * the parent folder by whoever resolves the address, so the text is encoded for the disk and then for the address.
 */
const nameOnDisk = (text: string) => encodeURIComponent(text).replaceAll('.', '%2E')
/**
 * The id ".." becomes %2E%2E on the disk and %252E%252E in the address, and a slash becomes %252F
 * there, so an id can neither climb nor open a further folder.
 */
const segment = (text: string) => encodeURIComponent(nameOnDisk(text))

function rootOf(folder: string): string {
  if (!files.documentDirectory) throw new CodedError('OUTBOX_STORAGE_UNAVAILABLE')
  return files.documentDirectory + folder
}

type RecordPlace = Pick<OutboxRecord, 'accountId' | 'deviceId' | 'storageSessionId' | 'item'>

export function durableOutboxDirectory({ accountId, deviceId, storageSessionId, item }: RecordPlace): string {
  // The order and number of these names are the layout on disk, and the sweep counts on these four
  // levels. A storageSessionId, when set, wins over the session id of the item.
  const names = [accountId, deviceId, storageSessionId ?? item.sessionId, item.clientId]
  return `${rootOf(OUTBOX_FOLDER)}${names.map(segment).join('/')}/`
}

export function durableOutboxUploadUri(record: RecordPlace, { fileName }: Pick<RetainedUpload, 'fileName'>): string {
  // Entries also come from stored rows, so the name is tested before it becomes part of an address
  // that may be removed.
  if (!FILE_NAME.test(fileName)) throw new CodedError('OUTBOX_FILE_INVALID')
  return durableOutboxDirectory(record) + fileName
}

/**
 * Returns the size measured at the target, not the one promised. An expected size of 0 skips the
 * comparison, but an empty or missing copy still fails.
 */
async function copyChecked(from: string, to: string, expected: number): Promise<number> {
  try {
    await files.copy(from, to)
    const copy = await files.info(to)
    const size = copy && !copy.isDirectory ? copy.size : 0
    if (size <= 0 || (expected > 0 && size !== expected)) throw new CodedError('OUTBOX_FILE_COPY_FAILED')
    return size
  } catch (error) {
    // No partial copy should stay behind, and a failure to remove it is swallowed so that the
    // caller gets the first error.
    await files.remove(to).catch(() => undefined)
    throw error
  }
}

export interface RetainedSource {
  uri: string
  name: string
  mimeType: string
  kind: string
  size: number
  annotation?: { strokes?: AnnotationStroke[]; baseAnnotated?: boolean }
  annotated?: boolean
  annotationRegions?: unknown
}

function annotationOf(source: RetainedSource): { annotated?: true; annotationRegions?: AnnotationRegion[] } {
  const { annotation, annotated, annotationRegions } = source
  if (!annotation && annotated !== true) return {}
  // Strokes are summarized only when the base carried no annotations before; otherwise just the
  // flag is kept. Without an annotation object, the regions given in the source are sanitized and
  // used.
  const summary = annotation && !annotation.baseAnnotated ? summarizeAnnotationRegions(annotation.strokes) : []
  const regions = annotation ? summary : sanitizeAnnotationRegions(annotationRegions)
  return { annotated: true, ...(regions?.length && { annotationRegions: regions }) }
}

/** Keeps a copy of an attachment for as long as its input waits. */
export async function retainOutboxFile(
  record: RecordPlace,
  slot: number,
  source: RetainedSource,
): Promise<RetainedUpload> {
  // The sweep must be over before this copy exists: no stored record names the new file yet, so a
  // sweep still running could remove it.
  await initializeOutboxFiles()
  const { name, mimeType, kind, size } = source
  // The name "IMG.1.HEIC" gives heic; a name with no such ending, or with one longer than 12
  // signs, gives bin. Either way the result fits FILE_NAME.
  const extension = /\.([a-z0-9]{1,12})$/i.exec(name)?.[1]?.toLowerCase() ?? 'bin'
  // Time and random signs let two copies for the same slot of one input lie side by side.
  const unique = Date.now().toString(36) + Math.random().toString(36).slice(2, 8)
  const entry = { slot, fileName: `slot-${slot}-${unique}.${extension}`, name, mimeType, kind, ...annotationOf(source) }
  await files.makeDirectory(durableOutboxDirectory(record))
  return { ...entry, size: await copyChecked(source.uri, durableOutboxUploadUri(record, entry), size) }
}

/**
 * Removes just the listed copies, whereas removeOutboxFiles takes the folder with everything in
 * it.
 */
export async function removeRetainedOutboxFiles(record: RecordPlace & Pick<OutboxRecord, 'uploads'>): Promise<void> {
  await Promise.all(record.uploads.map((entry) => files.remove(durableOutboxUploadUri(record, entry))))
}
export const removeOutboxFiles = async (record: RecordPlace): Promise<void> =>
  files.remove(durableOutboxDirectory(record))

let stageCleared: Promise<void> | null = null
/** What an earlier run had staged belongs to nobody any more. */
export function initializeComposerAttachmentStage(): Promise<void> {
  stageCleared ??= files.remove(rootOf(STAGE_FOLDER)).catch((error) => {
    // Forgetting the failed promise lets the next call try again; one that succeeds is shared for
    // the rest of the run.
    stageCleared = null
    throw error
  })
  return stageCleared
}

export async function retainComposerAttachmentFile(
  scope: string,
  id: string,
  uri: string,
  size: number,
): Promise<string> {
  // Waits for the clearing, which could otherwise take the new file with it.
  await initializeComposerAttachmentStage()
  const folder = `${rootOf(STAGE_FOLDER)}${segment(scope)}/`
  await files.makeDirectory(folder)
  const target = folder + segment(id)
  await copyChecked(uri, target, size)
  return target
}

/** An attachment that only the phone's own copy can bring there again. */
export const outboxAttachmentNeedsLocalBytes = ({ path }: { path: string }): boolean =>
  isAttachmentOssRef(path) || isPeerAttachmentRef(path)

let sweep: Promise<void> | null = null
/**
 * Removes copies that no record names, once in each run and before the first copy is made. When the rows cannot all be
 * read, nothing is removed: the copies of a damaged row may be all that is left of it.
 */
export function initializeOutboxFiles(): Promise<void> {
  // Unlike the clearing of the stage, a failed sweep is logged and not tried again, and copying
  // goes on.
  sweep ??= removeOrphans().catch((error) =>
    log('warn', 'outbox', '[outbox] retained files were not swept', { reason: errorMessage(error) }),
  )
  return sweep
}

async function removeOrphans(): Promise<void> {
  const root = rootOf(OUTBOX_FOLDER)
  const named = new Set<string>()
  for (const key of await keyValueStore.getAllKeys()) {
    if (!key.startsWith(DURABLE_OUTBOX_PREFIX)) continue
    const text = await keyValueStore.getItem(key)
    // A row that vanished after the keys were listed is skipped. One that cannot be understood
    // makes retainedUris throw, which ends the sweep before removeUnnamed has touched a file.
    if (text !== null) for (const uri of retainedUris(parseJson(text))) named.add(uri)
  }
  await removeUnnamed(root, 0, named)
}

function retainedUris(value: unknown): string[] {
  const row = asRecord(value)
  const item = asRecord(row?.item)
  // An empty device id counts as a destination only when the row has a chat.
  const hasDestination = readName(row?.deviceId) || (row?.deviceId === '' && row.chat !== undefined)
  const isWhole = row?.version === 1 && readName(row.accountId) && readName(item?.sessionId) && readName(item?.clientId)
  if (!hasDestination || !isWhole || !Array.isArray(row.uploads)) throw new CodedError('OUTBOX_STORAGE_INVALID')
  const record = row as unknown as OutboxRecord
  return record.uploads.map((entry) => durableOutboxUploadUri(record, entry))
}

async function removeUnnamed(folder: string, depth: number, named: ReadonlySet<string>): Promise<void> {
  for (const name of await files.list(folder)) {
    if (!name || name === '.' || name === '..' || /[/\\]/.test(name)) continue
    // A folder name on the disk is already encoded once, so one more encoding rebuilds the address
    // that segment gave, and the lookup in named compares equal strings.
    const uri = folder + encodeURIComponent(name)
    if (depth === FOLDER_DEPTH) {
      // Files go only from inside the fourth folder level and only when they are named like an
      // outbox copy; other files and the emptied folders stay.
      if (FILE_NAME.test(name) && !named.has(uri)) await files.remove(uri)
    } else if ((await files.info(uri))?.isDirectory) await removeUnnamed(`${uri}/`, depth + 1, named)
  }
}
