import type { DeviceListItem } from '@/device-link/devices/device-list-items'
import type { HomeDeviceSyncError } from '@/device-link/notice/connection-feedback'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import type { SessionScheduleIndex } from '@/resources/schedules/session-schedule-index'

export type HomeDeviceSyncStatus = 'syncing' | 'idle' | 'failed'

/** What the home knows of the account's computers beside their tasks. */
export interface HomeSyncState {
  /** Null until the directory has answered once. */
  devices: readonly DeviceListItem[] | null
  /** The directory has answered by itself, not from a copy: a computer that it lacks is gone. */
  directoryIsFresh: boolean
  deviceStatuses: ReadonlyMap<string, HomeDeviceSyncStatus>
  syncing: boolean
  /** The directory's failure as a text, or those of single computers. */
  failure: string | readonly HomeDeviceSyncError[] | null
  lastSyncedAt: number | null
  scheduleIndex: SessionScheduleIndex
}

export const INITIAL_HOME_SYNC_STATE: HomeSyncState = {
  devices: null,
  directoryIsFresh: false,
  deviceStatuses: new Map(),
  syncing: false,
  failure: null,
  lastSyncedAt: null,
  scheduleIndex: new Map(),
}

/** A computer that was taken off the account, or belongs to another one: the home can't stay narrowed to it. */
export const isComputerGone = (
  { devices, directoryIsFresh }: Pick<HomeSyncState, 'devices' | 'directoryIsFresh'>,
  deviceId: string,
): boolean => directoryIsFresh && devices !== null && !devices.some(({ device }) => device.deviceId === deviceId)

/** Null while nobody knows them: before the directory's first answer, and once the last one is too old to go by. */
export const knownComputers = ({
  devices,
  directoryIsFresh,
}: Pick<HomeSyncState, 'devices' | 'directoryIsFresh'>): readonly DeviceListItem[] | null =>
  devices?.length === 0 && !directoryIsFresh ? null : devices

export const homeSyncState = createStore(INITIAL_HOME_SYNC_STATE)
export const useHomeSyncState = (): HomeSyncState => useStore(homeSyncState)
