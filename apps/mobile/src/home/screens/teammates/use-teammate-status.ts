import { resolveTeammateStatus, type TeammateStatus } from '@/chat/teammate-status'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'

/** The conversation in which the user talks with a teammate. */
export function conversationSessionId({ item }: RemoteCollectionRow): string | null {
  const link = item.links.find(({ rel, target }) => rel === 'conversation' && target.kind === 'session')
  return link?.target.kind === 'session' ? link.target.sessionId : null
}

/** Whether a teammate's computer is there; null while nobody knows. */
export type HostConnection = (host: RemoteResourceTarget) => boolean | null
export const useHostConnection = ({ host }: RemoteCollectionRow, connectionState: HostConnection): boolean | null =>
  useDeviceLinkState(() => connectionState(host))

/** What a teammate does, as its computer lists it and as its conversation shows; null for a connection nobody knows of. */
export function useTeammateRowStatus(row: RemoteCollectionRow, connected: boolean | null): TeammateStatus {
  useRemoteHomeStatusVersion()
  const { status, generation, teammateActivity } = row.item.display
  const sessionId = conversationSessionId(row)
  const phase = sessionId ? livePhase(sessionId) : undefined
  return resolveTeammateStatus({
    online: connected,
    working: connected === true && generation !== undefined,
    failed: status?.tone === 'warning' || status?.tone === 'critical',
    activities: [teammateActivity, phase ? { phase } : null],
  })
}

const livePhase = (sessionId: string): string | undefined =>
  store.getPendingInteractions(sessionId).length > 0
    ? 'needs-interaction'
    : store.getSessionLiveActivity(sessionId)?.phase
