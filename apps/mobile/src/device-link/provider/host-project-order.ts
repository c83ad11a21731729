import { remapControllerOrderToHost, remapHostOrderToController } from '@/labels/projects/project-order-keys'
import {
  isHostProjectOrderChannelMissing,
  parseSyncedProjectOrderOwnerStamp,
  parseSyncedProjectOrderSnapshot,
  SIDEBAR_APPLY_PROJECT_ORDER_CHANNEL,
  SIDEBAR_GET_PROJECT_ORDER_CHANNEL,
  type SyncedProjectOrderMode,
  type SyncedProjectOrderOwnerStamp,
  type SyncedProjectOrderSnapshot,
  shouldAcceptHostProjectOrderPush,
} from '@/labels/projects/synced-project-order'
import { Listeners } from '@/lib/listeners'
import type { DeviceInvoke } from './device-link-types'

/** "unavailable": the host keeps no order for phones. "transient": nothing is known, ask again later. */
export type HostProjectOrderResult =
  { kind: 'ok'; snapshot: SyncedProjectOrderSnapshot } | { kind: 'unavailable' } | { kind: 'transient' }

export interface HostProjectOrderChange {
  /** Of the snapshot that the user changed: the host refuses a change to somebody else's order. */
  ownerStamp?: SyncedProjectOrderOwnerStamp
  manualProjectOrder: string[]
  knownHostKeys?: string[]
  projectOrder: SyncedProjectOrderMode
}

export interface ProjectOrderPushOptions {
  controllerDataOwnerId: string | null
  ownerStamp?: unknown
  ownerStampPresent?: boolean
}

/** The newest owner of each computer's data since its link was opened. */
const lastStamps = new Map<string, SyncedProjectOrderOwnerStamp>()
const changes = new Listeners<[deviceId: string, snapshot: SyncedProjectOrderSnapshot]>()

export function fetchHostProjectOrder(invoke: DeviceInvoke, deviceId: string): Promise<HostProjectOrderResult> {
  return readSnapshot(() => invoke(deviceId, SIDEBAR_GET_PROJECT_ORDER_CHANNEL, []))
}

export async function applyHostProjectOrder(
  invoke: DeviceInvoke,
  deviceId: string,
  change: HostProjectOrderChange,
): Promise<HostProjectOrderResult> {
  const { ownerStamp, manualProjectOrder, knownHostKeys, projectOrder } = change
  if (!ownerStamp) return { kind: 'transient' }
  const { dataOwnerId, ownerGeneration } = ownerStamp
  const hostKeys = remapControllerOrderToHost(deviceId, manualProjectOrder, knownHostKeys)
  const request = { dataOwnerId, ownerGeneration, manualProjectOrder: hostKeys, projectOrder }
  return readSnapshot(() => invoke(deviceId, SIDEBAR_APPLY_PROJECT_ORDER_CHANNEL, [request]))
}

async function readSnapshot(ask: () => Promise<unknown>): Promise<HostProjectOrderResult> {
  try {
    return { kind: 'ok', snapshot: parseSyncedProjectOrderSnapshot(await ask()) }
  } catch (error) {
    return { kind: isProjectOrderUnavailable(error) ? 'unavailable' : 'transient' }
  }
}

export const isProjectOrderUnavailable = isHostProjectOrderChannelMissing

/** The host's manual order in the phone's keys; empty while the host orders by activity. */
export function controllerKeysFromHost(deviceId: string, snapshot: SyncedProjectOrderSnapshot): string[] {
  const isManual = snapshot.authoritative && snapshot.projectOrder === 'custom'
  return isManual ? remapHostOrderToController(deviceId, snapshot.manualProjectOrder) : []
}

/** False for the order of another account, or one older than what the computer sent before. */
export function applyRemoteProjectOrderPush(
  deviceId: string,
  payload: unknown,
  options: ProjectOrderPushOptions,
): boolean {
  const incoming = parseSyncedProjectOrderOwnerStamp(options.ownerStamp)
  const isAccepted = shouldAcceptHostProjectOrderPush({
    controllerDataOwnerId: options.controllerDataOwnerId,
    incomingPresent: options.ownerStampPresent ?? Object.hasOwn(options, 'ownerStamp'),
    incoming,
    previous: lastStamps.get(deviceId),
    seenStampFromDevice: lastStamps.has(deviceId),
  })
  if (!isAccepted) return false
  rememberRemoteProjectOrderStamp(deviceId, incoming)
  const snapshot = parseSyncedProjectOrderSnapshot(payload)
  // Some hosts name the owner beside the order only. Without it the user could change the order no more.
  changes.emit(deviceId, { ...(incoming && { ownerStamp: incoming }), ...snapshot })
  return true
}

export function rememberRemoteProjectOrderStamp(deviceId: string, stamp?: SyncedProjectOrderOwnerStamp): void {
  if (stamp) lastStamps.set(deviceId, stamp)
}

/** After a new link the computer may belong to another account: its first word counts again. */
export function resetRemoteProjectOrderPushFence(deviceId?: string): void {
  if (deviceId === undefined) lastStamps.clear()
  else lastStamps.delete(deviceId)
}

export function subscribeRemoteProjectOrderChanged(
  listener: (deviceId: string, snapshot: SyncedProjectOrderSnapshot) => void,
): () => void {
  return changes.add(listener)
}
