import { useCallback, useEffect, useMemo, useRef } from 'react'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { useAuth } from '@/auth/auth-context'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useDeviceLinkState,
  useLatestDeviceLink,
} from '@/device-link/provider/device-link-context'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { useStore } from '@/lib/use-store'
import type { RemoteResourceTarget } from '../remote-collection-rows'
import { whileInForeground } from '../while-in-foreground'
import { RemoteCollectionList } from './remote-collection-list'

/**
 * A collection of the given computers, kept true while `enabled` and the app is before the user. `areAllHosts`: no other
 * computer has any of it.
 */
export function useRemoteResourceList(
  collectionId: string,
  hosts: readonly RemoteResourceTarget[],
  enabled = true,
  areAllHosts = false,
) {
  const { user, accountGeneration } = useAuth()
  const link = useLatestDeviceLink()
  const { status, connectionEpoch } = useDeviceConnection()
  const { subscribe, unsubscribe, onRemoteResourceChanged } = useDeviceLinkOperations()
  const userId = user?.id ?? ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: each sign-in has a list of its own
  const list = useMemo(
    () => new RemoteCollectionList(collectionId, userId, link),
    [collectionId, userId, accountGeneration],
  )
  const hostsText = JSON.stringify(hosts)
  const targets = useMemo((): RemoteResourceTarget[] => JSON.parse(hostsText), [hostsText])

  // Before the list is activated, or its first read would find no computers.
  useEffect(() => list.setTargets(targets, areAllHosts), [list, targets, areAllHosts])
  useEffect(() => (enabled ? whileInForeground(() => list.activate()) : undefined), [list, enabled])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have missed changes
  useEffect(() => {
    if (status === 'online') void list.request('changed')
  }, [list, status, connectionEpoch])
  useReturnOf(
    targets,
    useCallback(() => void list.request('changed'), [list]),
  )
  useEffect(
    () =>
      onRemoteResourceChanged((deviceId, change) => {
        const isOwn = change.collectionId === collectionId && targets.some((host) => host.deviceId === deviceId)
        if (isOwn) void list.request('changed')
      }),
    [list, collectionId, targets, onRemoteResourceChanged],
  )
  useEffect(() => {
    if (!enabled) return undefined
    const releases = targets.map(({ deviceId }) => {
      const owner = `remote-collection:${collectionId}:${deviceId}`
      return startFocusedTopicSubscription({ deviceId, owner, subscribe, topic: SESSIONS_TOPIC, unsubscribe })
    })
    return () => {
      for (const release of releases) release()
    }
  }, [enabled, targets, collectionId, subscribe, unsubscribe])

  const { replies, ...shown } = useStore(list.state)
  /** Computers whose rows are their own of this connection, not remembered ones. */
  const answering = useDeviceLinkState(({ status: now, connectionEpoch: epoch, getPresenceAvailability }) => {
    const isAnswering = (deviceId: string) =>
      now === 'online' && getPresenceAvailability(deviceId) !== false && replies.get(deviceId) === epoch
    return targets.map(({ deviceId }) => deviceId).filter(isAnswering)
  })
  const isOnline = useCallback(({ deviceId }: RemoteResourceTarget) => answering.includes(deviceId), [answering])
  const refresh = useCallback((visible = false) => list.request(visible ? 'visible' : 'changed'), [list])
  return { ...shown, isOnline, refresh }
}

/** Computers that were away and are back: they could neither be asked with the others nor tell what changed. */
function useReturnOf(targets: readonly RemoteResourceTarget[], onReturn: () => void): void {
  const { connectionEpoch } = useDeviceConnection()
  const away = useDeviceLinkState(({ getPresenceAvailability }) =>
    targets.map(({ deviceId }) => deviceId).filter((deviceId) => getPresenceAvailability(deviceId) === false),
  )
  const last = useRef({ away, connectionEpoch })
  useEffect(() => {
    const before = last.current
    last.current = { away, connectionEpoch }
    // A new connection knows nothing of any computer yet, and everything is read on it anyway.
    if (before.connectionEpoch !== connectionEpoch) return
    if (before.away.some((deviceId) => !away.includes(deviceId))) onReturn()
  }, [away, connectionEpoch, onReturn])
}
