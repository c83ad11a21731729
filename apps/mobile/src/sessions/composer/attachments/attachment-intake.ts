/*
 * Takes files into a composer and follows them through upload until they are attachments. Picks,
 * drops and pastes first pass beginPick, which counts the free places and refuses while another
 * pick is open; direct callers of enqueueUploads skip that count. enqueueUploads stamps candidates
 * with scope and device and gives them to the upload queue. receiveUpload gets the finished ones,
 * keeps a local copy and records it in `sources` before the screen is told. Scope key and
 * generation are compared again after waits, so late work stays out of another scope.
 */
import { MOBILE_MAX_ATTACHMENTS } from 'tamber-shared/attachments'
import { i18n } from '@/i18n/i18n'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { type Clock, systemClock } from '@/lib/clock'
import { createStore } from '@/lib/store'
import { files } from '@/platform/files/files'
import { pickDocuments, pickPhotos, takePhoto } from '@/platform/files/pickers'
import type { PickedFile, PickResult } from '@/platform/files/pickers-types'
import { statMobileAttachmentFileSize } from '../../outbox/attachments/attachment-files'
import { discardMobileUploadedAttachment, type MediaRequest } from '../../outbox/attachments/attachment-objects'
import { assertMobileDocumentSize, type MobileAttachment } from '../../outbox/attachments/attachment-record'
import { uploadMobileAttachmentFromFile } from '../../outbox/attachments/attachment-upload'
import { preprocessMobileImageForUpload } from '../../outbox/attachments/image-preprocessing'
import { getSentAttachmentThumbUri } from '../../outbox/attachments/sent-attachment-thumbs'
import { retainComposerAttachmentFile } from '../../outbox/records/retained-files'
import type { UploadedSource } from './composer-contents'
import { assertMobileImageSize, isComposerPastedImageUri } from './image-attachments'
import { insertInShareOrder } from './incoming-share-order'
import { createPastePlaceholders } from './paste-placeholders'
import { pickDeferredLibraryPhotos } from './photos/deferred-photo-picker'
import { pastedImageCandidate, pickedFileCandidate } from './picked-candidates'
import { removeTemporaryFiles } from './temporary-files'
import { createAttachmentUploadQueue, type UploadedFile } from './uploads/attachment-upload-queue'
import type { AttachmentUploadCandidate, PendingAttachmentUpload } from './uploads/upload-candidate'
import { type AccessToken, callQuietly } from './uploads/upload-task'

export interface ComposerAttachmentIntakeOptions {
  /** Names what the attachments belong to: work that comes back to another scope is dropped. */
  attachmentScopeKey?: string
  deviceId: string
  getAccessToken(): Promise<string | null>
  /** The account's own request: only it reaches objects of the peer network. */
  mediaRequest?: MediaRequest
  /**
   * Counts what is in the composer; pending uploads and paste placeholders are subtracted
   * separately by freeSlots.
   */
  getAttachmentCount(): number
  /** Null clears what was shown. */
  onError(text: string | null): void
  onUploaded(record: MobileAttachment, source: AttachmentUploadCandidate, localId: string): void
  /**
   * Called once something chosen has been queued, without waiting for its upload.
   */
  onPicked?(): void
  /** Takes the files elsewhere than to a computer, to a place that also forgets them itself. */
  upload?: ComposerUpload
}
export type ComposerUpload = (
  file: { uri: string; name: string; size: number; mimeType?: string },
  signal: AbortSignal,
) => Promise<MobileAttachment>

/**
 * The calls to device and network that `replaced` can swap one by one.
 */
interface Platform {
  pickPhotos: typeof pickPhotos
  takePhoto: typeof takePhoto
  pickDocuments: typeof pickDocuments
  upload: typeof uploadMobileAttachmentFromFile
  discard: typeof discardMobileUploadedAttachment
  clock: Clock
}
const PLATFORM: Platform = {
  pickPhotos,
  takePhoto,
  pickDocuments,
  upload: uploadMobileAttachmentFromFile,
  discard: discardMobileUploadedAttachment,
  clock: systemClock,
}

/**
 * A failed deletion is swallowed, so that a leftover file does not break the work that wanted it
 * gone.
 */
const removeStaged = (uri: string) => files.remove(uri).catch(() => undefined)
/** For what was picked and never queued. */
function abandon({ uri, onAbandoned, cleanupLocalUris }: AttachmentUploadCandidate): void {
  callQuietly(onAbandoned)
  void cleanupLocalUris?.([uri])
}

/** The one way by which files come into a composer. `read` gives the screen's options as they are now. */
export function createAttachmentIntake(
  read: () => ComposerAttachmentIntakeOptions,
  sources: Map<string, UploadedSource>,
  replaced: Partial<Platform> = {},
) {
  const platform = { ...PLATFORM, ...replaced }
  const pendingUploads = createStore<readonly PendingAttachmentUpload[]>([])
  const picking = createStore(false)
  // Goes up with each discard for a scope change, which makes earlier work recognisable even when
  // the same key comes back.
  let generation = 0
  const show = (key: string, values?: Record<string, unknown>) =>
    read().onError(i18n.t(`composer.upload.${key}`, values))
  const placeholders = createPastePlaceholders(() => show('pasteTimeout'), platform.clock)

  // Remembers key and generation at the start of an action, to be asked again after each wait.
  // Work begun in generation 0 is stale once it is 1, even if the key is the same again. Without a
  // key nothing counts as stale.
  function captureScope(): () => boolean {
    const { attachmentScopeKey: key } = read()
    const captured = generation
    return () => key === undefined || (read().attachmentScopeKey === key && generation === captured)
  }

  const discard = (record: MobileAttachment, getToken: () => Promise<string | null>) => {
    if (!read().upload) platform.discard(record, { getToken, request: read().mediaRequest })
  }
  const queue = createAttachmentUploadQueue({
    upload(description, uri, options) {
      // Read when the queue calls, so the screen's present `upload` and `mediaRequest` count, not
      // those from when the file was queued.
      const { upload, mediaRequest } = read()
      if (upload) return upload({ ...description, uri }, options.signal)
      return platform.upload(description, uri, { ...options, deps: { request: mediaRequest } })
    },
    discard: (record, uploadToken) => discard(record, async () => uploadToken),
    preprocess: preprocessMobileImageForUpload,
    statSize: statMobileAttachmentFileSize,
    assertSize(size, { kind }) {
      // There is no else: an image has to pass both checks.
      if (kind === 'image') assertMobileImageSize(size)
      assertMobileDocumentSize(size)
    },
    onUploaded: receiveUpload,
    // The row in the tray says that it failed; this says why.
    onFailed: (error) => read().onError(humanizeRemoteError(error)),
    onPendingChange: pendingUploads.set,
    clock: platform.clock,
  })

  // Copies the uploaded file to a retained place and returns the function that puts the record
  // into the composer. Null means that it came too late. The insertion is handed back rather than
  // done here, which leaves its moment to the queue.
  async function receiveUpload(file: UploadedFile): Promise<(() => void) | null> {
    const { record, source, preparedUri, localId, localUris, isCurrent } = file
    const { attachmentScopeKey: key, attachmentScopeGeneration } = source
    // Compares with the generation that enqueueUploads stamped on the source, since a check made
    // now would only know the present one.
    const isInScope = () =>
      key === undefined || (read().attachmentScopeKey === key && attachmentScopeGeneration === generation)
    if (!isInScope()) return null
    const staged = await retainComposerAttachmentFile(key ?? 'composer', record.id, preparedUri, record.size)
    // Either may have changed during the copying, and then nobody would own the copy.
    if (!isCurrent() || !isInScope()) {
      await removeStaged(staged)
      return null
    }
    const thumb =
      source.kind === 'image' && source.cleanupLocalUris ? getSentAttachmentThumbUri(record.url ?? record.path) : null
    const { kind, annotation, incomingShareOrder, deviceId } = source
    return () => {
      const { name, mimeType, size } = record
      const sent = { localId, deviceId, annotation, incomingShareOrder }
      // Must come before onUploaded: insertUploadedAttachment finds the share order of the new
      // record here.
      sources.set(record.id, { ...sent, uri: staged, name, mimeType, size, kind })
      read().onUploaded(record, thumb ? { ...source, uri: thumb } : source, localId)
      // An image without a thumb keeps its local files, because the screen was just given their
      // uri to show.
      if (source.kind === 'file' || thumb) void source.cleanupLocalUris?.(localUris)
    }
  }

  // If the limit were 10, then 4 attachments, 2 pending uploads and 1 placeholder would leave 3.
  const freeSlots = () =>
    MOBILE_MAX_ATTACHMENTS - read().getAttachmentCount() - queue.pendingCount() - placeholders.count.get()

  /** The places that are left, or null when nothing may be picked now. */
  function beginPick(isInScope: () => boolean): number | null {
    // This refusal is silent, whereas a full composer is reported through onError.
    if (!isInScope() || picking.get()) return null
    const slots = freeSlots()
    if (slots <= 0) {
      show('maxAttachments', { count: MOBILE_MAX_ATTACHMENTS })
      return null
    }
    // The caller has to clear this again: pick does it in its finally, addPastedImages at once.
    // Left set, it would block later picks and pastes.
    picking.set(true)
    read().onError(null)
    return slots
  }

  // pick passes the check that it took before its picker opened; without one, the scope of this
  // moment is taken.
  function enqueueUploads(
    candidates: readonly AttachmentUploadCandidate[],
    { token }: { token: AccessToken },
    isInScope = captureScope(),
  ): void {
    if (!isInScope()) {
      for (const candidate of candidates) abandon(candidate)
      return
    }
    const { attachmentScopeKey, deviceId } = read()
    const sharedTaskId = parseSharedTaskPeer(deviceId)?.sharedTaskId
    const scope = attachmentScopeKey === undefined ? {} : { attachmentScopeKey, attachmentScopeGeneration: generation }
    queue.enqueue(
      candidates.map((candidate) => ({ ...candidate, ...scope, deviceId, ...(sharedTaskId && { sharedTaskId }) })),
      { token },
    )
  }
  // Used without await, so files are queued at once and the queue gets the token as a promise.
  const token = () => read().getAccessToken()

  async function pick(choose: (slots: number) => Promise<AttachmentUploadCandidate[]>): Promise<void> {
    const isInScope = captureScope()
    const slots = beginPick(isInScope)
    if (slots === null) return
    try {
      const chosen = await choose(slots)
      if (chosen.length === 0) return
      // The choice can exceed the places, as when addFiles gets 3 files for 1 place: the first is
      // queued and the other two are abandoned.
      enqueueUploads(chosen.slice(0, slots), { token: token() }, isInScope)
      for (const surplus of chosen.slice(slots)) abandon(surplus)
      if (isInScope()) read().onPicked?.()
    } catch (error) {
      if (isInScope()) read().onError(humanizeRemoteError(error))
    } finally {
      picking.set(false)
    }
  }
  const candidatesOf = (result: PickResult) =>
    result.outcome === 'picked' ? result.files.map(pickedFileCandidate) : []

  return {
    pendingUploads,
    pastePlaceholderCount: placeholders.count,
    getPendingUploadCount: queue.pendingCount,
    getFreeSlots: freeSlots,
    enqueueUploads,

    addImages: (from: 'camera' | 'library') =>
      pick(async (slots) => {
        if (from === 'library') {
          const options = { limit: slots, videos: true }
          // Null falls back to the platform's picker; an empty list counts as an answer and ends
          // the pick.
          return (await pickDeferredLibraryPhotos(options)) ?? candidatesOf(await platform.pickPhotos(options))
        }
        const result = await platform.takePhoto()
        // These outcomes yield no candidates, so the pick ends early and the message stays on
        // show.
        if (result.outcome === 'denied') show('cameraPermission')
        if (result.outcome === 'unavailable') show('simulatorNoCamera')
        return candidatesOf(result)
      }),
    addDocument: () => pick(async () => candidatesOf(await platform.pickDocuments())),
    /** Files that are here already: dropped on the composer, or pasted into it. */
    addFiles: (given: readonly PickedFile[]) => pick(async () => given.map(pickedFileCandidate)),

    beginPastePlaceholders(count: number): void {
      if (count > 0) placeholders.begin(count)
    },
    failPastePlaceholders(): void {
      if (placeholders.dropOldest()) show('clipboardReadFailed')
    },
    addPastedImages(uris: readonly string[]): void {
      if (uris.length === 0) return
      // Frees the place held for this paste before places are counted; otherwise a paste into the
      // last place would be refused because of its own placeholder.
      placeholders.dropOldest()
      const isInScope = captureScope()
      const slots = beginPick(isInScope)
      // No picker opens here, so the flag is not needed beyond the count.
      if (slots !== null) picking.set(false)
      // With 3 uris and 1 place the last two are deleted, and with null all three. The filter
      // spares files that are not the composer's own pasted images.
      void removeTemporaryFiles(uris.slice(slots ?? 0).filter(isComposerPastedImageUri))
      if (slots === null) return
      enqueueUploads(uris.slice(0, slots).map(pastedImageCandidate), { token: token() }, isInScope)
    },

    insertUploadedAttachment: (list: readonly MobileAttachment[], record: MobileAttachment) =>
      insertInShareOrder(list, record, (id) => sources.get(id)?.incomingShareOrder),
    removePendingUpload: queue.remove,
    // Asks for the token anew instead of reusing the one from the first try.
    retryPendingUpload: (localId: string) => queue.retry(localId, token()),
    discardAllPendingUploads: queue.discardAll,
    discardAllPendingUploadsForScopeChange(): void {
      // Where a key is set, this makes open pickers and running uploads fail their scope check
      // when they come back.
      generation += 1
      placeholders.clear()
      queue.discardAll()
    },
    claimPendingUploads: queue.claimAll,

    getUploadedSource: (id: string) => sources.get(id) ?? null,
    releaseUploadedSources(ids: readonly string[]): void {
      for (const id of ids) {
        // Taken out of the map before the file is removed, so an id given twice removes it once.
        const source = sources.get(id)
        sources.delete(id)
        if (source) void removeStaged(source.uri)
      }
    },
    /** Takes an upload out of the storage again, unless it is a file that lies on the computer. */
    discardUploaded: (record: MobileAttachment) => discard(record, token),
  }
}
export type ComposerAttachmentIntake = ReturnType<typeof createAttachmentIntake>
