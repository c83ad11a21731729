/*
 * Turns a drawn-on picture into an upload candidate and keeps track of the files behind it. A
 * submit finds the clean source, burns the strokes into it where needed and queues the result,
 * with an entry under the candidate's uri in `pending`. When the upload is through, that entry
 * moves to `annotated` under the id of the new record, from where a later edit takes source and
 * strokes. Both maps come from the caller and together decide which files may be deleted. An entry
 * must therefore be listed before anything that shares its files is released.
 */
import { MOBILE_MAX_ATTACHMENTS } from 'tamber-shared/attachments'
import { encodeBase64 } from 'tamber-shared/base64'
import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'
import { i18n } from '@/i18n/i18n'
import { WordedError } from '@/lib/coded-error'
import { files } from '@/platform/files/files'
import type { MobileAttachment } from '../../outbox/attachments/attachment-record'
import type { KeptComposer } from '../attachments/composer-contents'
import type { AttachmentUploadCandidate, CandidateAnnotation } from '../attachments/uploads/upload-candidate'
import { isDirectSendableImageMime } from './annotation-burn-in'
import type { BurnedImage, BurnInInput } from './annotation-burn-in-queue'
import {
  directImageName,
  isAnnotationFile,
  type LocalImage,
  removeAnnotationFiles,
  resolveAnnotationSource,
  writeBurnedImage,
} from './annotation-files'
import { summarizeAnnotationRegions } from './annotation-regions'
import { type NaturalSize, prepareBurnSource } from './burn-source'

export interface AnnotationEditingOptions {
  getAttachments(): readonly MobileAttachment[]
  getFreeSlots(): number
  /** Takes an attachment out of the composer and its object out of the storage. */
  removeAttachment(id: string): void
  enqueue(candidate: AttachmentUploadCandidate): void
  burnIn(input: BurnInInput): Promise<BurnedImage>
}

export interface AnnotationRequest extends NaturalSize {
  displayUri: string
  strokes: readonly AnnotationStroke[]
  mimeType: string
  /** The attachment that the marked picture takes the place of. */
  replaces?: string
}

const text = (key: string, values?: Record<string, unknown>) => i18n.t(`composer.${key}`, values)

/**
 * Makes new attachments of pictures that were drawn on. The clean picture and the strokes are kept beside each, so that
 * a second edit does not start from what the first one has burnt in.
 */
export function createAnnotationEditing(
  read: () => AnnotationEditingOptions,
  { annotated, marking: pending }: Pick<KeptComposer, 'annotated' | 'marking'>,
) {
  /** A picture and the one that is to replace it share their clean source. */
  function release(uris: readonly string[]): Promise<void> {
    // A file goes once no entry of either map lists it, so callers take their own entry out of its
    // map first.
    const held = new Set([...annotated.values(), ...pending.values()].flatMap((entry) => entry.files))
    return removeAnnotationFiles(uris.filter((uri) => !held.has(uri)))
  }
  function forgetAttachment(id: string): void {
    const known = annotated.get(id)
    annotated.delete(id)
    if (known) void release(known.files)
  }

  // `made` belongs to the caller and collects new files, so that submit can clear them away even
  // when a later step throws.
  async function burn(source: LocalImage, { strokes, ...size }: AnnotationRequest, made: string[]) {
    const { uri, mimeType, strokeSpace, temporary } = await prepareBurnSource(source, size)
    try {
      const base64 = encodeBase64(await files.readBytes(uri))
      const burned = await read().burnIn({ base64, mimeType, strokes, ...(strokeSpace && { strokeSpace }) })
      const written = await writeBurnedImage(burned.base64, burned.mimeType, strokes.length > 0)
      made.push(written.uri)
      // A size of zero is left out of the candidate instead of being passed on as a real one.
      const { width, height } = burned
      return { ...written, mimeType: burned.mimeType, ...(width > 0 && height > 0 && { width, height }) }
    } finally {
      // Runs after a failed burn too. An error from the removal is swallowed, as it would
      // otherwise hide the outcome of the burn.
      if (temporary) await files.remove(temporary).catch(() => undefined)
    }
  }

  async function buildCandidate(request: AnnotationRequest, made: string[]): Promise<AttachmentUploadCandidate> {
    const { strokes } = request
    // One attachment can have one pending replacement at a time. The check for undefined keeps
    // pending new pictures, which replace nothing, from blocking each other.
    if ([...pending.values()].some(({ replaces }) => replaces !== undefined && replaces === request.replaces))
      throw new WordedError(text('attachments.replacementPending'))
    const replaced = read()
      .getAttachments()
      .find(({ id }) => id === request.replaces)
    // A replacement takes over the slot of the old attachment and needs no free one. If the
    // attachment to replace has gone in the meantime, the picture counts as new and does need a
    // slot.
    if (!replaced && read().getFreeSlots() <= 0)
      throw new WordedError(text('upload.maxAttachments', { count: MOBILE_MAX_ATTACHMENTS }))
    const before = replaced && annotated.get(replaced.id)?.annotation
    // True when the source itself already carries marks that cannot be taken off. A known edit
    // passes its own flag on; without one, a record that says it is annotated was marked before
    // its clean picture was known here.
    const baseAnnotated = before ? before.baseAnnotated === true : replaced?.annotated === true
    // The kept source wins over the displayed picture, which may have the earlier strokes burnt
    // in.
    const origin = before?.sourceUri ?? request.displayUri
    const source = await resolveAnnotationSource(origin, before?.sourceMimeType ?? request.mimeType)
    // A source that was reused comes back under the same uri and stays off the list, since a
    // failure must not delete it.
    if (source.uri !== origin) made.push(source.uri)
    // Null when there are no strokes and the source has no marks of its own: the result is then an
    // ordinary picture. The point arrays are copied, so points added to the request's arrays later
    // do not reach the kept strokes.
    const annotation: CandidateAnnotation | null =
      strokes.length > 0 || baseAnnotated
        ? {
            strokes: strokes.map(({ points }) => ({ points: [...points] })),
            sourceUri: source.uri,
            sourceMimeType: source.mimeType,
            ...(baseAnnotated && { baseAnnotated }),
          }
        : null
    // Burning with no strokes merely converts a format that cannot be sent as it is. Otherwise an
    // unmarked picture goes up as the source file itself.
    const image =
      strokes.length > 0 || !isDirectSendableImageMime(source.mimeType)
        ? await burn(source, request, made)
        : { ...source, name: directImageName(source.mimeType) }
    return {
      kind: 'image',
      ...image,
      ...(annotation && { annotation }),
      ...(replaced && { replacesAttachmentId: replaced.id }),
    }
  }

  return {
    /** Fails with what the user is to be told; then nothing has changed. */
    async submit(request: AnnotationRequest): Promise<void> {
      const made: string[] = []
      try {
        const candidate = await buildCandidate(request, made)
        const { uri, annotation, replacesAttachmentId: replaces } = candidate
        const own = [uri, annotation?.sourceUri ?? ''].filter(isAnnotationFile)
        // The uploaded file and the source can be one and the same, as when the strokes were
        // removed from a picture with older marks; the set then lists it once.
        const entry = { files: [...new Set(own)], replaces }
        // Has to come before the queueing and the release below: the entry is what protects the
        // new files, and the later callbacks look it up.
        pending.set(uri, entry)
        const onAbandoned = () => {
          // Compares the entry itself, not just the uri. A late call, after the upload went
          // through or a newer entry took the place, does nothing.
          if (pending.get(uri) !== entry) return
          pending.delete(uri)
          void release(entry.files)
        }
        read().enqueue({ ...candidate, onAbandoned })
        // A picture that was only converted leaves its first form behind.
        void release(made)
      } catch (error) {
        // If building the candidate failed, no entry lists these files, so they go before the
        // caller learns of the error.
        await release(made)
        throw error
      }
    },

    /** The record as the composer keeps it, once the upload of a candidate is through. */
    decorateUploadedAttachment(
      record: MobileAttachment,
      { uri, annotation, replacesAttachmentId }: AttachmentUploadCandidate,
    ): MobileAttachment {
      // Without a pending entry the files are worked out from the candidate again.
      const own = pending.get(uri)?.files ?? [uri, annotation?.sourceUri ?? ''].filter(isAnnotationFile)
      pending.delete(uri)
      // Must come before the replaced attachment is removed. Removing it may lead to
      // forgetAttachment, and the clean source that both share would be deleted if the new record
      // did not list it yet.
      if (own.length > 0 || annotation) annotated.set(record.id, { files: own, ...(annotation && { annotation }) })
      if (replacesAttachmentId) read().removeAttachment(replacesAttachmentId)
      if (!annotation) return record
      // Strokes of this edit alone would give an incomplete answer when older marks are in the
      // picture, so no regions are told.
      const regions = annotation.baseAnnotated ? [] : summarizeAnnotationRegions(annotation.strokes)
      return { ...record, annotated: true, ...(regions.length > 0 && { annotationRegions: regions }) }
    },

    /** The picture without its marks. */
    cleanPictureOf: (id: string): string | null => annotated.get(id)?.annotation?.sourceUri ?? null,
    strokesOf: (id: string): AnnotationStroke[] => annotated.get(id)?.annotation?.strokes ?? [],
    forgetAttachment,
    forgetAllAttachments(): void {
      // A source shared by several records goes with the last of them. Files of candidates still
      // pending stay.
      for (const id of [...annotated.keys()]) forgetAttachment(id)
    },
  }
}
