import { type ReactNode, useEffect, useMemo, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { isMobileAuthOwnerCurrent, mobileAuthOwner } from '@/auth/auth-owner'
import { getSelfHostedRelayRouteGeneration } from '@/auth/self-hosted-relay'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { deviceInfo } from '@/platform/device/device-info'
import { frontWindow } from '@/platform/device/front-window'
import { networkState } from '@/platform/network/network-state'
import { RoutedDeviceLinkClient } from '../client/routed-client'
import { DirectLinkTransport } from '../direct/direct-link-transport'
import { createDirectRuntimeBridge } from '../direct/runtime-bridge'
import { useSelfHostedRelayRouteGeneration } from '../own-relay/relay-settings'
import { lendDirectRuntime } from '../skein/datagram-peers'
import { mobileSkeinScope } from '../skein/skein-preferences'
import { DeviceLinkContext } from './device-link-context'
import { DeviceLinkRuntime } from './device-link-runtime'
import { buildMobileDeviceName } from './device-name'
import { ProviderState } from './provider-state'
import { createRnWebSocket } from './relay-socket'

/** Reaches the signed-in account's computers for everything below it. */
export function DeviceLinkProvider({ children }: { children: ReactNode }) {
  const { deviceId, getAccessToken, apiFetch } = useAuth()
  // Known before the session is confirmed: a start without a network still belongs to somebody.
  const owner = useStore(mobileAuthOwner)
  const routeGeneration = useSelfHostedRelayRouteGeneration()
  const skeinGeneration = useStore(mobileSkeinScope)
  const ownerKey = `${owner.accountKey}:${owner.generation}`
  // What screens follow outlives a change of route, but never goes to another account's computers.
  // biome-ignore lint/correctness/useExhaustiveDependencies: one book for each account
  const state = useMemo(() => new ProviderState(), [owner.accountKey])
  const [directBridge] = useState(() => createDirectRuntimeBridge())
  const [runtime, setRuntime] = useState<DeviceLinkRuntime | null>(null)
  useEffect(() => lendDirectRuntime(directBridge.runtime), [directBridge])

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
        getSelfHostedRelayRouteGeneration() === routeGeneration &&
        mobileSkeinScope.get() === skeinGeneration,
      getAccessToken,
      apiFetch,
      openRelaySocket: createRnWebSocket,
      createClient: (...options) => new RoutedDeviceLinkClient(...options),
      directRuntime: directBridge.runtime,
      isAppActive: () => appState.get() === 'active',
      isFrontWindow: frontWindow.isFront,
      readNetwork: networkState.read,
    })
    created.start()
    const offAppState = appState.subscribe(() => created.handleAppState(appState.get()))
    const offFront = frontWindow.subscribe(() => created.handleFrontWindow())
    const offNetwork = networkState.subscribe((notice) => created.handleNetwork(notice))
    setRuntime(created)
    return () => {
      offNetwork()
      offFront()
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
  return <DeviceLinkContext.Provider value={link}>{children}</DeviceLinkContext.Provider>
}
