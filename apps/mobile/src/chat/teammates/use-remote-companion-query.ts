/*
 * Keeps the answer of one remote call in step with its question. Device, channel and arguments are
 * joined into a string, and a change of it, a new connection epoch or a refresh runs the effect
 * again. Answers are stored with their question, so a late or former one is not taken for the
 * current one.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import {
  useDeviceConnection,
  useDeviceLinkOperations,
  useIsDeviceWithinReach,
} from '@/device-link/provider/device-link-context'
import { every } from '@/lib/clock'
import { useStore } from '@/lib/use-store'
import { appState } from '@/platform/device/app-state'

interface QueryOptions {
  enabled?: boolean
  /** False on a screen that is not the one before the user. */
  active?: boolean
  refreshIntervalMs?: number
}
export interface CompanionQuery<Value> {
  /** The last answer; undefined before the first. */
  value: Value | undefined
  error: boolean
  cause: unknown
  online: boolean
  refresh(): void
}

/** What a channel of a computer answers, read again when something of the question changes. */
export function useRemoteCompanionQuery<Value>(
  deviceId: string,
  channel: string,
  args: readonly unknown[],
  { enabled = true, active = true, refreshIntervalMs }: QueryOptions = {},
): CompanionQuery<Value> {
  const { invoke, openLink } = useDeviceLinkOperations()
  const { connectionEpoch } = useDeviceConnection(deviceId)
  const online = useIsDeviceWithinReach(deviceId)
  const question = JSON.stringify([deviceId, channel, args])
  const [answer, setAnswer] = useState<{ question: string; value?: Value; cause?: unknown } | null>(null)
  const [asked, setAsked] = useState(0)
  // Callers may pass a new array on each render. The effect depends on the question string and
  // takes the arguments from here, so equal contents do not ask again.
  const latest = useRef(args)
  latest.current = args
  const isInFront = useStore(appState) === 'active'
  const isAsking = enabled && active && isInFront && online && deviceId !== ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: each of these asks again
  useEffect(() => {
    if (!isAsking) return
    let isOver = false
    const ask = async () => {
      await openLink(deviceId)
      return invoke<Value>(deviceId, channel, [...latest.current])
    }
    ask().then(
      (value) => isOver || setAnswer({ question, value }),
      (cause) => isOver || setAnswer((known) => ({ ...(known?.question === question && known), question, cause })),
    )
    return () => {
      isOver = true
    }
  }, [question, isAsking, connectionEpoch, asked, invoke, openLink])
  // Counting up reruns the effect, whose cleanup makes it ignore an answer still on its way.
  const refresh = useCallback(() => setAsked((count) => count + 1), [])
  useEffect(
    () => (isAsking && refreshIntervalMs ? every(refreshIntervalMs, refresh) : undefined),
    [isAsking, refreshIntervalMs, refresh],
  )
  // When the question goes from A to B, the answer to A is hidden at once and the value is
  // undefined until B has one.
  const own = answer?.question === question ? answer : null
  return { value: own?.value, error: own?.cause !== undefined, cause: own?.cause, online, refresh }
}
