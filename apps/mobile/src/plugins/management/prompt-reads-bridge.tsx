/*
 * Builds one cache of prompt reads for each sign-in and publishes it through the
 * `pluginPromptReads` store. Its effects drop the cached answers when the link, presence, revoked
 * devices or app state change, and drop a single computer's answer when that computer reports a
 * change in its plugin collection. When the cache is replaced or the component unmounts, the store
 * goes back to null.
 */
import { useEffect, useMemo } from 'react'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { PLUGIN_COLLECTION } from 'tamber-shared/plugin-records/surfaces'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink, useLatestDeviceLink } from '@/device-link/provider/device-link-context'
import { useRevokedDevices } from '@/device-link/provider/device-status-hooks'
import { appState } from '@/platform/device/app-state'
import { createPluginPromptReads, pluginPromptReads } from './prompt-reads'

/** Keeps the shared answers honest: whatever may have changed them drops them. */
export function PluginPromptReadsBridge(): null {
  const { accountGeneration } = useAuth()
  const { invoke, connectionEpoch, presenceVersion, status, onRemoteResourceChanged } = useDeviceLink()
  const latest = useLatestDeviceLink()
  const revoked = useRevokedDevices()
  // biome-ignore lint/correctness/useExhaustiveDependencies: each sign-in begins anew
  const reads = useMemo(
    () =>
      createPluginPromptReads({
        invoke,
        // Asked through `latest()` at each call, so a read under way sees the link as it is now,
        // not as it was when the cache was built.
        isCurrent: () => latest().status === 'online',
        subscriptionOf: (deviceId) => latest().getSubscriptionIdentity(deviceId, [SESSIONS_TOPIC]),
      }),
    [invoke, accountGeneration, latest],
  )
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these may have changed an answer
  useEffect(() => reads.invalidate(), [reads, connectionEpoch, presenceVersion, status, revoked])
  useEffect(() => {
    pluginPromptReads.set(reads)
    const stops = [
      appState.subscribe(() => reads.invalidate()),
      onRemoteResourceChanged((deviceId, change) => {
        if (change.collectionId === PLUGIN_COLLECTION) reads.invalidate(deviceId, change)
      }),
    ]
    return () => {
      for (const stop of stops) stop()
      // Emptying the old cache makes a read still under way fail its ownership check.
      reads.invalidate()
      pluginPromptReads.set(null)
    }
  }, [reads, onRemoteResourceChanged])
  return null
}
