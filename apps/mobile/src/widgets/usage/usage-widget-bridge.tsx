/*
 * Renews the widget store while the user is signed in, the device link is online and the app is in
 * front, and wipes it on sign-out or when it belongs to another account. One effect guards the
 * ownership; the other runs the refreshes, from the device list and the stored state to new
 * answers and a write stamped with the account.
 */
import { useEffect, useRef } from 'react'
import { useAuth } from '@/auth/auth-context'
import { useDeviceLink } from '@/device-link/provider/device-link-context'
import { every } from '@/lib/clock'
import { appState } from '@/platform/device/app-state'
import { refreshUsageWidgetStore } from './refresh-usage-widgets'
import {
  clearUsageWidgetState,
  readPinnedUsageWidgetDevices,
  readUsageWidgetStore,
  usageWidgetsSupported,
  writeUsageWidgetStore,
} from './usage-widget-store'

const REFRESH_PERIOD_MS = 300_000

/** Keeps the widgets on the phone's home screen at what the user's computers say. Draws nothing itself. */
export function UsageWidgetBridge() {
  return usageWidgetsSupported ? <UsageWidgets /> : null
}

function UsageWidgets() {
  const { accountGeneration, initialized, isAuthenticated, user } = useAuth()
  const { invoke, readDeviceList, status } = useDeviceLink()
  const userId = user?.id ?? ''
  // A refresh takes the newest functions from here, so that a change of theirs need not restart
  // the timer through the effect's dependencies.
  const latest = useRef({ accountGeneration, invoke, readDeviceList, userId })
  latest.current = { accountGeneration, invoke, readDeviceList, userId }

  useEffect(() => {
    if (!initialized) return
    const stored = readUsageWidgetStore()
    const isOfAnother = stored !== null && userId !== '' && stored.accountId !== userId
    if (!isAuthenticated || isOfAnother) clearUsageWidgetState()
  }, [initialized, isAuthenticated, userId])

  useEffect(() => {
    if (!isAuthenticated || status !== 'online') return
    const refresh = async () => {
      const { invoke, readDeviceList, userId } = latest.current
      const { devices } = await readDeviceList()
      if (!userId) return
      const stored = readUsageWidgetStore()
      const previous = stored?.accountId === userId ? stored : null
      const next = await refreshUsageWidgetStore(previous, devices, invoke, readPinnedUsageWidgetDevices())
      // The account may change during the awaits, and the effect's cleanup does not cancel a
      // refresh at work. Without this check the old account's data could be written over the new
      // one's.
      const isCurrent = latest.current.accountGeneration === accountGeneration && latest.current.userId === userId
      if (isCurrent) writeUsageWidgetStore({ ...next, accountId: userId })
    }
    return whileInFront(refresh)
  }, [isAuthenticated, status, accountGeneration])
  return null
}

/** At once, then every few minutes, one at a time; again at once when the app comes back. */
function whileInFront(refresh: () => Promise<void>): () => void {
  let isRunning = false
  let stopTimer = () => {}
  const run = () => {
    // A tick that falls into a slow refresh is dropped, not queued.
    if (isRunning || appState.get() !== 'active') return
    isRunning = true
    // The next one tries again.
    refresh()
      .catch(() => undefined)
      .finally(() => (isRunning = false))
  }
  const follow = () => {
    // Each change of the app's state leads here, so the old timer must go first, or two would tick
    // side by side.
    stopTimer()
    if (appState.get() !== 'active') return
    run()
    stopTimer = every(REFRESH_PERIOD_MS, run)
  }
  follow()
  const unsubscribe = appState.subscribe(follow)
  return () => {
    unsubscribe()
    stopTimer()
  }
}
