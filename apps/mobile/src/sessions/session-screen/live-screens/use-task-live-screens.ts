/*
 * Polls a computer for the live screens that belong to one task. It first asks whether the
 * computer offers them, then reads the list, and plans the next round only after the current one
 * has ended, so rounds do not overlap.
 */
import { useEffect, useState } from 'react'
import { type LiveScreen, taskLiveScreens } from 'tamber-shared/remote-desktop/live-screens'
import { REMOTE_DESKTOP_CHANNEL } from 'tamber-shared/remote-desktop/protocol'
import { useDeviceConnection, useLatestDeviceLink } from '@/device-link/provider/device-link-context'
import { asRecord } from '@/lib/read-record'

const REFRESH_MS = 15_000
/**
 * One shared empty array, so that finding nothing again does not hand callers a new value and run
 * their effects.
 */
const NONE: LiveScreen[] = []

/** The device screens that plugins on the computer show for this task, as long as the task is looked at. */
export function useTaskLiveScreens(deviceId: string, sessionId: string, enabled: boolean): LiveScreen[] {
  const getLink = useLatestDeviceLink()
  const isOnline = useDeviceConnection(deviceId).status === 'online'
  const key = `${deviceId}:${sessionId}`
  const [known, setKnown] = useState({ key: '', screens: NONE })
  useEffect(() => {
    if (!enabled || !isOnline || !deviceId || !sessionId) return
    let isCurrent = true
    // null means not yet asked. A clear answer is kept for the life of this effect, so only the
    // first round asks for the capabilities.
    let offers: boolean | null = null
    let timer: ReturnType<typeof setTimeout>
    const ask = (op: 'capabilities' | 'screens') => getLink().invoke(deviceId, REMOTE_DESKTOP_CHANNEL, [{ op }])
    const refresh = async () => {
      let screens = NONE
      try {
        if (offers === null) {
          const answer = asRecord(await ask('capabilities'))
          offers = answer?.version === 1 && answer.enabled === true && answer.liveScreens === true
        }
        if (offers && isCurrent) screens = taskLiveScreens(await ask('screens'), sessionId)
      } catch {
        // After a failure the capabilities are asked for again in the next round, and this round
        // reports no screens.
        offers = null
      }
      // The task may have changed or the view gone during the wait; then nothing is stored and no
      // new timer starts.
      if (!isCurrent) return
      const next = { key, screens }
      // Keeping the old object for equal content spares a render every 15 seconds.
      setKnown((last) => (JSON.stringify(last) === JSON.stringify(next) ? last : next))
      timer = setTimeout(() => void refresh(), REFRESH_MS)
    }
    void refresh()
    return () => {
      isCurrent = false
      clearTimeout(timer)
    }
  }, [enabled, isOnline, deviceId, sessionId, key, getLink])
  // The key check hides the screens of the previous task in the time before the first answer for
  // the new one.
  return enabled && isOnline && known.key === key ? known.screens : NONE
}
