/*
 * Gives the message menu a callback that puts a deep link to one message on the clipboard and
 * reports the outcome on the session screen.
 */
import { useCallback } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { clipboard } from '@/platform/device/clipboard'
import { buildSessionDeepLinkUrl } from '../../rich-text/links/session-links'
import type { SessionScreenState } from '../session-screen-context'

/** Copies a link that leads back to one message. */
export function useCopyMessageLink({ place, notice, errorLine }: SessionScreenState) {
  const { sessionId, deviceId } = place
  const { t } = useTranslation()
  return useCallback(
    (messageClientId: string) => {
      // As the second argument of then, the failure handler covers a failed copy but not an error
      // thrown while the notice is set.
      clipboard.setText(buildSessionDeepLinkUrl({ sessionId, messageClientId, deviceId })).then(
        () => notice.set({ message: t('message.renderer.linkCopied') }),
        () => errorLine.set(t('message.renderer.copyStateFailed')),
      )
    },
    [sessionId, deviceId, notice, errorLine, t],
  )
}
