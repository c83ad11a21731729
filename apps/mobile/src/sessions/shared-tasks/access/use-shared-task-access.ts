/*
 * Polls a joined task while its screen has focus and cuts the phone's link to it once the task has
 * ended. Auth, connection and link state are boiled down to canWatch, and a memoised callback
 * hands the work to watchSharedTaskAccess, whose stop function goes back to the focus effect. A
 * change in canWatch, the ids or the account makes a new callback, so the old watch stops and
 * another begins.
 */
import { useCallback } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { markDeviceAccessRevoked } from '@/device-link/provider/access-revocation'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useDeviceLinkState,
} from '@/device-link/provider/device-link-context'
import { revokedDevicesStore } from '@/device-link/provider/revoked-devices'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { useSharedTaskApi } from '../use-shared-task-api'
import { watchSharedTaskAccess } from './watch-shared-task-access'

/** While a joined task is in front, the phone learns within seconds that its owner has ended it. */
export function useSharedTaskAccess(deviceId: string, sessionId: string, enabled: boolean): void {
  const { accountGeneration } = useAuth()
  const api = useSharedTaskApi()
  const { closeLink } = useDeviceLinkOperations()
  const isOnline = useDeviceConnection(deviceId).status === 'online'
  const isAvailable = useDeviceLinkState(({ sharedTaskAvailable }) => sharedTaskAvailable === true)
  const canWatch = enabled && isOnline && isAvailable
  // biome-ignore lint/correctness/useExhaustiveDependencies: another account begins anew
  const watch = useCallback(() => {
    const peer = parseSharedTaskPeer(deviceId)
    // An id that doesn't parse to a host peer gets no watch, nor does one already marked as
    // revoked.
    if (!canWatch || peer?.role !== 'host' || revokedDevicesStore.has(deviceId)) return
    // Taken when the watch starts: an answer that arrives after an account switch fails isCurrent
    // and revokes nothing.
    const owner = getMobileAuthOwner()
    return watchSharedTaskAccess({
      sharedTaskId: peer.sharedTaskId,
      sessionId,
      read: () => api.get(peer.sharedTaskId),
      isCurrent: () => isMobileAuthOwnerCurrent(owner),
      onRevoked() {
        markDeviceAccessRevoked(deviceId)
        closeLink(deviceId)
      },
    })
  }, [canWatch, deviceId, sessionId, accountGeneration, api, closeLink])
  useFocusEffect(watch)
}
