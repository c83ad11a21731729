import { useRouter } from 'expo-router'
import { useMemo } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { queueComposerAnnotationSubmission } from '@/sessions/composer/annotations/composer-handoffs'
import type { LightboxAnnotation } from '../lightbox/lightbox-types'

/** Lets the user draw on a picture of the computer, and takes it to the message that is being written in the task. */
export function usePictureMarks({ sessionId, deviceId }: { sessionId: string; deviceId: string }): LightboxAnnotation {
  const { t } = useTranslation()
  const router = useRouter()
  return useMemo(
    () => ({
      submitLabel: t('files.browser.sendToSession'),
      async onSubmit(_image, displayUri, strokes, { mimeType, naturalWidth, naturalHeight }) {
        const size = naturalWidth && naturalHeight ? { naturalWidth, naturalHeight } : {}
        queueComposerAnnotationSubmission(sessionId, { displayUri, strokes: [...strokes], mimeType, ...size })
        router.dismissTo({
          pathname: '/sessions/[sessionId]',
          params: { sessionId, deviceId, focusComposerRequestKey: String(Date.now()) },
        })
      },
    }),
    [t, router, sessionId, deviceId],
  )
}
