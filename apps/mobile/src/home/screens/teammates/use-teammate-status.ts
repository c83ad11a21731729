/*
 * Combines what a teammate's computer lists, whether that computer is connected and what the local
 * session store knows of the conversation into one status with a few connection flags. These come
 * from separate stores, each with its own subscription here, so the caller renders again when one
 * of them changes.
 */
import { useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import { resolveTeammateStatus, type TeammateStatus } from '@/chat/teammate-status'
import { cloudActorForRow } from '@/companions/cloud/roster/cloud-rows'
import { useDeviceLinkState } from '@/device-link/provider/device-link-context'
import {
  conversationSessionId,
  type RemoteCollectionRow,
  type RemoteResourceTarget,
} from '@/resources/remote-collection-rows'
import { isRemoteResourceUnread, subscribeRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'
import { useHomeRoster } from '../../data/roster/home-roster'

/** Whether a teammate's computer is there; null while nobody knows. */
export type HostConnection = (host: RemoteResourceTarget) => boolean | null

/** What a teammate does, as its computer lists it and as its conversation shows. */
export function useTeammateState(row: RemoteCollectionRow, connectionState: HostConnection) {
  // Called only for its subscription. `livePhase` reads the session store directly during render
  // and would not notice a change by itself.
  useRemoteHomeStatusVersion()
  const userId = useAuth().user?.id ?? ''
  const actors = useHomeRoster()?.teammates.actors ?? []
  const connected = useDeviceLinkState(() => connectionState(row.host))
  const { status, generation, teammateActivity, lastReplyAt } = row.item.display
  // The snapshot is a plain value, so a cache change that concerns another teammate doesn't cause
  // a render here.
  const unread = useSyncExternalStore(subscribeRemoteResourceCache, () =>
    isRemoteResourceUnread(userId, row.host.deviceId, row.item.ref.id, lastReplyAt),
  )
  const sessionId = conversationSessionId(row)
  const phase = sessionId ? livePhase(sessionId) : undefined
  // It can be read, and can move, while its home is off.
  const livesInCloud = cloudActorForRow(actors, row) !== null
  // A listed generation counts as work only while the computer is connected, since the listing
  // can't be kept up to date otherwise: a generation with `connected` null gives `working` false.
  const state: TeammateStatus = resolveTeammateStatus({
    online: connected,
    quietOffline: livesInCloud,
    unread,
    working: connected === true && generation !== undefined,
    failed: status?.tone === 'warning' || status?.tone === 'critical',
    activities: [teammateActivity, phase ? { phase } : null],
  })
  // For a teammate that isn't in the cloud, `connected` being true, false or null sets the first,
  // second or third flag, so exactly one holds. For one in the cloud the last two stay false,
  // whatever its computer does.
  return {
    status: state,
    isConnected: connected === true,
    isAway: connected === false && !livesInCloud,
    /** The phone itself has no connection that could tell. */
    isUnknown: connected === null && !livesInCloud,
  }
}

/**
 * A pending interaction outranks the live phase, because the conversation is then waiting for the
 * user even if work is still reported.
 */
const livePhase = (sessionId: string): string | undefined =>
  store.getPendingInteractions(sessionId).length > 0
    ? 'needs-interaction'
    : store.getSessionLiveActivity(sessionId)?.phase
