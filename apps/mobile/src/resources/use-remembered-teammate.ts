import { useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import type { RemoteResource } from './remote-resource'
import { cachedBotItem, subscribeRemoteResourceCache } from './remote-resource-snapshot'

/** A teammate as its computer last listed it; null when the phone has not seen it. */
export function useRememberedTeammate(deviceId: string, botId: string): RemoteResource | null {
  const userId = useAuth().user?.id ?? ''
  return useSyncExternalStore(subscribeRemoteResourceCache, () => cachedBotItem(userId, 'teammates', deviceId, botId))
}
