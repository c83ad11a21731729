import { useRouter } from 'expo-router'
import { useCallback } from 'react'
import { useTranslation } from '@/i18n/use-translation'
import { parseSessionDeepLinkUrl, type SessionDeepLink } from '../../rich-text/links/session-links'
import { remoteSessionStore as store } from '../../store/remote-session-store'
import type { SessionScreenState } from '../session-screen-context'

/** The session that a link names, as the phone lists it, and the computer that has it. */
export function findLinkedSession({ sessionId, deviceId: named }: SessionDeepLink, current: string) {
  const session = store.getSessions().find(({ id }) => id === sessionId)
  const listed = session?.canonicalDeviceId ?? session?.deviceLinkDeviceId ?? store.getSessionDeviceId(sessionId)
  // A computer that was set up anew has another id than old links name.
  return { session, deviceId: listed || named || current || null }
}

/** Opens the task, or the message, that a link in the conversation names. */
export function useSessionLinks({ place, errorLine }: Pick<SessionScreenState, 'place' | 'errorLine'>) {
  const { deviceId: current, deviceName, sessionId: shown } = place
  const { t } = useTranslation()
  const router = useRouter()
  return useCallback(
    (url: string) => {
      const link = parseSessionDeepLinkUrl(url)
      if (!link) return
      const { sessionId, messageClientId } = link
      // The same message can be looked for again.
      const focus = messageClientId ? { focusClientId: messageClientId, focusRequestKey: String(Date.now()) } : {}
      if (sessionId === shown) {
        if (messageClientId) router.setParams(focus)
        return
      }
      const { session, deviceId } = findLinkedSession(link, current)
      if (!deviceId) {
        errorLine.set(t('session.screen.sessionDeviceNotFound'))
        return
      }
      const name = session?.deviceLinkDeviceName ?? (deviceId === current ? deviceName : deviceId)
      router.push({
        pathname: '/sessions/[sessionId]',
        params: { sessionId, deviceId, deviceName: name, ...focus },
      })
    },
    [shown, current, deviceName, errorLine, router, t],
  )
}
