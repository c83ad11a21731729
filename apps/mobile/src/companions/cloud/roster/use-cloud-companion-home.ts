/*
 * Joins the cached cloud home to a CloudRoster that renews it. The roster writes to the cache, the
 * cache tells its subscribers, and the component renders the new copy; only the error comes
 * straight from the roster.
 */
import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react'
import { useChatClient } from '@/chat/client/use-chat-client'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { useStore } from '@/lib/use-store'
import { peekCachedCloudHome, readCachedCloudHome } from '@/resources/cached-chat'
import { subscribeRemoteResourceCache } from '@/resources/remote-resource-snapshot'
import type { CloudCompanionActor } from '@/resources/snapshot-record'
import { whileInForeground } from '@/resources/while-in-foreground'
import { CloudRoster } from './cloud-roster'

/**
 * Shared empty lists keep one reference while there is no home, so memos that depend on them don't
 * run again.
 */
const NO_ACTORS: readonly CloudCompanionActor[] = []
const NO_IDS: readonly string[] = []

/** The user's companions in the cloud. Only while `active` is the roster read anew; everybody else sees the copy. */
export function useCloudCompanionHome(active: boolean) {
  const account = useChatClient()
  const { readDeviceList } = useDeviceLinkOperations()
  const { enabled, userId, realm } = account
  const roster = useMemo(
    () => new CloudRoster({ account, readDevices: () => readDeviceList() }),
    [account, readDeviceList],
  )
  const home = useSyncExternalStore(subscribeRemoteResourceCache, () => peekCachedCloudHome(userId, realm))
  const error = useStore(roster.error)
  // The peek above is synchronous and can't wait for storage. This loads the stored copy even
  // where `active` is false and no refresh would.
  useEffect(() => {
    if (enabled) void readCachedCloudHome(userId, realm)
  }, [enabled, userId, realm])
  const refresh = useCallback(async () => {
    if (active) await roster.refresh()
  }, [active, roster])
  useEffect(() => {
    if (!active) return
    // leave is handed back as the cleanup, so a reading still under way stops counting once the
    // stretch in the foreground is over.
    return whileInForeground(() => {
      void roster.refresh()
      return roster.leave
    })
  }, [active, roster])
  const deviceNames = useMemo(() => new Map(home?.deviceNames), [home])
  return useMemo(
    () => ({
      ...{ supported: home?.supported === true, actors: home?.actors ?? NO_ACTORS, error, refresh, deviceNames },
      zephynIds: home?.zephynIds ?? NO_IDS,
      setHome: (...move: Parameters<CloudRoster['setHome']>) => roster.setHome(...move),
    }),
    [home, deviceNames, error, refresh, roster],
  )
}
