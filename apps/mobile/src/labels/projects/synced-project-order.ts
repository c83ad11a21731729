import { isChannelRefused, remoteErrorCode } from 'tamber-shared/remote-errors'
import { asRecord, readInteger } from '@/lib/read-record'
import { hostLocalProjectKeysOnly } from './project-order-keys'

export const SIDEBAR_GET_PROJECT_ORDER_CHANNEL = 'sidebar-settings:get-project-order'
export const SIDEBAR_APPLY_PROJECT_ORDER_CHANNEL = 'sidebar-settings:apply-project-order'
export const SIDEBAR_PROJECT_ORDER_CHANGED_CHANNEL = 'sidebar-settings:project-order-changed'

/** Whose data a host holds; a higher generation of the same owner is newer. */
export interface SyncedProjectOrderOwnerStamp {
  dataOwnerId: string | null
  ownerGeneration: number
}
export type SyncedProjectOrderMode = 'activity' | 'custom'
export interface SyncedProjectOrderSnapshot {
  /** The host holds an order of its own. */
  authoritative: boolean
  /** The host can serve its order. */
  available: boolean
  manualProjectOrder: string[]
  projectOrder: SyncedProjectOrderMode
  ownerStamp?: SyncedProjectOrderOwnerStamp
}

export const UNAVAILABLE_PROJECT_ORDER_SNAPSHOT: SyncedProjectOrderSnapshot = {
  authoritative: false,
  available: false,
  manualProjectOrder: [],
  projectOrder: 'activity',
}

export function parseSyncedProjectOrderMode(value: unknown): SyncedProjectOrderMode {
  return value === 'custom' ? 'custom' : 'activity'
}

export function parseSyncedProjectOrderOwnerStamp(value: unknown): SyncedProjectOrderOwnerStamp | undefined {
  const { dataOwnerId, ownerGeneration } = asRecord(value) ?? {}
  const generation = readInteger(ownerGeneration, 0)
  const isOwner = dataOwnerId === null || typeof dataOwnerId === 'string'
  return isOwner && generation !== null ? { dataOwnerId, ownerGeneration: generation } : undefined
}

export function parseSyncedProjectOrderSnapshot(value: unknown): SyncedProjectOrderSnapshot {
  const record = asRecord(value) ?? {}
  const ownerStamp = parseSyncedProjectOrderOwnerStamp(record.ownerStamp) ?? parseSyncedProjectOrderOwnerStamp(record)
  return {
    authoritative: record.authoritative === true,
    available: record.available !== false,
    manualProjectOrder: hostLocalProjectKeysOnly(record.manualProjectOrder),
    projectOrder: parseSyncedProjectOrderMode(record.projectOrder),
    ...(ownerStamp && { ownerStamp }),
  }
}

/** An older host, or one with remote control switched off: the phone's own order applies. */
export const isHostProjectOrderChannelMissing = (error: unknown): boolean =>
  isChannelRefused(error) || ['REMOTE_DISABLED', 'DEVICE_LINK_REMOTE_DISABLED'].includes(remoteErrorCode(error) ?? '')

export interface ProjectOrderPush {
  /** The data owner of the signed-in account. */
  controllerDataOwnerId: string | null
  /** Whether the push named an owner at all; `incoming` is undefined when what it named makes no sense. */
  incomingPresent: boolean
  incoming?: SyncedProjectOrderOwnerStamp
  previous?: SyncedProjectOrderOwnerStamp
  seenStampFromDevice: boolean
}
/** Keeps out the order of another account and an order that is older than the one held. */
export function shouldAcceptHostProjectOrderPush(push: ProjectOrderPush): boolean {
  const { controllerDataOwnerId, incomingPresent, incoming, previous, seenStampFromDevice } = push
  if (!controllerDataOwnerId) return false
  if (!incomingPresent) return !seenStampFromDevice
  if (incoming?.dataOwnerId !== controllerDataOwnerId) return false
  return previous?.dataOwnerId !== incoming.dataOwnerId || previous.ownerGeneration <= incoming.ownerGeneration
}
