import { useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import { resolveTeammateStatus, type TeammateStatus } from '@/chat/teammate-status'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import {
  conversationSessionId,
  type RemoteCollectionRow,
  type RemoteResourceTarget,
} from '@/resources/remote-collection-rows'
import { isRemoteResourceUnread, subscribeRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'

/** Whether a teammate's computer is there; null while nobody knows. */
export type HostConnection = (host: RemoteResourceTarget) => boolean | null
export const useHostConnection = ({ host }: RemoteCollectionRow, connectionState: HostConnection): boolean | null =>
  useDeviceLinkState(() => connectionState(host))

/** What a teammate does, as its computer lists it and as its conversation shows; null for a connection nobody knows of. */
export function useTeammateRowStatus(row: RemoteCollectionRow, connected: boolean | null): TeammateStatus {
  useRemoteHomeStatusVersion()
  const userId = useAuth().user?.id ?? ''
  const { status, generation, teammateActivity, lastReplyAt } = row.item.display
  const unread = useSyncExternalStore(subscribeRemoteResourceCache, () =>
    isRemoteResourceUnread(userId, row.host.deviceId, row.item.ref.id, lastReplyAt),
  )
  const sessionId = conversationSessionId(row)
  const phase = sessionId ? livePhase(sessionId) : undefined
  return resolveTeammateStatus({
    online: connected,
    unread,
    working: connected === true && generation !== undefined,
    failed: status?.tone === 'warning' || status?.tone === 'critical',
    activities: [teammateActivity, phase ? { phase } : null],
  })
}

const livePhase = (sessionId: string): string | undefined =>
  store.getPendingInteractions(sessionId).length > 0
    ? 'needs-interaction'
    : store.getSessionLiveActivity(sessionId)?.phase
