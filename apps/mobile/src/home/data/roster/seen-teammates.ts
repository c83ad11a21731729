import { useGlobalSearchParams } from 'expo-router'
import { useEffect } from 'react'
import { useAuth } from '@/auth/auth-context'
import { conversationSessionId, type RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { markRemoteResourceRead } from '@/resources/remote-resource-snapshot'

/** Whatever a teammate says while its conversation is open counts as seen. */
export function SeenTeammates({ teammates }: { teammates: readonly RemoteCollectionRow[] }): null {
  const userId = useAuth().user?.id ?? ''
  const { sessionId } = useGlobalSearchParams()
  const open = sessionId ? teammates.find((row) => conversationSessionId(row) === sessionId) : undefined
  const deviceId = open?.host.deviceId
  const botId = open?.item.ref.id
  const lastReplyAt = open?.item.display.lastReplyAt ?? 0
  useEffect(() => {
    if (!deviceId || !botId) return undefined
    // The computer's clock may be ahead of the phone's.
    const mark = () => void markRemoteResourceRead(userId, deviceId, botId, Math.max(Date.now(), lastReplyAt))
    mark()
    return mark
  }, [userId, deviceId, botId, lastReplyAt])
  return null
}
