import type { SessionRecord } from 'tamber-shared/records'
import { isTeammateTask } from '@/labels/tasks/teammate-task'
import type { RemoteSession } from '../remote-session'
import type { PendingWriteTracker } from './session-meta-writes'

/** Fields that only some of the host's answers carry: a row without them says nothing about them. */
const RUNTIME_FIELDS = [
  'companion',
  'taskTeammate',
  'agentSwitchIntent',
  'runtimeGeneration',
  'runtimeBaseline',
  'runtimeEffective',
  'runtimePending',
]

export const stampSession = (row: SessionRecord, deviceId: string, deviceName: string): RemoteSession => ({
  ...row,
  deviceLinkDeviceId: deviceId,
  deviceLinkDeviceName: deviceName,
})

export function preserveSessionRuntimeFields(row: RemoteSession, previous: RemoteSession | undefined): RemoteSession {
  if (!previous) return row
  const kept = RUNTIME_FIELDS.filter((field) => !Object.hasOwn(row, field) && previous[field] !== undefined)
  return kept.length === 0 ? row : { ...row, ...Object.fromEntries(kept.map((field) => [field, previous[field]])) }
}

/** The row with the phone's own values in every field that it is still writing. */
export function keepPendingFields(
  row: RemoteSession,
  previous: RemoteSession,
  writes: PendingWriteTracker,
): RemoteSession {
  const pending = writes.pendingFields(row.id)
  if (pending.length === 0) return row
  const kept: RemoteSession = { ...row }
  for (const field of pending) {
    writes.noteMaskedValue(row.id, field, row[field], previous[field])
    if (Object.hasOwn(previous, field)) kept[field] = previous[field]
    else delete kept[field]
  }
  return kept
}

/** What a computer lists now, and what the phone knows better or that lists leave out. */
export function mergeDeviceList(
  previous: readonly RemoteSession[],
  incoming: readonly RemoteSession[],
  writes: PendingWriteTracker,
): RemoteSession[] {
  const before = new Map(previous.map((row) => [row.id, row]))
  const listed = new Set(incoming.map((row) => row.id))
  const rows = incoming.flatMap((row) => {
    const held = before.get(row.id)
    // A removal is on its way: the host has not heard of it yet.
    if (!held) return writes.pendingFields(row.id).length > 0 ? [] : [row]
    const whole = preserveSessionRuntimeFields(row, held)
    return [
      keepPendingFields(held.pendingLocalCreation ? { ...whole, pendingLocalCreation: true } : whole, held, writes),
    ]
  })
  const isCarriedOver = (row: RemoteSession) =>
    writes.pendingFields(row.id).includes('status') ||
    ((row.source === 'side-chat' || (row.source === 'bot' && !isTeammateTask(row))) && row.status !== 'deleted')
  const missing = previous.filter((row) => !listed.has(row.id))
  const created = missing.filter((row) => row.pendingLocalCreation)
  return [...missing.filter((row) => !row.pendingLocalCreation && isCarriedOver(row)), ...created, ...rows]
}
