/*
 * Joins the sessions, the synced devices and the home roster into the lists a share screen needs,
 * and recomputes them when a source, the query or the language changes. The query narrows tasks
 * and companions but not computers, which only have to be openable. Tasks are sorted here, while
 * companions keep the roster's order.
 */
import { useMemo } from 'react'
import { useHomeRoster } from '@/home/data/roster/home-roster'
import { homeSyncState } from '@/home/data/sync/home-sync-state'
import { getSessionListActivityAt } from '@/home/data/tasks/session-activity'
import { useTranslation } from '@/i18n/use-translation'
import { readMoment } from '@/lib/read-record'
import { useStore } from '@/lib/use-store'
import type { RemoteCollectionRow } from '@/resources/remote-collection-rows'
import { resolveRemoteText } from '@/resources/remote-text'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { useRemoteSessions } from '@/sessions/store/use-session-store'

export interface ShareTask {
  session: RemoteSession
  deviceId: string
  deviceName: string
}

/** Where a share can go, narrowed by what the user types: companions and running tasks, the latest first. */
export function useShareTargets(query: string) {
  const { language } = useTranslation()
  const sessions = useRemoteSessions()
  const { devices, syncing, failure } = useStore(homeSyncState)
  const companions = useHomeRoster()?.teammates.items
  return useMemo(() => {
    // NFKC makes full-width and plain letters equal, so "ＡＢＣ" finds "abc". Case is folded by the
    // rules of the app's language.
    const fold = (text: string) => text.normalize('NFKC').toLocaleLowerCase(language)
    const wanted = fold(query.trim())
    // The words are matched as one string, so "login studio" finds the task "Fix login" on
    // "Studio". An empty query is included in every string and filters nothing out.
    const fits = (...words: string[]) => fold(words.join(' ')).includes(wanted)
    const titleOf = (row: RemoteCollectionRow) => resolveRemoteText(row.item.display.title, language)
    const names = new Map(devices?.map(({ device }) => [device.deviceId, device.name]))
    const tasks = sessions
      .flatMap((session): ShareTask[] => {
        const { deviceLinkDeviceId: deviceId, status, source, brumeRole } = session
        // A task without a device id has no computer to send to, so it is dropped along with
        // inactive, bot and worker sessions.
        if (!deviceId || status !== 'active' || source === 'bot' || brumeRole === 'worker') return []
        return [{ session, deviceId, deviceName: names.get(deviceId) ?? session.deviceLinkDeviceName ?? '' }]
      })
      .filter(({ session, deviceName }) => fits(String(session.title ?? ''), deviceName))
      .map((task) => ({ task, at: readMoment(getSessionListActivityAt(task.session)) ?? 0 }))
      .sort((a, b) => b.at - a.at)
      .map(({ task }) => task)
    // Null devices mean that none have been read yet, which counts as loading; an empty list does
    // not.
    return {
      tasks,
      companions: (companions ?? []).filter((row) => fits(titleOf(row), row.host.deviceName)),
      computers: (devices ?? []).filter(({ canOpen }) => canOpen).map(({ device }) => device),
      isLoading: devices === null || syncing,
      hasFailed: failure !== null,
    }
  }, [sessions, devices, syncing, failure, companions, query, language])
}
