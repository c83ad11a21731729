import { SESSION_LIST_LIMIT } from 'tamber-shared/channels'
import type { SessionRecord } from 'tamber-shared/records'
import { isAccessRevokedError } from '@/device-link/provider/access-revocation'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'
import { withTransientRemoteRetry } from '@/device-link/provider/transient-retry'
import { CodedError, errorCode } from '@/lib/coded-error'
import { readFitting } from '@/lib/read-record'
import { formatRemoteError } from '@/lib/remote-error'
import { readSession } from '@/sessions/store/read-session'
import type { RemoteSession } from '@/sessions/store/remote-session'
import type { RemoteSessionStore } from '@/sessions/store/remote-session-store'
import type { HomeStatusFilter } from '../list/home-presentation'

export interface DeviceListRead {
  link: Pick<DeviceLinkContextValue, 'invoke'>
  store: RemoteSessionStore
  deviceId: string
  deviceName: string
  status: HomeStatusFilter
  isCurrent: () => boolean
}
/** "outdated": something changed the list while it was read, and it must be read again. */
export type DeviceListOutcome = 'superseded' | 'outdated' | { sessionIds: string[]; boundedListEpoch: number | null }

export const isDeviceOfflineError = (error: unknown): boolean =>
  (errorCode(error) ?? '') === 'DEVICE_OFFLINE' || formatRemoteError(error).includes('[DEVICE_OFFLINE]')

/** Reads a computer's tasks and what they are doing, and shows both at once. */
export async function readDeviceLists(read: DeviceListRead): Promise<DeviceListOutcome> {
  const { store, deviceId, deviceName, isCurrent } = read
  const [{ rows, isCutOff, held, listEpoch }, { snapshot, activeEpoch }] = await Promise.all([
    withTransientRemoteRetry(() => readSessions(read)),
    withTransientRemoteRetry(() => readActive(read)),
  ])
  if (!isCurrent()) return 'superseded'
  // A task archived meanwhile must not come back with the older list.
  if (!store.isDeviceSessionListMutationEpochCurrent(deviceId, listEpoch)) return 'outdated'
  const sessions = withNews(rows, held, heldRows(read))
  store.batch(() => {
    store.setDeviceSessions(deviceId, deviceName, sessions)
    if (snapshot) store.setActiveSessionSnapshots(deviceId, snapshot, activeEpoch)
  })
  return {
    sessionIds: sessions.map(({ id }) => id),
    boundedListEpoch: isCutOff ? store.captureDeviceSessionListMutationEpoch(deviceId) : null,
  }
}

async function readSessions(read: DeviceListRead) {
  const { link, store, deviceId, status } = read
  const listEpoch = store.captureDeviceSessionListMutationEpoch(deviceId)
  const args = [SESSION_LIST_LIMIT, status, { includePinned: true, fresh: true }]
  const answer = await link.invoke<unknown[]>(deviceId, 'local-db:sessions:list', args)
  // Taken for an empty list, it would take all of the computer's tasks away.
  if (!Array.isArray(answer)) throw new CodedError('INVALID_RESPONSE', 'session list is no list')
  const isCutOff = answer.length >= SESSION_LIST_LIMIT
  return { rows: readFitting(answer, readSession), isCutOff, held: heldRows(read), listEpoch }
}

type HeldRows = ReadonlyMap<string, RemoteSession>
const heldRows = ({ store, deviceId }: DeviceListRead): HeldRows =>
  new Map(
    store.getSessions().flatMap((session) => (session.deviceLinkDeviceId === deviceId ? [[session.id, session]] : [])),
  )

/** The list waits until it is known what the tasks are doing: what changed since it came is newer than the list. */
function withNews(listed: readonly SessionRecord[], before: HeldRows, now: HeldRows): SessionRecord[] {
  const known = new Set(listed.map(({ id }) => id))
  // What the phone remembers of an earlier run may come only now, and is older than the list.
  const created = [...now.values()].filter(({ id, cacheSeeded }) => !cacheSeeded && !before.has(id) && !known.has(id))
  const rows = listed.map((row) => {
    const [last, held] = [before.get(row.id), now.get(row.id)]
    if (!last || !held || last === held) return row
    return { ...row, ...Object.fromEntries(Object.entries(held).filter(([name, value]) => value !== last[name])) }
  })
  return [...created, ...rows]
}

/** Older hosts do not know the call; their tasks show all the same. */
async function readActive({ link, store, deviceId }: DeviceListRead) {
  const activeEpoch = store.captureActiveSessionSnapshotEpoch()
  try {
    const snapshot = await link.invoke(deviceId, 'tamber:list-active', [{ summary: true, snapshotVersion: 2 }])
    return { snapshot, activeEpoch }
  } catch (error) {
    const isLost =
      isAccessRevokedError(error) || isDeviceOfflineError(error) || formatRemoteError(error).includes('REMOTE_DISABLED')
    if (isLost) throw error
    return { snapshot: null, activeEpoch }
  }
}
