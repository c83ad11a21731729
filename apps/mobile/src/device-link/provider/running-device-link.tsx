/*
 * Ties the life of a device-link runtime to a React component. For each link it builds a runtime
 * from the link's scope and the platform's services, starts it, feeds it app, window and network
 * changes, and then connects its operations to the link for the screens to use. The direct
 * transport is rendered beside it and shares one bridge with the runtime.
 */
import { useEffect, useState } from 'react'
import { useAuth } from '@/auth/auth-context'
import { appState } from '@/platform/device/app-state'
import { deviceInfo } from '@/platform/device/device-info'
import { frontWindow } from '@/platform/device/front-window'
import { networkState } from '@/platform/network/network-state'
import { RoutedDeviceLinkClient } from '../client/routed-client'
import { DirectLinkTransport } from '../direct/direct-link-transport'
import { createDirectRuntimeBridge } from '../direct/runtime-bridge'
import { lendDirectRuntime } from '../skein/datagram-peers'
import type { AwaitedLink } from './awaited-link'
import { DeviceLinkRuntime } from './device-link-runtime'
import { buildMobileDeviceName } from './device-name'
import { createRnWebSocket } from './relay-socket'

/** Reaches the computers for all that the screens ask of `link`. */
export function RunningDeviceLink({ link }: { link: AwaitedLink }) {
  const { getAccessToken, apiFetch } = useAuth()
  // The initializer runs once per mount, so the bridge outlives a change of link and the transport
  // keeps the same one.
  const [directBridge] = useState(() => createDirectRuntimeBridge())
  useEffect(() => lendDirectRuntime(directBridge.runtime), [directBridge])

  // biome-ignore lint/correctness/useExhaustiveDependencies: another account or route is another link.
  useEffect(() => {
    const { state, owner, deviceId, isCurrent } = link.scope
    const runtime = new DeviceLinkRuntime({
      state,
      owner,
      deviceId,
      deviceName: buildMobileDeviceName({ constantsDeviceName: deviceInfo.deviceName, platform: deviceInfo.platform }),
      appVersion: deviceInfo.appVersion,
      isScopeCurrent: isCurrent,
      getAccessToken,
      apiFetch,
      openRelaySocket: createRnWebSocket,
      createClient: (...options) => new RoutedDeviceLinkClient(...options),
      directRuntime: directBridge.runtime,
      // Passed as a function, so the runtime reads the state at the moment it asks.
      isAppActive: () => appState.get() === 'active',
      isFrontWindow: frontWindow.isFront,
      readNetwork: networkState.read,
    })
    runtime.start()
    const offAppState = appState.subscribe(() => runtime.handleAppState(appState.get()))
    // The user may have left while this code was being read.
    if (appState.get() === 'background') runtime.handleAppState('background')
    const offFront = frontWindow.subscribe(() => runtime.handleFrontWindow())
    const offNetwork = networkState.subscribe((notice) => runtime.handleNetwork(notice))
    link.connect(runtime.operations)
    // Listeners go first, so that no event reaches a runtime that has been stopped.
    return () => {
      offNetwork()
      offFront()
      offAppState()
      runtime.stop()
    }
  }, [link])

  const { accountKey, generation } = link.scope.owner
  // A new generation changes this string even when the same account signs in again.
  const owner = `${accountKey}:${generation}`
  return <DirectLinkTransport bridge={directBridge} enabled={accountKey !== ''} owner={owner} />
}
