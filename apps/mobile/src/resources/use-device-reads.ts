import { useCallback, useEffect, useRef } from 'react'
import { SESSIONS_TOPIC } from 'tamber-shared/event-topics'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { startFocusedTopicSubscription } from '@/device-link/remote-sync/focused-topic'
import { createFollowedReads } from '@/device-link/remote-sync/followed-reads'
import type { RemoteSyncRun } from '@/device-link/remote-sync/sync-coordinator'
import { useFocusEffect } from '@/ui/navigation/use-focus-effect'
import { whileInForeground } from './while-in-foreground'

type ResourceChange = Parameters<Parameters<DeviceLinkContextValue['onRemoteResourceChanged']>[0]>[1]

interface DeviceReads {
  deviceId: string
  /** Another one begins anew; empty, nothing is read. */
  binding: string
  /** Which news of the computer are a reason to read again. */
  concerns: (change: ResourceChange) => boolean
  /** Failures that heal are tried again. */
  read: (run: RemoteSyncRun) => Promise<void>
  /** Nobody looks any more, or the computer is away: what was read may be old. */
  onPause?: () => void
}

/** Changes that come in one breath are read once. */
const BREATH_MS = 300

/** Reads something of a computer for as long as its screen is before the user, and again after each change. */
export function useDeviceReads(options: DeviceReads): { readAgain: (delayMs?: number) => void } {
  const { deviceId, binding } = options
  const link = useDeviceLink(deviceId)
  const { status, connectionEpoch, subscribe, unsubscribe, onRemoteResourceChanged } = link
  const latest = useRef(options)
  useEffect(() => {
    latest.current = options
  })
  const ask = useRef<(delayMs: number) => void>(undefined)
  const isOnline = binding !== '' && deviceId !== '' && status === 'online'
  useFocusEffect(
    // biome-ignore lint/correctness/useExhaustiveDependencies: each binding and each connection begin anew
    useCallback(() => {
      if (!isOnline) return undefined
      let timer: ReturnType<typeof setTimeout> | undefined
      let dueAt = Number.POSITIVE_INFINITY
      const reads = createFollowedReads(
        async (run) => {
          const failures: unknown[] = []
          await latest.current.read(run).catch((failure) => failures.push(failure))
          if (!run.isStale()) reads.settle(failures)
        },
        () => true,
      )
      const forgetDue = () => {
        clearTimeout(timer)
        dueAt = Number.POSITIVE_INFINITY
      }
      /** The sooner one counts: a computer that never stops changing is read all the same. */
      const readSoon = (delayMs: number) => {
        const at = performance.now() + delayMs
        if (at >= dueAt) return
        forgetDue()
        dueAt = at
        timer = setTimeout(() => {
          forgetDue()
          void reads.request('changed')
        }, delayMs)
      }
      ask.current = readSoon
      const stops = [
        whileInForeground(() => {
          const stop = reads.follow()
          void reads.request('changed')
          return () => {
            forgetDue()
            stop()
            latest.current.onPause?.()
          }
        }),
        onRemoteResourceChanged((from, change) => {
          if (from === deviceId && latest.current.concerns(change)) readSoon(BREATH_MS)
        }),
        startFocusedTopicSubscription({
          ...{ deviceId, owner: `resource:${binding}`, topic: SESSIONS_TOPIC },
          ...{ subscribe, unsubscribe },
        }),
      ]
      return () => {
        if (ask.current === readSoon) ask.current = undefined
        for (const stop of stops) stop()
      }
    }, [isOnline, deviceId, binding, connectionEpoch, subscribe, unsubscribe, onRemoteResourceChanged]),
  )
  // A computer that was away tells nobody what has changed meanwhile.
  const listening = link.getSubscriptionIdentity(deviceId, [SESSIONS_TOPIC])
  const heardSince = useRef(listening)
  useEffect(() => {
    if (listening === null || listening === heardSince.current) return
    if (heardSince.current !== null) ask.current?.(BREATH_MS)
    heardSince.current = listening
  }, [listening])
  return { readAgain: useCallback((delayMs = 0) => ask.current?.(delayMs), []) }
}
