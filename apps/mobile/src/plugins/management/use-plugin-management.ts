/*
 * Creates a plugin management controller for one computer, keeps it informed about the connection
 * and returns it with its live state. One effect owns the controller's life; the later ones pass
 * on online changes, refresh it and listen for remote plugin changes. With `onlyPrompts` the
 * display comes from the shared prompt reads, which this hook also invalidates.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { PLUGIN_COLLECTION } from 'tamber-shared/plugin-records/surfaces'
import { useAuth } from '@/auth/auth-context'
import { useDeviceConnection, useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'
import { createPluginManagementClient } from './management-client'
import {
  createPluginManagementController,
  type PluginManagementController,
  type PluginManagementState,
} from './management-controller'
import { usePluginPromptReads } from './prompt-reads'
import { unfinishedOperationOf } from './unfinished-operations'

export interface PluginManagement {
  readonly state: PluginManagementState | null
  readonly controller: PluginManagementController | null
}
/**
 * Gives `useStore` something to read while there is no controller, so the hook runs on each
 * render.
 */
const NOTHING = createStore<PluginManagementState | null>(null)

/**
 * The plugins of one computer, to be changed from here. `key` tells apart who manages the same computer; `onlyPrompts`:
 * all that is wanted is which of them wait for the user.
 */
export function usePluginManagement(
  deviceId: string,
  online: boolean,
  active: boolean,
  key: string,
  onlyPrompts = false,
): PluginManagement {
  const { accountGeneration } = useAuth()
  const { invoke, subscribe, unsubscribe, onRemoteResourceChanged } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const sharedReads = usePluginPromptReads()
  const promptReads = onlyPrompts ? sharedReads : null
  const isForeground = useStore(appState) === 'active'
  const isOnline = online && active && isForeground
  const identity = JSON.stringify([deviceId, accountGeneration, key])
  const [bound, bind] = useState<{ identity: string; controller: PluginManagementController } | null>(null)
  // Lets the effect below read the current value without depending on it; otherwise each loss of
  // focus would rebuild the controller.
  const latest = useRef(isOnline)
  latest.current = isOnline

  useEffect(() => {
    if (!deviceId || (onlyPrompts && !promptReads)) return
    // Cleared on cleanup, which makes the old client's `isCurrent` false for requests still under
    // way.
    let isOwn = true
    const client = createPluginManagementClient({ invoke, deviceId, isCurrent: () => isOwn })
    const controller = createPluginManagementController(client, {
      online: latest.current,
      unfinished: unfinishedOperationOf(deviceId),
      ...(promptReads && { readDisplay: () => promptReads.read(deviceId) }),
    })
    // An operation may change which plugins wait, so each state change that carries an operation
    // id drops the shared answer.
    const stop = controller.state.subscribe(() => {
      if (controller.getState().operationId) promptReads?.invalidate(deviceId)
    })
    bind({ identity, controller })
    void controller.refresh()
    return () => {
      isOwn = false
      stop()
      controller.dispose()
      bind(null)
    }
  }, [identity, deviceId, invoke, promptReads, onlyPrompts])

  // After a change of identity, the first render still holds the old controller, because effects
  // run later. Comparing identities hides it, so nobody acts on the previous computer.
  const controller = bound?.identity === identity ? bound.controller : null
  useEffect(() => controller?.setOnline(isOnline), [controller, isOnline])
  useEffect(() => {
    // Tests `online` and not `isOnline`: going to the background only sets the controller offline
    // and does not count as a lost connection.
    if (!online) controller?.loseConnection()
  }, [controller, online])
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new connection may have missed changes
  useEffect(() => {
    if (!controller || !isOnline) return
    void controller.refresh()
    const owner = `plugin-management:${identity}`
    const stops = [
      startFocusedTopicSubscription({ deviceId, owner, subscribe, topic: SESSIONS_TOPIC, unsubscribe }),
      onRemoteResourceChanged((changed, change) => {
        if (changed !== deviceId || change.collectionId !== PLUGIN_COLLECTION) return
        // Must come before the refresh, which could otherwise be given the old shared answer.
        // Passing `change` lets the cache count it once, though the bridge reports it too.
        promptReads?.invalidate(deviceId, change)
        void controller.refresh()
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }, [
    controller,
    isOnline,
    connectionEpoch,
    deviceId,
    identity,
    promptReads,
    subscribe,
    unsubscribe,
    onRemoteResourceChanged,
  ])

  const state = useStore<PluginManagementState | null>(controller?.state ?? NOTHING)
  return useMemo(() => ({ state, controller }), [state, controller])
}
