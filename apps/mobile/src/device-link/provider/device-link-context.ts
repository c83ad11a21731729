import { createContext, useContext, useMemo } from 'react'
import type { DeviceLinkContextValue } from './device-link-types'

export const DeviceLinkContext = createContext<DeviceLinkContextValue | null>(null)

/**
 * The user's computers. With a device id, `status` and `connectionEpoch` are those of the connection that carries this
 * device's traffic.
 */
export function useDeviceLink(deviceId?: string | null): DeviceLinkContextValue {
  const value = useContext(DeviceLinkContext)
  if (!value) throw new Error('useDeviceLink must be used inside DeviceLinkProvider')
  return useMemo(() => (deviceId ? { ...value, ...value.getConnectionState?.(deviceId) } : value), [value, deviceId])
}
