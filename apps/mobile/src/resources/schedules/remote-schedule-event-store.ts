import { useCallback, useSyncExternalStore } from 'react'
import { Listeners } from '@/lib/listeners'
import { projectScheduleEvent, type ScheduleEventProjection } from './schedule-events'
import { noteScheduleEventInIndexCache } from './schedule-index-cache'

/** How often each part of a computer's schedules has changed: whoever shows one compares, and reads it again. */
export interface RemoteScheduleEventSnapshot {
  readonly lastProjection: ScheduleEventProjection | null
  readonly version: number
  readonly runsVersion: number
  readonly scheduleListVersion: number
  readonly sessionIndexVersion: number
  readonly unreadVersion: number
  readonly unreadClearVersion: number
}

const EMPTY: RemoteScheduleEventSnapshot = {
  ...{ lastProjection: null, version: 0, runsVersion: 0, scheduleListVersion: 0 },
  ...{ sessionIndexVersion: 0, unreadVersion: 0, unreadClearVersion: 0 },
}
const snapshots = new Map<string, RemoteScheduleEventSnapshot>()
const listeners = new Listeners()
let lastMark = 0
/** Computers that went away: what is known of their running automations is old. */
let marks: ReadonlyMap<string, number> = new Map()

function changeMarks(change: (next: Map<string, number>) => void): void {
  const next = new Map(marks)
  change(next)
  marks = next
  listeners.emit()
}

/** What computers push about their schedules. Of each only this is kept: what has to be read again. */
export const remoteScheduleEventStore = {
  apply(deviceId: string, payload: unknown): void {
    const projection = projectScheduleEvent(payload)
    const { event, refresh, clearsUnread } = projection
    const { scheduleList, sessionIndex, unreadSummary } = refresh
    const hasRuns = refresh.runRefresh.mode !== 'none'
    if (!deviceId || !(hasRuns || scheduleList || sessionIndex || unreadSummary)) return
    noteScheduleEventInIndexCache(deviceId, {
      invalidate: sessionIndex || scheduleList || clearsUnread,
      sessionId: event.sessionId,
      scheduleListChanged: scheduleList,
    })
    const known = this.getSnapshot(deviceId)
    snapshots.set(deviceId, {
      lastProjection: projection,
      version: known.version + 1,
      runsVersion: known.runsVersion + Number(hasRuns),
      scheduleListVersion: known.scheduleListVersion + Number(scheduleList),
      sessionIndexVersion: known.sessionIndexVersion + Number(sessionIndex),
      unreadVersion: known.unreadVersion + Number(unreadSummary),
      unreadClearVersion: known.unreadClearVersion + Number(clearsUnread),
    })
    listeners.emit()
  },
  /** The same record until the computer says something new. */
  getSnapshot: (deviceId: string): RemoteScheduleEventSnapshot => snapshots.get(deviceId) ?? EMPTY,
  /** Grows with each time that a computer went away; the same map until then. */
  getMirrorInvalidationSnapshot: (): ReadonlyMap<string, number> => marks,
  subscribe: (listener: () => void): (() => void) => listeners.add(listener),

  clearDevice(deviceId: string): void {
    if (snapshots.delete(deviceId)) listeners.emit()
  },
  invalidateDeviceMirrors(deviceIds: readonly string[]): void {
    const stale = [...new Set(deviceIds)].filter((id) => id && (!marks.has(id) || snapshots.has(id)))
    if (stale.length === 0) return
    for (const id of stale) snapshots.delete(id)
    changeMarks((next) => {
      for (const id of stale) next.set(id, ++lastMark)
    })
  },
  clearDeviceMirrorInvalidation(deviceId: string): void {
    if (marks.has(deviceId)) changeMarks((next) => next.delete(deviceId))
  },
  clearAll(): void {
    if (snapshots.size === 0 && marks.size === 0) return
    snapshots.clear()
    changeMarks((next) => next.clear())
  },
}

export const useRemoteScheduleEventSnapshot = (deviceId: string): RemoteScheduleEventSnapshot =>
  useSyncExternalStore(
    remoteScheduleEventStore.subscribe,
    useCallback(() => remoteScheduleEventStore.getSnapshot(deviceId), [deviceId]),
  )
