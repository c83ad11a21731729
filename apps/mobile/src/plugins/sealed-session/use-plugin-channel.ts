/*
 * Runs one conversation at a time between a component and a computer's plugin channel. `run` takes
 * a number from a shared count, notes the connection's epoch and opens a session whose requests
 * are checked just before they go out. Nothing interrupts the caller's work, so it has to call
 * `assertCurrent` after its own waits; a newer run or an unmount changes the count and makes that
 * call throw.
 */
import { useIsFocused } from 'expo-router'
import { useEffect, useMemo, useRef } from 'react'
import { PLUGIN_OAUTH_CHANNEL, type PluginOauthAction } from 'tamber-shared/plugin-channel/records'
import { useAuth } from '@/auth/auth-context'
import { getMobileAuthOwner, isMobileAuthOwnerCurrent } from '@/auth/auth-owner'
import { useDeviceLinkOperations } from '@/device-link/provider/device-link-context'
import { sleep } from '@/lib/clock'
import { CodedError } from '@/lib/coded-error'
import { appState } from '@/platform/device/app-state'
import { openMobilePluginOauthSession, type PluginOauthSession } from './plugin-oauth-session'

const unavailable = () => new CodedError('OAUTH_BRIDGE_UNAVAILABLE')
const isForeground = () => appState.get() === 'active'
const PAUSE_MS = 600

export interface PluginChannelRun {
  session: PluginOauthSession
  assertCurrent(): void
  /** Resolves once the app is before the user and the computer in reach. */
  pause(): Promise<void>
}
interface RunOptions {
  wispId: string
  action: PluginOauthAction
  /** A sign-in leads into the browser, and the connection ends behind it: the run goes on with the next one. */
  outlivesConnection?: boolean
}

/** Runs one conversation with a computer's plugins at a time, for as long as its component is there. */
export function usePluginChannel(deviceId: string) {
  const { deviceId: phoneId } = useAuth()
  const { invoke, getConnectionState } = useDeviceLinkOperations()
  const isFocused = useIsFocused()
  // The memoised `run` outlives single renders, so it reads focus and phone id here and not from a
  // closure that would go stale.
  const latest = useRef({ isFocused, phoneId })
  latest.current = { isFocused, phoneId }
  const runs = useRef({ count: 0, isMounted: true })
  useEffect(() => {
    const state = runs.current
    state.isMounted = true
    return () => {
      state.isMounted = false
      // Retires a run in flight for good: if the effect runs again and sets `isMounted` back to
      // true, the old number still doesn't match.
      state.count += 1
    }
  }, [])

  return useMemo(() => {
    const owner = getMobileAuthOwner()
    return {
      /** False once nobody waits for what the run brings. */
      isWanted: () => runs.current.isMounted && isMobileAuthOwnerCurrent(owner),
      async run<Result>(options: RunOptions, work: (run: PluginChannelRun) => Promise<Result>): Promise<Result> {
        const peer = latest.current.phoneId
        if (!peer || !latest.current.isFocused || !isForeground()) throw unavailable()
        const state = runs.current
        state.count += 1
        const own = state.count
        const epoch = getConnectionState(deviceId).connectionEpoch
        const assertOwner = () => {
          const isSameConnection = getConnectionState(deviceId).connectionEpoch === epoch
          // With epoch 4 at the start and 5 now, the run fails unless `outlivesConnection` is set.
          // A changed owner fails it either way.
          if (!isMobileAuthOwnerCurrent(owner) || !(isSameConnection || options.outlivesConnection)) throw unavailable()
        }
        const assertCurrent = () => {
          assertOwner()
          if (!state.isMounted || state.count !== own || !latest.current.isFocused) throw unavailable()
        }
        const pause = async () => {
          do {
            // The sleep comes first, so a pause lasts at least one interval. The check after it
            // lets a retired run leave by throwing, where it would otherwise wait on for a
            // connection.
            await sleep(PAUSE_MS)
            assertCurrent()
          } while (!isForeground() || getConnectionState(deviceId).status !== 'online')
        }
        const session = await openMobilePluginOauthSession({
          ...{ deviceId, peer, owner, assertCurrent, wispId: options.wispId, action: options.action },
          invoke: (request, isCancel) =>
            invoke(deviceId, PLUGIN_OAUTH_CHANNEL, [request], {
              preSend() {
                // A cancel must still get out after the run was superseded, unmounted or lost
                // focus, so it skips those checks.
                if (isCancel) return assertOwner()
                assertCurrent()
                if (!isForeground()) throw unavailable()
              },
            }),
        })
        try {
          return await work({ session, assertCurrent, pause })
        } finally {
          session.dispose()
        }
      },
    }
  }, [deviceId, invoke, getConnectionState])
}
