import type { SessionRecord } from 'tamber-shared/records'
import { isZephynMakeSource, ZEPHYN_MAKE_ENABLED } from '@/labels/tasks/make-feature'
import { isTeammateTask } from '@/labels/tasks/teammate-task'
import { sameElementRefs, shallowRecordEqual } from './record-equality'

/** A session as its computer lists it, with what the phone knows beside it. */
export interface RemoteSession extends SessionRecord {
  deviceLinkDeviceId?: string
  deviceLinkDeviceName?: string
  /** The computer to which it belongs, which may have listed it under an older id. */
  canonicalDeviceId?: string
  /** The phone created it and the host may not list it yet. */
  pendingLocalCreation?: boolean
  /** From the list that was kept of an earlier run. */
  cacheSeeded?: boolean
}

/** One computer's sessions, in its own order. */
export interface DeviceSessionList {
  readonly deviceId: string
  readonly deviceName: string
  readonly sessions: readonly RemoteSession[]
}

export const remoteSessionEqual = (a: RemoteSession, b: RemoteSession): boolean => shallowRecordEqual(a, b)

export function remoteSessionListsEqual(a: readonly RemoteSession[], b: readonly RemoteSession[]): boolean {
  return (
    sameElementRefs(a, b) ||
    (a.length === b.length && a.every((row, at) => remoteSessionEqual(row, b[at] as RemoteSession)))
  )
}

/** Conversations that stand behind others are reached through those, not through the lists. */
export function isListedSource(session: RemoteSession): boolean {
  if (session.source === 'side-chat') return false
  if (session.source === 'bot' && !isTeammateTask(session)) return false
  return ZEPHYN_MAKE_ENABLED || !isZephynMakeSource(session.source)
}

/** Totals change with every answer; rows of the home list do without them. */
export const USAGE_FIELDS = ['totalMoney', 'totalCostUsd', 'totalTokenUsage'] as const
