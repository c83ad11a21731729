import { useMemo } from 'react'
import { PLUGIN_COLLECTION } from 'tamber-shared/plugin-records/surfaces'
import { useRemoteResourceList } from '@/resources/lists/use-remote-resource-list'
import type { RemoteResourceTarget } from '@/resources/remote-collection-rows'
import { sortPluginItems } from './sort-plugin-items'
import { usePluginHosts } from './use-plugin-hosts'

const NO_HOSTS: readonly RemoteResourceTarget[] = []

/** The plugins of all computers, those remembered of the last time first. */
export function usePluginRows(enabled: boolean) {
  const hosts = usePluginHosts(enabled)
  const isKnown = hosts !== null
  const list = useRemoteResourceList(PLUGIN_COLLECTION, hosts ?? NO_HOSTS, enabled && isKnown, isKnown)
  const rows = useMemo(() => sortPluginItems(list.items), [list.items])
  return { ...list, rows, hosts: hosts ?? NO_HOSTS, isSettled: isKnown && !list.loading }
}

/** Something has happened that the user has not seen on its plugin's page. */
export const useHasUnreadPlugins = (enabled: boolean): boolean =>
  usePluginRows(enabled).rows.some(({ item }) => (item.display.badges?.length ?? 0) > 0)
