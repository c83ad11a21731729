import { useMemo, useRef, useState } from 'react'
import { cutUnits } from 'tamber-shared/cut-text'
import { controllerKeysFromHost } from '@/device-link/provider/host-project-order'
import { useRemoteProjectAliases } from '@/device-link/provider/remote-project-aliases'
import { useTranslation } from '@/i18n/use-translation'
import { useStore } from '@/lib/use-store'
import type { SessionLiveActivity } from '@/sessions/store/activity/live-activities'
import { deepValueEqual } from '@/sessions/store/record-equality'
import type { RemoteSession } from '@/sessions/store/remote-session'
import { remoteSessionStore as store } from '@/sessions/store/remote-session-store'
import { useRemoteHomeSessions, useRemoteHomeStatusVersion } from '@/sessions/store/use-session-store'
import type { HomeViewPreferences } from '../preferences/home-view-preferences'
import { useHostProjectOrders } from '../projects/host-project-orders'
import { resolveDisplayedProjectOrder, resolveProjectOrderWriteScope } from '../projects/project-order-scope'
import { MAX_CACHED_HOME_TEXT_CHARS } from '../sync/cached-home-session'
import { type HomeSyncState, homeSyncState, isComputerGone } from '../sync/home-sync-state'
import type { SessionIndexes } from '../tasks/session-indexes'
import type { RemoteSessionListItem } from '../tasks/session-list-item'
import type { HomeDeviceInput } from './home-device-filters'
import { buildHomeList, createHomeListMemory, type HomeList } from './home-list'
import type { OwnedSharedTask } from './shared-group'

export interface HomeListOptions {
  preferences: HomeViewPreferences
  selectedDeviceId: string | null
  searchQuery?: string
  sharedTasks?: readonly OwnedSharedTask[]
  teammateKey?: (item: RemoteSessionListItem) => string | null | undefined
  viewedSessionId?: string | null
  /** Moves on once a minute, and the ages in the list with it. */
  now: number
}

/** The home's list as the tasks, the computers and the user's preferences are now. */
export function useHomeList(options: HomeListOptions): HomeList {
  const { preferences, selectedDeviceId: preferredDeviceId, searchQuery, sharedTasks, teammateKey, now } = options
  const unnamedLabel = useTranslation().t('session.menu.unnamedTitle')
  const sessions = useRemoteHomeSessions()
  const projectAliases = useRemoteProjectAliases()
  const scheduleIndex = useStore(homeSyncState, (state) => state.scheduleIndex)
  const devices = useStore(homeSyncState, toDeviceInputs, deepValueEqual)
  const isGone = useStore(
    homeSyncState,
    (state) => preferredDeviceId !== null && isComputerGone(state, preferredDeviceId),
  )
  const selectedDeviceId = isGone ? null : preferredDeviceId
  const order = useDisplayedProjectOrder(preferences, selectedDeviceId)
  const indexes = useLiveIndexes(sessions)
  // The other orders do not ask what the user looks at.
  const viewedSessionId = preferences.sortBy === 'priority' ? options.viewedSessionId : null
  const [memory] = useState(createHomeListMemory)
  return useMemo(() => {
    const view = { ...preferences, ...order }
    const { statusFilter } = preferences
    const scope = { devices, selectedDeviceId, searchQuery, statusFilter, projectAliases, scheduleIndex, unnamedLabel }
    return buildHomeList(
      { sessions, view, sharedTasks, teammateKey, viewedSessionId, now, ...scope, ...indexes },
      memory,
    )
  }, [
    sessions,
    devices,
    selectedDeviceId,
    searchQuery,
    projectAliases,
    scheduleIndex,
    unnamedLabel,
    sharedTasks,
    teammateKey,
    viewedSessionId,
    now,
    indexes,
    preferences,
    order,
    memory,
  ])
}

/** Without the times at which computers were last seen: they change all the time, and no row shows them. */
const toDeviceInputs = ({ devices }: HomeSyncState): HomeDeviceInput[] =>
  (devices ?? []).map(({ device, canOpen, state, statusLabel }) => ({
    ...{ deviceId: device.deviceId, name: device.name },
    ...{ canOpen, state, statusLabel },
  }))

/** One computer's projects stand as that computer orders them, those of several as this phone does. */
export function useDisplayedProjectOrder(
  { projectOrder, manualProjectOrder }: Pick<HomeViewPreferences, 'projectOrder' | 'manualProjectOrder'>,
  selectedDeviceId: string | null,
) {
  const snapshot = useHostProjectOrders().get(selectedDeviceId ?? '')
  return useMemo(() => {
    const scope = resolveProjectOrderWriteScope(selectedDeviceId ? [selectedDeviceId] : 'all')
    const hostKeys = selectedDeviceId && snapshot ? controllerKeysFromHost(selectedDeviceId, snapshot) : []
    return resolveDisplayedProjectOrder(scope, snapshot, { projectOrder, manualProjectOrder }, hostKeys)
  }, [selectedDeviceId, snapshot, projectOrder, manualProjectOrder])
}

/** What the sessions do and wait for, read again when any of it has changed. */
export function useLiveIndexes(sessions: readonly RemoteSession[]) {
  const version = useRemoteHomeStatusVersion()
  const last = useRef<Pick<SessionIndexes, 'pendingInteractionIndex' | 'liveActivityIndex' | 'messagePreviewIndex'>>({})
  // biome-ignore lint/correctness/useExhaustiveDependencies: the version stands for what the store answers
  return useMemo(() => {
    const pendingInteractionIndex = new Map<string, number>()
    const liveActivityIndex = new Map<string, SessionLiveActivity>()
    const messagePreviewIndex = new Map<string, string>()
    const runningSessionIds = new Set<string>()
    for (const session of sessions) {
      const { id } = session
      const pending = store.getPendingInteractions(id).length
      const activity = store.getSessionLiveActivity(id)
      if (pending > 0) pendingInteractionIndex.set(id, pending)
      if (activity) liveActivityIndex.set(id, activity)
      if (store.isSessionRunning(id)) runningSessionIds.add(id)
      // The phone may have heard more than the computer has written into its list.
      const preview = store.getMessages(id).length > 0 && store.getSessionListMessagePreview(id, session)
      if (preview) messagePreviewIndex.set(id, cutUnits(preview, MAX_CACHED_HOME_TEXT_CHARS))
    }
    // The same index while nothing in it changed: lists compare by that.
    const indexes = {
      pendingInteractionIndex: keepEqual(pendingInteractionIndex, last.current.pendingInteractionIndex),
      liveActivityIndex: keepEqual(liveActivityIndex, last.current.liveActivityIndex),
      messagePreviewIndex: keepEqual(messagePreviewIndex, last.current.messagePreviewIndex),
    }
    last.current = indexes
    return { ...indexes, runningSessionIds }
  }, [sessions, version])
}

const keepEqual = <Value>(next: ReadonlyMap<string, Value>, last: ReadonlyMap<string, Value> | undefined) =>
  last?.size === next.size && [...next].every(([key, value]) => last.get(key) === value) ? last : next
