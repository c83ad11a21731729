import { useEffect, useReducer } from 'react'
import {
  type DeviceApiKeyStatus,
  fetchDeviceApiKeyStatus,
  fetchDeviceModelPricing,
  getCachedDeviceApiKeyStatus,
  getCachedDeviceModelPricing,
  type ModelPricing,
} from '@/device-link/provider/device-model-meta'
import { useMobileTamberTransport } from '@/device-link/provider/use-host-transport'

/** What models cost on a computer; null as long as that is not known. */
export function useDeviceModelPricing(deviceId: string): ModelPricing | null {
  const { getModelPricing } = useMobileTamberTransport(deviceId)
  useReadOnce(deviceId, getCachedDeviceModelPricing, fetchDeviceModelPricing, getModelPricing)
  return getCachedDeviceModelPricing(deviceId) ?? null
}

/** Whether a computer has the key that some models need. */
export function useDeviceApiKeyStatus(deviceId: string): DeviceApiKeyStatus | 'unknown' {
  const { getApiKeyPresent } = useMobileTamberTransport(deviceId)
  useReadOnce(deviceId, getCachedDeviceApiKeyStatus, fetchDeviceApiKeyStatus, getApiKeyPresent)
  return getCachedDeviceApiKeyStatus(deviceId) ?? 'unknown'
}

/** Asks for what the phone does not keep yet, and draws again once it does. */
function useReadOnce(
  deviceId: string,
  getCached: (deviceId: string) => unknown,
  fetch: (deviceId: string, read: () => Promise<unknown>) => Promise<unknown>,
  read: () => Promise<unknown>,
): void {
  const [, drawAgain] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    if (getCached(deviceId) !== undefined) return
    let isCurrent = true
    void fetch(deviceId, read).then(() => isCurrent && drawAgain())
    return () => {
      isCurrent = false
    }
  }, [deviceId, getCached, fetch, read])
}
