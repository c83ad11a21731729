import { useCallback } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { textComposerDocument } from '../../composer/document/composer-document'
import { buildSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import type { SessionScreenState } from '../session-screen-context'
import { useOpenSideChat } from '../side-chats/use-open-session'
import { buildErrorDiagnosisPrompt } from './error-diagnosis'

/** Asks about an error beside the task that it stopped. The question waits there until the user has read it. */
export function useErrorDiagnosis(screen: SessionScreenState) {
  const { sessionId, deviceId } = screen.place
  const { t } = useTranslation()
  const openSideChat = useOpenSideChat(screen)
  return useCallback(
    (error: { message: string; details: string; reason?: string | null }) => {
      const prompt = buildErrorDiagnosisPrompt(t, buildSessionDeepLinkUrl({ sessionId, deviceId }), error)
      void openSideChat({ document: textComposerDocument(prompt) })
    },
    [sessionId, deviceId, t, openSideChat],
  )
}
