/*
 * Turns the stored sessions of one computer into the entries its page draws, and into an overview
 * with counts. Sessions are first narrowed to the computer, then joined with live activity,
 * schedules and project aliases, grouped into sections and finally flattened into entries. Entries
 * and overview share one index of waiting tasks, so both agree on what waits. Which lists and
 * groups stand open is state of this hook and goes when it unmounts.
 */
import { useMemo, useState } from 'react'
import { useRemoteProjectAliases } from '@/device-link/provider/remote-project-aliases'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useRemoteHomeSessions } from '@/sessions/store/use-session-store'
import { selectVisibleDeviceSessions } from '../../data/list/home-presentation'
import { useLiveIndexes } from '../../data/list/use-home-list'
import { homeSyncState } from '../../data/sync/home-sync-state'
import { summarizeRemoteSessionOverview } from '../../data/tasks/session-overview'
import { buildRemoteSessionSections, type RemoteSessionStatusFilter } from '../../data/tasks/session-sections'
import { useMinuteNow } from '../list/minute-clock'
import { buildDeviceTaskEntries } from './device-task-entries'

const toggled = (keys: readonly string[], key: string): string[] =>
  keys.includes(key) ? keys.filter((one) => one !== key) : [...keys, key]

/** A task that was not opened yet waits too, though the phone does not know for what. */
function withKnownToWait({ pendingInteractionIndex, liveActivityIndex }: ReturnType<typeof useLiveIndexes>) {
  // The later spread wins: if live activity says that a and b need interaction and the pending
  // index knows a, then a keeps its known value and b gets 1.
  const waiting = [...liveActivityIndex].filter(([, { phase }]) => phase === 'needs-interaction')
  return new Map([...waiting.map(([id]) => [id, 1] as const), ...pendingInteractionIndex])
}

/** The lines of one computer's tasks, and how many there are of each kind. */
export function useDeviceTaskList(deviceId: string, statusFilter: RemoteSessionStatusFilter) {
  const { t } = useTranslation()
  const unnamedLabel = t('session.menu.unnamedTitle')
  // The time is an input of the entries, so they are built again whenever this clock moves on,
  // even if no session changed.
  const now = useMinuteNow()
  const all = useRemoteHomeSessions()
  const sessions = useMemo(() => selectVisibleDeviceSessions(all, deviceId), [all, deviceId])
  const live = useLiveIndexes(sessions)
  const indexes = useMemo(() => ({ ...live, pendingInteractionIndex: withKnownToWait(live) }), [live])
  const scheduleIndex = useStore(homeSyncState, (state) => state.scheduleIndex)
  const projectAliases = useRemoteProjectAliases()
  const [openedLists, setOpened] = useState<readonly string[]>([])
  const [expandedAutomationGroups, setExpanded] = useState<readonly string[]>([])

  const entries = useMemo(() => {
    const names = { projectAliases, projectAliasDeviceId: deviceId, unnamedLabel }
    const sections = buildRemoteSessionSections(sessions, now, { ...indexes, ...names, scheduleIndex, statusFilter })
    // Nothing can be collapsed at the level of pins, shared tasks or projects here, so those folds
    // are fixed. Just the two lists from state vary.
    const folds = {
      ...{ openedLists: [...openedLists], expandedAutomationGroups: [...expandedAutomationGroups] },
      ...{ pinnedCollapsed: false, sharedCollapsed: false, collapsedProjectKeys: [] },
    }
    return buildDeviceTaskEntries(sections, { folds, isRunning: store.isSessionRunning, now })
  }, [
    sessions,
    indexes,
    scheduleIndex,
    projectAliases,
    deviceId,
    unnamedLabel,
    statusFilter,
    now,
    openedLists,
    expandedAutomationGroups,
  ])
  const overview = useMemo(() => {
    // The schedule index is not limited to one computer, so it is cut down to the ids at hand
    // before it is counted.
    const mine = new Set(sessions.map(({ id }) => id))
    const schedules = new Map([...scheduleIndex].filter(([sessionId]) => mine.has(sessionId)))
    return summarizeRemoteSessionOverview(sessions, indexes.pendingInteractionIndex, schedules)
  }, [sessions, indexes, scheduleIndex])
  return {
    ...{ entries, overview },
    // Opening a list has no way back, while a group flips: with a and b expanded, toggling a
    // leaves b.
    openList: (key: string) => setOpened((keys) => [...keys, key]),
    toggleGroup: (key: string) => setExpanded((keys) => toggled(keys, key)),
  }
}
