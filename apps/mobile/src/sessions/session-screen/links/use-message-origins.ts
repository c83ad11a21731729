/*
 * Supplies the row actions that lead from a message to where it came from. The result is memoized,
 * so its identity changes only when the device id, the link opener or the push function does.
 */
import { useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useGuardedPush } from '@/ui/navigation/guarded-push'
import type { MessageRowActions } from '../../conversation-view/row-actions'
import { parseSourceSessionTarget } from '../../presentation/messages/message-source'
import { buildSessionDeepLinkUrl } from '../../rich-text/links/session-links'

type Origins = Pick<MessageRowActions, 'viewerDeviceId' | 'onOpenOriginSession' | 'onOpenSourceDevice'>

/** Leads from a message to the task or the computer that it came from. */
export function useMessageOrigins(openSessionLink: (url: string) => void): Origins {
  const { deviceId } = useAuth()
  const push = useGuardedPush()
  return useMemo(
    () => ({
      viewerDeviceId: deviceId ?? undefined,
      // An origin that does not parse to a session is ignored. Otherwise it becomes a deep link,
      // so it takes the same path as a link tapped in the conversation.
      onOpenOriginSession(origin) {
        const target = parseSourceSessionTarget(origin)
        if (target) openSessionLink(buildSessionDeepLinkUrl(target))
      },
      onOpenSourceDevice: (sourceId) =>
        push({ pathname: '/devices/manage/[deviceId]', params: { deviceId: sourceId } }),
    }),
    [deviceId, openSessionLink, push],
  )
}
