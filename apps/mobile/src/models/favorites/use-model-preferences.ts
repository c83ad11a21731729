import { useCallback, useEffect, useMemo } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { CodedError } from '@/lib/coded-error'
import { useStore } from '@/lib/use-store'
import { keyValueStore } from '@/platform/storage/key-value-store'
import { EngineChoices } from './chosen-engines'
import { DeviceFavorites } from './device-favorites'
import { type FavoriteChange, mobileFavorite } from './favorite-changes'

/**
 * The favorites of a computer, which it keeps, and the agents chosen for its models, which this phone keeps. `scope` is
 * the JSON of a list: account, computer, and perhaps a use with choices of its own.
 */
export function useMobileModelPreferences(deviceId: string, scope: string, isShown: boolean) {
  const { connectionEpoch, status, recoveringDeviceIds } = useDeviceLink(deviceId)
  const { invoke, subscribe, unsubscribe } = useDeviceLinkOperations()
  const { accountGeneration } = useAuth()
  const isWithinReach = status === 'online' && !recoveringDeviceIds.has(deviceId)

  // biome-ignore lint/correctness/useExhaustiveDependencies: each connection and each account has a list of its own
  const favorites = useMemo(
    () => new DeviceFavorites(deviceId, { invoke, subscribe, unsubscribe }),
    [deviceId, invoke, subscribe, unsubscribe, connectionEpoch, accountGeneration],
  )
  useEffect(() => (isShown && isWithinReach ? favorites.follow() : undefined), [favorites, isShown, isWithinReach])
  const choices = useMemo(() => new EngineChoices(keyValueStore, scope), [scope])
  useEffect(() => {
    if (isShown) void choices.load()
  }, [choices, isShown])

  const { items, error } = useStore(favorites.state)
  const { engines, isLoaded, error: loadError } = useStore(choices.state)
  const favoritesReady = items !== null && isWithinReach
  return {
    ready: isLoaded,
    favoritesReady,
    error: loadError ?? error,
    favorites: useMemo(() => (items ?? []).map(mobileFavorite), [items]),
    engines,
    saveEngine: useCallback((key, agent) => choices.save(key, agent), [choices]) as EngineChoices['save'],
    changeFavorite: async (change: FavoriteChange) => {
      if (!favoritesReady) throw new CodedError('DEVICE_OFFLINE', 'Favorites not ready')
      await favorites.change(change)
    },
    /** The favorite as its computer holds it. */
    heldFavorite: (uid: string) => items?.find((item) => item.uid === uid),
  }
}
