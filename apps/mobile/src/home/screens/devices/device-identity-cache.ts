/*
 * Keeps names and places steady across reads of the device list. Hydration builds a usable cache
 * from whatever was stored; reconciliation takes that cache and the newest devices, fills in lost
 * names, gives new ids a place and sorts. Neither changes its input: the caller gets the resulting
 * cache and flags telling whether cache or view differ.
 */
import type { DeviceDirectoryEntry } from '@/device-link/provider/device-link-types'
import { normalizeDeviceDisplayName } from '@/labels/computers/device-identity'
import { asRecord, readNumber, type UnknownRecord } from '@/lib/read-record'

/** What keeps a computer's name and place from one read of the list to the next. */
export interface DeviceIdentityCache {
  readonly names: Readonly<Record<string, string>>
  /** The place of the next computer that was never seen before. */
  readonly nextOrder: number
  readonly order: Readonly<Record<string, number>>
}

export function hydrateDeviceIdentityCache(value: unknown): DeviceIdentityCache {
  const record = asRecord(value)
  const names = readEntries(record?.names, normalizeDeviceDisplayName)
  const order = readEntries(record?.order, (place) => {
    const number = readNumber(place)
    return number === null ? null : Math.max(0, Math.floor(number))
  })
  // One past the highest place, or 0 when there is none, since -1 + 1 is 0. A stored value may
  // raise it but not lower it.
  const next = Math.max(-1, ...Object.values(order)) + 1
  const stored = readNumber(record?.nextOrder)
  return { names, nextOrder: stored === null ? next : Math.max(Math.floor(stored), next, 0), order }
}

/**
 * Drops blank ids and values that read turns into null.
 */
function readEntries<Value>(record: unknown, read: (value: unknown) => Value | null): Record<string, Value> {
  const entries = Object.entries(asRecord(record) ?? ({} as UnknownRecord)).flatMap(([id, value]) => {
    const fitting = id.trim() ? read(value) : null
    return fitting === null ? [] : [[id, fitting] as const]
  })
  return Object.fromEntries(entries)
}

/** The devices with the names they had, where a name is missing now, in an order that does not jump. */
export function reconcileDeviceIdentities(
  devices: readonly DeviceDirectoryEntry[],
  { names: knownNames, nextOrder: firstFree, order: knownOrder }: DeviceIdentityCache,
) {
  const names = { ...knownNames }
  const order = { ...knownOrder }
  let nextOrder = firstFree
  let cacheChanged = false
  const named = devices.map((device) => {
    const { deviceId } = device
    if (!deviceId.trim()) return device
    if (!Number.isFinite(order[deviceId])) {
      order[deviceId] = nextOrder++
      cacheChanged = true
    }
    // Without a proper name of its own, the device takes the remembered one and the cache keeps
    // it.
    const own = normalizeDeviceDisplayName(device.name)
    if (own && names[deviceId] !== own) {
      names[deviceId] = own
      cacheChanged = true
    }
    const name = own ?? names[deviceId] ?? device.name
    // An unchanged name returns the same object, which viewsChanged relies on.
    return name === device.name ? device : { ...device, name }
  })
  const placeOf = ({ deviceId }: DeviceDirectoryEntry) => order[deviceId] ?? Number.MAX_SAFE_INTEGER
  // Being online outranks the stored place; name and id only break ties.
  const sorted = [...named].sort(
    (a, b) =>
      Number(b.online) - Number(a.online) ||
      placeOf(a) - placeOf(b) ||
      a.name.localeCompare(b.name) ||
      a.deviceId.localeCompare(b.deviceId),
  )
  // Without a change the given names and order objects are returned. viewsChanged compares
  // identity at each position, so a moved device counts as well as a renamed one.
  return {
    cache: cacheChanged ? { names, nextOrder, order } : { names: knownNames, nextOrder: firstFree, order: knownOrder },
    cacheChanged,
    devices: sorted,
    viewsChanged: sorted.some((device, at) => device !== devices[at]),
  }
}
