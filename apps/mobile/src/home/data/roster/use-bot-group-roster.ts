/*
 * Joins two sources of groups into one list with one loading, refreshing and error state. The rows
 * of the chat service go in as they are; those of the computers are added only if they are groups,
 * live on an online target and are not known to the service. Without targets the computers are
 * neither read nor refreshed.
 */
import { useCallback, useMemo } from 'react'
import { BOT_GROUP_REMOTE_COLLECTION_ID, BOT_GROUP_REMOTE_RESOURCE_KIND } from '@/chat/bot-group-collection'
import { useChatServerRoster } from '@/chat/chat-server-roster'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { useRemoteResourceList } from '@/resources/lists/use-remote-resource-list'
import type { RemoteCollectionRow, RemoteResourceTarget } from '@/resources/remote-collection-rows'

/** The groups of the chat service and those that live on the given computers, each once. */
export function useBotGroupRoster(targets: readonly RemoteResourceTarget[], enabled: boolean) {
  const chat = useChatServerRoster(enabled)
  const revoked = useRevokedDevices()
  const hasTargets = targets.length > 0
  const hosts = useRemoteResourceList(BOT_GROUP_REMOTE_COLLECTION_ID, targets, enabled && hasTargets)
  const { isOnline: isHostOnline, refresh: refreshHosts, items: hostRows } = hosts
  const { refresh: refreshChat, items: chatRows, serverIds } = chat

  // A host without a device id is no computer and counts as online. A revoked one is offline at
  // once, whatever the list says.
  const isOnline = useCallback(
    (host: RemoteResourceTarget) => !host.deviceId || (!revoked.has(host.deviceId) && isHostOnline(host)),
    [revoked, isHostOnline],
  )
  const items = useMemo(() => {
    // Starts with the ids of the service and grows with each row let in. With g1 in serverIds and
    // the computers listing g1, g2 and g2, only the first g2 passes.
    const known = new Set(serverIds)
    const isListed = ({ host, item }: RemoteCollectionRow) => {
      const isTarget = targets.some(({ deviceId }) => deviceId === host.deviceId)
      const isGroup = item.ref.kind === BOT_GROUP_REMOTE_RESOURCE_KIND
      if (!isGroup || !isTarget || !isOnline(host) || known.has(item.ref.id)) return false
      // Noted only after all checks, so a copy on an offline computer does not hide the same group
      // on one that is online.
      known.add(item.ref.id)
      return true
    }
    return [...chatRows, ...hostRows.filter(isListed)]
  }, [chatRows, serverIds, hostRows, targets, isOnline])
  const refresh = useCallback(async () => {
    await Promise.all([refreshChat(), hasTargets && refreshHosts()])
  }, [refreshChat, refreshHosts, hasTargets])
  const loading = chat.loading || (hasTargets && hosts.loading)
  const refreshing = chat.refreshing || hosts.refreshing
  const error = chat.error ?? (hasTargets ? hosts.error : null)
  return useMemo(
    () => ({ items, loading, refreshing, error, supported: true, isOnline, refresh }),
    [items, loading, refreshing, error, isOnline, refresh],
  )
}
