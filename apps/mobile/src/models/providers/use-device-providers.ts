/*
 * Ties a ProviderWatch to a component: one watch for each computer, connection epoch and reader,
 * with its store spread flat into the hook's result.
 */
import { useEffect, useMemo } from 'react'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'
import { useStore } from '@/lib/use-store'
import { ProviderWatch } from './provider-watch'

export type KnownProviders = ReturnType<typeof useDeviceProviders>

/** Who delivers models to a computer, and which of them its owner wants to see. */
export function useDeviceProviders(deviceId: string) {
  const { connectionEpoch, status, recoveringDeviceIds } = useDeviceLink(deviceId)
  const { listProviders } = useMobileTamberTransport(deviceId)
  const watch = useMemo(
    () => new ProviderWatch({ deviceId, connectionEpoch, read: listProviders }),
    [deviceId, connectionEpoch, listProviders],
  )
  const isWithinReach = status === 'online' && !recoveringDeviceIds.has(deviceId)
  useEffect(() => watch.start(), [watch])
  // Runs after the effect above, so the watch has started by then. It depends on the watch as
  // well, because a new one begins out of reach and would never retry if only changes of reach
  // were passed on.
  useEffect(() => watch.setWithinReach(isWithinReach), [watch, isWithinReach])
  const { directory, ...state } = useStore(watch.state)
  const { providers, modelVisibilityOverrides } = directory
  return { providers, modelVisibilityOverrides, ...state }
}
