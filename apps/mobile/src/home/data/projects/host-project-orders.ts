/*
 * Keeps in one store the project order of each computer, filled by pushes, by answers to reads and
 * by answers to writes. The fence settles which answers still count: its tokens let a push win
 * over a read begun before it, and a new fence voids what was begun under the old one. Each
 * asynchronous function therefore holds on to the fence it started with and compares it with the
 * current one after waiting.
 */
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import {
  applyHostProjectOrder,
  controllerKeysFromHost,
  fetchHostProjectOrder,
  type HostProjectOrderResult,
  rememberRemoteProjectOrderStamp,
  subscribeRemoteProjectOrderChanged,
} from '@/device-link/provider/host-project-order'
import {
  type SyncedProjectOrderMode,
  type SyncedProjectOrderSnapshot,
  UNAVAILABLE_PROJECT_ORDER_SNAPSHOT,
} from '@/labels/projects/synced-project-order'
import { type Clock, sleep, systemClock } from '@/lib/clock'
import { createStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import { reorderVisibleProjectByDropIndex } from './manual-project-order'
import { createProjectOrderFetchFence } from './project-order-scope'

const READ_ATTEMPTS = 3
const RETRY_MS = 2_000

export type HostProjectOrders = ReadonlyMap<string, SyncedProjectOrderSnapshot>
export const hostProjectOrders = createStore<HostProjectOrders>(new Map())
/** How each computer orders its projects, as far as that is known. */
export const useHostProjectOrders = (): HostProjectOrders => useStore(hostProjectOrders)

let fence = createProjectOrderFetchFence()

function store(deviceId: string, result: HostProjectOrderResult): void {
  // A passing failure says nothing about the order, so the last known one stays.
  if (result.kind === 'transient') return
  const snapshot = result.kind === 'ok' ? result.snapshot : UNAVAILABLE_PROJECT_ORDER_SNAPSHOT
  rememberRemoteProjectOrderStamp(deviceId, snapshot.ownerStamp)
  // A new map each time, so that one a reader already holds does not change under it.
  hostProjectOrders.set((current) => new Map(current).set(deviceId, snapshot))
}

/** Until the returned function is called, the orders follow what computers push. */
export function followHostProjectOrders(): () => void {
  // Reads and writes still under way hold the old fence and will find that it no longer counts.
  fence = createProjectOrderFetchFence()
  const mine = fence
  hostProjectOrders.set(new Map())
  const stop = subscribeRemoteProjectOrderChanged((deviceId, snapshot) => {
    mine.noteLiveUpdate(deviceId)
    store(deviceId, { kind: 'ok', snapshot })
  })
  return () => {
    stop()
    // If a newer follower has begun before this one ends, its fence has to stay, or its own reads
    // would be thrown away.
    if (fence === mine) fence = createProjectOrderFetchFence()
  }
}

/** An answer that a push has overtaken, or that comes for another account, changes nothing. */
export async function readHostProjectOrder(
  invoke: DeviceInvoke,
  deviceId: string,
  isWanted: () => boolean,
  clock: Clock = systemClock,
): Promise<void> {
  const mine = fence
  for (let attempt = 1; attempt <= READ_ATTEMPTS && isWanted(); attempt++) {
    // Each try has its own token. With token 1 out, a push notes 1, and since 1 is not below 1 the
    // answer is dropped; a read begun after the push gets 2 and passes.
    const token = mine.begin(deviceId)
    const result = await fetchHostProjectOrder(invoke, deviceId)
    if (fence !== mine || !isWanted()) return
    if (mine.shouldApplyFetch(deviceId, token)) store(deviceId, result)
    if (result.kind !== 'transient') return
    await sleep(RETRY_MS, clock)
  }
}

/** Writes a computer's order. "unavailable": the order belongs into the phone's own preferences. */
export async function writeHostProjectOrder(
  invoke: DeviceInvoke,
  deviceId: string,
  manualProjectOrder: string[],
  projectOrder: SyncedProjectOrderMode,
): Promise<HostProjectOrderResult['kind']> {
  const mine = fence
  // The order known before the write goes along with it; both members are undefined when none is
  // known.
  const held = hostProjectOrders.get().get(deviceId)
  const result = await applyHostProjectOrder(invoke, deviceId, {
    ownerStamp: held?.ownerStamp,
    knownHostKeys: held?.manualProjectOrder,
    manualProjectOrder,
    projectOrder,
  })
  // The write was begun under a fence that has been replaced, so its answer must not enter the new
  // map.
  if (fence !== mine) return 'transient'
  // A settled write counts like a push: a read begun before it could otherwise bring back the
  // earlier order.
  if (result.kind !== 'transient') mine.noteLiveUpdate(deviceId)
  store(deviceId, result)
  return result.kind
}

/** The order of a computer's projects after one was dropped elsewhere; null when that changes nothing. */
export function reorderHostProjects(
  deviceId: string,
  visibleKeys: readonly string[],
  projectKey: string,
  dropIndex: number,
): string[] | null {
  // Only works out the new order and stores nothing. Where no order of the computer is known, the
  // shown keys serve as the starting point.
  const snapshot = hostProjectOrders.get().get(deviceId) ?? UNAVAILABLE_PROJECT_ORDER_SNAPSHOT
  const known = controllerKeysFromHost(deviceId, snapshot)
  return reorderVisibleProjectByDropIndex(known.length > 0 ? known : visibleKeys, visibleKeys, projectKey, dropIndex)
}
