import { type ReactNode, useCallback, useMemo, useState } from 'react'
import { MOBILE_MAX_ATTACHMENTS } from 'tamber-shared/attachments'
import { useAuth } from '@/auth/auth-context'
import { ImageLightbox } from '@/files/lightbox/image-lightbox'
import { useRemoteFiles } from '@/files/transfers/use-remote-files'
import { i18n } from '@/i18n/i18n'
import { takenShares } from '@/incoming-shares/taken-shares'
import { useStore } from '@/lib/use-store'
import type { PickedFile } from '@/platform/files/pickers-types'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { type MobileAttachment, mergeAttachmentsWithinLimit } from '../../outbox/attachments/attachment-record'
import { drainComposerAttachments, submitQueuedAnnotations } from '../annotations/composer-handoffs'
import { useComposerAnnotationEditing } from '../annotations/use-composer-annotation-editing'
import type { ComposerUpload } from './attachment-intake'
import { type ClaimedAttachments, claimAttachments } from './claimed-attachments'
import { type ComposerContents, composerContents } from './composer-contents'
import { attachmentLightboxImage } from './tray/attachment-lightbox-image'
import type { ComposerAttachmentTrayProps } from './tray/composer-attachment-tray'
import { showAttachment } from './tray/show-attachment'
import { useComposerPendingImagePreview } from './tray/use-composer-pending-image-preview'
import type { AttachmentUploadCandidate } from './uploads/upload-candidate'
import { useComposerAttachmentIntake } from './use-composer-attachment-intake'

export interface ComposerAttachmentsOptions {
  /** The task's id, or a name for a composer that has none; each keeps its own attachments while the app runs. */
  scope: string
  /** The computer that gets the message. */
  deviceId: string
  /** Where its files go instead. */
  upload?: ComposerUpload
}

export interface ComposerAttachments {
  attachments: readonly MobileAttachment[]
  /** Attachments, uploads on their way and pastes being read. */
  count: number
  isUploading: boolean
  /** One line for below the tray. */
  error: string | null
  add(from: 'photos' | 'camera' | 'files'): Promise<void>
  /** For pastes, drops and photos of the phone's library. */
  addFiles(files: readonly PickedFile[]): Promise<void>
  /** What another app has shared; it keeps its own order. */
  addShared(files: readonly AttachmentUploadCandidate[]): void
  /** Pictures pasted into the text: announced, then there or not. */
  beginPaste(count: number): void
  addPastedImages(uris: readonly string[]): void
  failPaste(): void
  /** Takes an attachment or an upload on its way out of the composer, and its object out of the storage. */
  remove(id: string): void
  retry(localId: string): void
  clear(): void
  /** Attachments that come back, from a message that was not sent or from another screen. Gives those that did not fit. */
  adopt(attachments: readonly MobileAttachment[], previews?: Readonly<Record<string, string>>): MobileAttachment[]
  /** Puts others in their place and gives back those that were there; nothing leaves the storage. */
  swap(next: ComposerContents): ComposerContents
  claim(): ClaimedAttachments
  /** For `<ComposerAttachmentTray {...attachments.tray} testIDPrefix="session" />`. */
  tray: Omit<ComposerAttachmentTrayProps, 'testIDPrefix'>
  /** Previews and the page that burns marks into pictures: place it once anywhere in the composer. */
  host: ReactNode
}

export function useComposerAttachments(options: ComposerAttachmentsOptions): ComposerAttachments {
  const { scope, deviceId, upload } = options
  const { anywhere } = useRemoteFiles({ deviceId, sessionId: scope, workdir: '' })
  const { apiFetch, getAccessToken, accountGeneration } = useAuth()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each account has composers of its own
  const kept = useMemo(() => composerContents(scope), [scope, accountGeneration])
  const { contents, sources } = kept
  const { attachments, previews } = useStore(contents)
  const [error, setError] = useState<string | null>(null)
  const [previewedId, setPreviewedId] = useState<string | null>(null)
  const { intake, pendingUploads, pastePlaceholderCount } = useComposerAttachmentIntake(
    {
      attachmentScopeKey: scope,
      deviceId,
      getAccessToken,
      ...(upload && { upload }),
      mediaRequest: (path, { token: _, ...request }) => apiFetch(path, request),
      getAttachmentCount: () => contents.get().attachments.length,
      onError: setError,
      onUploaded(uploaded, candidate) {
        const place = contents.get().attachments.findIndex(({ id }) => id === candidate.replacesAttachmentId)
        const record = annotation.decorateUploadedAttachment(uploaded, candidate)
        contents.set((held) => ({
          ...held,
          attachments:
            place < 0
              ? intake.insertUploadedAttachment(held.attachments, record)
              : held.attachments.toSpliced(place, 0, record),
          previews: candidate.kind === 'image' ? { ...held.previews, [record.id]: candidate.uri } : held.previews,
        }))
      },
    },
    sources,
  )
  const annotation = useComposerAnnotationEditing(
    {
      getAttachments: () => contents.get().attachments,
      getFreeSlots: intake.getFreeSlots,
      removeAttachment: (id) => actions.remove(id),
      enqueue: (candidate) => intake.enqueueUploads([candidate], { token: getAccessToken() }),
    },
    kept,
  )
  const { forgetAttachment, submitExternalAnnotation } = annotation

  const actions = useMemo(() => {
    const letGo = (ids: readonly string[]) => {
      contents.set((held) => ({
        ...held,
        attachments: held.attachments.filter(({ id }) => !ids.includes(id)),
        previews: Object.fromEntries(Object.entries(held.previews).filter(([id]) => !ids.includes(id))),
      }))
      for (const id of ids) {
        const shared = intake.getUploadedSource(id)?.incomingShareOrder
        if (shared) takenShares.forgetFile(shared)
      }
      intake.releaseUploadedSources(ids)
      for (const id of ids) forgetAttachment(id)
    }
    const discard = (gone: readonly MobileAttachment[]) => {
      const { borrowed } = contents.get()
      letGo(gone.map(({ id }) => id))
      for (const attachment of gone) if (!borrowed?.has(attachment.id)) intake.discardUploaded(attachment)
    }
    return {
      add: (from: 'photos' | 'camera' | 'files') =>
        from === 'files' ? intake.addDocument() : intake.addImages(from === 'photos' ? 'library' : 'camera'),
      addFiles: intake.addFiles,
      addShared: (files: readonly AttachmentUploadCandidate[]) =>
        intake.enqueueUploads(files, { token: getAccessToken() }),
      beginPaste: intake.beginPastePlaceholders,
      addPastedImages: intake.addPastedImages,
      failPaste: intake.failPastePlaceholders,
      remove(id: string) {
        setError(null)
        intake.removePendingUpload(id)
        discard(contents.get().attachments.filter((attachment) => attachment.id === id))
      },
      retry(localId: string) {
        setError(null)
        intake.retryPendingUpload(localId)
      },
      clear() {
        setError(null)
        intake.discardAllPendingUploads()
        discard(contents.get().attachments)
      },
      adopt(added: readonly MobileAttachment[], addedPreviews: Readonly<Record<string, string>> = {}) {
        const { merged, dropped } = mergeAttachmentsWithinLimit(contents.get().attachments, added)
        contents.set((held) => ({ ...held, attachments: merged, previews: { ...addedPreviews, ...held.previews } }))
        if (dropped.length > 0) setError(i18n.t('session.common.maxAttachments', { max: MOBILE_MAX_ATTACHMENTS }))
        return dropped
      },
      swap(next: ComposerContents) {
        const held = contents.get()
        contents.set(next)
        return held
      },
      claim() {
        // The outbox sends what has failed here.
        setError(null)
        return claimAttachments(intake, contents, letGo)
      },
    }
  }, [contents, intake, forgetAttachment, getAccessToken])

  // What other screens have left for this composer while it lay beneath them.
  useFocusEffect(
    useCallback(() => {
      const left = drainComposerAttachments(scope)
      if (left.length > 0) actions.adopt(left)
      void submitQueuedAnnotations(scope, ({ displayUri, strokes, mimeType, naturalWidth, naturalHeight }) =>
        submitExternalAnnotation(displayUri, strokes, mimeType, { naturalWidth, naturalHeight }),
      )
    }, [scope, actions, submitExternalAnnotation]),
  )

  const pendingPreview = useComposerPendingImagePreview({
    ...{ attachments, previews, pendingUploads },
    getUploadedAttachmentId: (localId) => attachments.find(({ id }) => sources.get(id)?.localId === localId)?.id,
  })
  const images = attachments.flatMap(({ id, name, mimeType }) =>
    // Marks are drawn over it again: burnt in as well, they could not be taken back.
    previews[id] ? [attachmentLightboxImage(id, name, annotation.cleanPictureOf(id) ?? previews[id], mimeType)] : [],
  )
  return {
    ...actions,
    attachments,
    count: attachments.length + pendingUploads.length + pastePlaceholderCount,
    isUploading: pendingUploads.some(({ failed }) => !failed) || pastePlaceholderCount > 0,
    error,
    tray: {
      ...{ attachments, previews, pendingUploads, pastePlaceholderCount },
      onRemove: actions.remove,
      onPreview(id) {
        const attachment = attachments.find((candidate) => candidate.id === id)
        if (previews[id]) setPreviewedId(id)
        else if (attachment) showAttachment(attachment, anywhere)
      },
      onPreviewPending: pendingPreview.open,
      onRemovePending: actions.remove,
      onRetryPending: actions.retry,
    },
    host: (
      <>
        {annotation.host}
        {pendingPreview.host}
        {images.some(({ key }) => key === previewedId) ? (
          <ImageLightbox
            key={previewedId}
            images={images}
            initialImageKey={previewedId as string}
            annotation={annotation.trayAnnotation}
            onClose={() => setPreviewedId(null)}
          />
        ) : null}
      </>
    ),
  }
}
