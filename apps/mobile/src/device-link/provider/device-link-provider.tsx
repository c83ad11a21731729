import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { isMobileAuthOwnerCurrent, mobileAuthOwner } from '@/auth/auth-owner'
import { getSelfHostedRelayRouteGeneration, subscribeSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { deviceInfo } from '@/platform/device/device-info'
import { networkState } from '@/platform/network/network-state'
import { RoutedDeviceLinkClient } from '../client/routed-client'
import { DirectLinkTransport } from '../direct/direct-link-transport'
import { createDirectRuntimeBridge } from '../direct/runtime-bridge'
import { PeerFileTransport } from '../file-peer/peer-file-transport'
import { getMobileSkeinPreferences, subscribeMobileSkeinPreferences } from '../skein/skein-preferences'
import { DeviceLinkContext } from './device-link-context'
import { DeviceLinkRuntime } from './device-link-runtime'
import { buildMobileDeviceName } from './device-name'
import { ProviderState } from './provider-state'
import { createRnWebSocket } from './relay-socket'

const relayRoute = { get: getSelfHostedRelayRouteGeneration, subscribe: subscribeSelfHostedRelayRoute }
const skeinPreferences = {
  get: () => getMobileSkeinPreferences().generation,
  subscribe: subscribeMobileSkeinPreferences,
}

/** Reaches the signed-in account's computers for everything below it. */
export function DeviceLinkProvider({ children }: { children: ReactNode }) {
  const { deviceId, getAccessToken, apiFetch } = useAuth()
  // Known before the session is confirmed: a start without a network still belongs to somebody.
  const owner = useStore(mobileAuthOwner)
  const routeGeneration = useStore(relayRoute)
  const skeinGeneration = useStore(skeinPreferences)
  const ownerKey = `${owner.accountKey}:${owner.generation}`
  // What screens follow outlives a change of route, but never goes to another account's computers.
  // biome-ignore lint/correctness/useExhaustiveDependencies: one book for each account
  const state = useMemo(() => new ProviderState(), [owner.accountKey])
  const [directBridge] = useState(() => createDirectRuntimeBridge())
  const [runtime, setRuntime] = useState<DeviceLinkRuntime | null>(null)

  // biome-ignore lint/correctness/useExhaustiveDependencies: another account or route is another runtime.
  useEffect(() => {
    const created = new DeviceLinkRuntime({
      state,
      owner,
      deviceId,
      deviceName: buildMobileDeviceName({ constantsDeviceName: deviceInfo.deviceName, platform: deviceInfo.platform }),
      appVersion: deviceInfo.appVersion,
      isScopeCurrent: () =>
        isMobileAuthOwnerCurrent(owner) &&
        relayRoute.get() === routeGeneration &&
        skeinPreferences.get() === skeinGeneration,
      getAccessToken,
      apiFetch,
      openRelaySocket: createRnWebSocket,
      createClient: (...options) => new RoutedDeviceLinkClient(...options),
      directRuntime: directBridge.runtime,
      isAppActive: () => appState.get() === 'active',
      readNetwork: networkState.read,
    })
    created.start()
    const offAppState = appState.subscribe(() => created.handleAppState(appState.get()))
    const offNetwork = networkState.subscribe((notice) => created.handleNetwork(notice))
    setRuntime(created)
    return () => {
      offNetwork()
      offAppState()
      created.stop()
    }
  }, [state, owner, deviceId, routeGeneration, skeinGeneration])

  return (
    <>
      {runtime && <RuntimeProvider runtime={runtime}>{children}</RuntimeProvider>}
      <DirectLinkTransport bridge={directBridge} enabled={owner.accountKey !== ''} owner={ownerKey} />
    </>
  )
}

function RuntimeProvider({ runtime, children }: { runtime: DeviceLinkRuntime; children: ReactNode }) {
  const link = useMemo(() => ({ state: runtime.state.published, operations: runtime.operations }), [runtime])
  return (
    <DeviceLinkContext.Provider value={link}>
      {children}
      <PeerFileTransport />
    </DeviceLinkContext.Provider>
  )
}
