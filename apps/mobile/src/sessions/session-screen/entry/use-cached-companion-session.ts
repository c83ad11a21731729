import { useEffect, useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner } from '@/auth/auth-owner'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import type { RemoteResource } from '@/resources/remote-resource'
import {
  cachedBotIdForSession,
  cachedBotItem,
  readRemoteResourceSnapshot,
  subscribeRemoteResourceCache,
} from '@/resources/remote-resource-snapshot'

const TEAMMATES = 'teammates'

/** The companion whose conversation this is, as the phone remembers it; null for any other session. */
export function useCachedCompanionSession(deviceId: string, sessionId: string): RemoteResource | null {
  const { user, accountGeneration } = useAuth()
  const userId = user?.id ?? ''
  const isRevoked = useRevokedDevices().has(deviceId)
  // biome-ignore lint/correctness/useExhaustiveDependencies: the same user signed in anew has to be read anew
  useEffect(() => {
    if (userId) void readRemoteResourceSnapshot(userId)
  }, [userId, accountGeneration])
  const find = () => {
    const isSignedIn = userId !== '' && getMobileAuthOwner().accountId === userId
    if (!isSignedIn || isRevoked || !deviceId || !sessionId) return null
    const botId = cachedBotIdForSession(userId, TEAMMATES, deviceId, sessionId)
    return botId === undefined ? null : cachedBotItem(userId, TEAMMATES, deviceId, botId)
  }
  return useSyncExternalStore(subscribeRemoteResourceCache, find)
}
