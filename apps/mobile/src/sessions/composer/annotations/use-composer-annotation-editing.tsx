/*
 * Gives a composer the handlers for saving drawings, both on its own pictures and on pictures from
 * other screens. The two ways end in one submit, which passes the request to the editing object
 * and shows an alert if that fails. The handlers stay the same objects while `kept` does, and the
 * returned host has to be rendered for the burn-in to have its page.
 */
import { useMemo, useRef } from 'react'
import type { AnnotationStroke } from '@/files/lightbox/annotation-strokes'
import type { LightboxAnnotation } from '@/files/lightbox/lightbox-types'
import { i18n } from '@/i18n/i18n'
import { humanizeRemoteError } from '@/labels/errors/remote-error-copy'
import { showAlert } from '@/platform/device/alerts'
import type { KeptComposer } from '../attachments/composer-contents'
import { type AnnotationEditingOptions, type AnnotationRequest, createAnnotationEditing } from './annotation-editing'
import type { NaturalSize } from './burn-source'
import { useAnnotationBurnIn } from './use-annotation-burn-in'

/** Drawing on the pictures of a composer, and on pictures that come to it from elsewhere. */
export function useComposerAnnotationEditing(
  options: Omit<AnnotationEditingOptions, 'burnIn'>,
  kept: Pick<KeptComposer, 'annotated' | 'marking'>,
) {
  const { burnIn, host } = useAnnotationBurnIn()
  const current = useRef({ ...options, burnIn })
  // Written on each render: the editing object is created once per `kept` and would otherwise go
  // on with the options of its first render.
  current.current = { ...options, burnIn }
  const handle = useMemo(() => {
    const editing = createAnnotationEditing(() => current.current, kept)
    async function submit(request: AnnotationRequest): Promise<void> {
      try {
        await editing.submit(request)
      } catch (error) {
        showAlert({
          title: i18n.t('composer.attachments.annotationSaveFailed'),
          message: humanizeRemoteError(error),
        })
        // Thrown again after the alert, so that the caller learns of it too:
        // submitQueuedAnnotations, for one, queues a retry only when its submit rejects.
        throw error
      }
    }
    const trayAnnotation: LightboxAnnotation = {
      submitLabel: i18n.t('composer.attachments.saveAnnotation'),
      initialStrokesFor: ({ key }) => editing.strokesOf(key),
      onSubmit: ({ key }, displayUri, strokes, image) => submit({ displayUri, strokes, ...image, replaces: key }),
    }
    return {
      trayAnnotation,
      submitExternalAnnotation: (
        displayUri: string,
        strokes: readonly AnnotationStroke[],
        mimeType: string,
        size: NaturalSize = {},
      ) => submit({ displayUri, strokes, mimeType, ...size }),
      decorateUploadedAttachment: editing.decorateUploadedAttachment,
      cleanPictureOf: editing.cleanPictureOf,
      forgetAttachment: editing.forgetAttachment,
      forgetAllAttachments: editing.forgetAllAttachments,
    }
  }, [kept])
  return { ...handle, host }
}
