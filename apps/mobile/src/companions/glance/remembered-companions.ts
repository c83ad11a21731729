/*
 * Derives the known companions and a key function from the cached snapshot of the signed-in user.
 * Rendering only peeks at the cache; an effect starts the actual read, and the subscription
 * renders again when the cache reports a change.
 */
import { useEffect, useMemo, useSyncExternalStore } from 'react'
import { useAuth } from '@/auth/auth-context'
import { getActiveMobileSessionRealm } from '@/auth/session-realm'
import { taskTeammateKey } from '@/labels/tasks/teammate-task'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import {
  peekRemoteResourceSnapshot,
  readRemoteResourceSnapshot,
  subscribeRemoteResourceCache,
} from '@/resources/remote-resource-snapshot'

/**
 * One shared array, because a fresh one on each render would defeat the memo below while no
 * snapshot is there.
 */
const NO_ROWS: readonly RemoteCollectionRow[] = []

export interface RememberedCompanions {
  /** On all computers. */
  rows: readonly RemoteCollectionRow[]
  /** Equal for everything that belongs to the same companion, wherever it lives. */
  keyOf(botId: string, deviceId: string): string
}

/** Which companions the account's computers had when they last said so. Asks nobody. */
export function useRememberedCompanions(): RememberedCompanions {
  const userId = useAuth().user?.id ?? ''
  const snapshot = useSyncExternalStore(subscribeRemoteResourceCache, () => peekRemoteResourceSnapshot(userId))
  useEffect(() => void readRemoteResourceSnapshot(userId), [userId])
  const rows = snapshot?.items.teammates ?? NO_ROWS
  const home = snapshot?.cloudHomes?.[getActiveMobileSessionRealm()]
  return useMemo(() => {
    const bots = (home?.actors ?? []).filter(({ kind }) => kind === 'bot')
    const companions = new Set(bots.map(({ externalId }) => externalId))
    // Without a home this is an empty set, as `new Set(undefined)` is allowed.
    const defaults = new Set(home?.zephynIds)
    return {
      rows: rows.filter(({ item }) => item.ref.kind === 'bot'),
      keyOf: (botId, deviceId) => taskTeammateKey(botId, deviceId, companions, defaults),
    }
  }, [rows, home])
}
