/*
 * Keeps two facts per computer in memory, its model prices and whether it has an API key, each in
 * its own store under the device id. The fetch functions take the read from the caller, shape its
 * untyped answer and go through readOnce, which looks in the store first. Evicting or clearing
 * empties both stores together.
 */
import { DeviceStore } from '@/lib/device-store'
import { asRecord } from '@/lib/read-record'

/** By model id. */
export type ModelPricing = Record<string, { inputUsdPerMtok: number; outputUsdPerMtok: number; costDiscount?: number }>
export type DeviceApiKeyStatus = 'present' | 'absent'

/** Null: the computer has no prices. */
const pricing = new DeviceStore<ModelPricing | null>()
const apiKeys = new DeviceStore<DeviceApiKeyStatus>()

export const getCachedDeviceModelPricing = (deviceId: string): ModelPricing | null | undefined => pricing.get(deviceId)
export const getCachedDeviceApiKeyStatus = (deviceId: string): DeviceApiKeyStatus | undefined => apiKeys.get(deviceId)

export function fetchDeviceModelPricing(
  deviceId: string,
  read: () => Promise<unknown>,
): Promise<ModelPricing | null | undefined> {
  return readOnce(pricing, deviceId, async () => {
    const table = asRecord(await read())
    // An empty table is kept as null, the same as no table at all; the fields of a filled one are
    // not checked.
    return table && Object.keys(table).length > 0 ? (table as ModelPricing) : null
  })
}

export function fetchDeviceApiKeyStatus(
  deviceId: string,
  read: () => Promise<unknown>,
): Promise<DeviceApiKeyStatus | undefined> {
  return readOnce(apiKeys, deviceId, async () => (asRecord(await read())?.present === true ? 'present' : 'absent'))
}

export function evictDeviceModelMeta(deviceId: string): void {
  pricing.evict(deviceId)
  apiKeys.evict(deviceId)
}

export function clearAllDeviceModelMeta(): void {
  pricing.clear()
  apiKeys.clear()
}

/** A failure gives nothing and leaves nothing: these are details beside a list, and the next caller asks again. */
async function readOnce<Value>(
  store: DeviceStore<Value>,
  deviceId: string,
  load: () => Promise<Value>,
): Promise<Value | undefined> {
  const known = store.get(deviceId)
  // Only undefined means unknown. A kept null is an answer and comes back without a new read.
  return known === undefined ? store.read(deviceId, load).catch(() => undefined) : known
}
