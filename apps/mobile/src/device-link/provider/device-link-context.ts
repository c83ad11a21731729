import { createContext, useCallback, useContext, useEffect, useMemo, useRef } from 'react'
import { sameMembers } from '@/lib/same-members'
import type { ReadableStore } from '@/lib/store'
import { useStore } from '@/lib/use-store'
import type {
  DeviceConnectionState,
  DeviceLinkContextValue,
  DeviceLinkOperations,
  DeviceLinkState,
  PresenceSnapshot,
} from './device-link-types'

/** The same record as long as the client: news of a connection reaches only those who ask for it. */
export interface DeviceLink {
  readonly state: ReadableStore<DeviceLinkState>
  readonly operations: DeviceLinkOperations
}
export const DeviceLinkContext = createContext<DeviceLink | null>(null)

function useLink(): DeviceLink {
  const link = useContext(DeviceLinkContext)
  if (!link) throw new Error('useDeviceLink must be used inside DeviceLinkProvider')
  return link
}

/**
 * The user's computers, with every piece of news about them. With a device id, `status` and `connectionEpoch` are those
 * of the connection that carries this device's traffic.
 */
export function useDeviceLink(deviceId?: string | null): DeviceLinkContextValue {
  const { state, operations } = useLink()
  const shown = useStore(state)
  return useMemo(
    () => ({ ...shown, ...operations, ...(deviceId && operations.getConnectionState(deviceId)) }),
    [shown, operations, deviceId],
  )
}

/** What can be asked of the computers, for those who show nothing of the way there. */
export const useDeviceLinkOperations = (): DeviceLinkOperations => useLink().operations

/** What `read` finds out about the way to the computers; its component is drawn again only when that differs. */
export function useDeviceLinkState<Value>(read: (link: DeviceLinkContextValue) => Value): Value {
  const { state, operations } = useLink()
  return useStore(state, (shown) => read({ ...shown, ...operations }), sameMembers)
}

/** The connection that carries the device's traffic; the phone's own to the relay without one. */
export const useDeviceConnection = (deviceId?: string | null): DeviceConnectionState =>
  useDeviceLinkState(({ status, connectionEpoch, getConnectionState }) =>
    deviceId ? getConnectionState(deviceId) : { status, connectionEpoch },
  )

/** Requests to the computer can be sent now. */
export const isDeviceWithinReach = (
  { getConnectionState, getPresenceAvailability }: DeviceLinkContextValue,
  deviceId: string,
): boolean => getConnectionState(deviceId).status === 'online' && getPresenceAvailability(deviceId) !== false

export const useIsDeviceWithinReach = (deviceId: string): boolean =>
  useDeviceLinkState((link) => isDeviceWithinReach(link, deviceId))

/** Reads the link as it is at that moment, for work that outlives a drawing. Always the same function. */
export function useLatestDeviceLink(): () => DeviceLinkContextValue {
  const link = useLink()
  const latest = useRef(link)
  latest.current = link
  return useCallback(() => ({ ...latest.current.state.get(), ...latest.current.operations }), [])
}

/** Hears of each device that comes, goes or changes, also when several do so between two drawings. */
export function usePresenceListener(listener: (presence: PresenceSnapshot) => void): void {
  const { state } = useLink()
  const latest = useRef(listener)
  latest.current = listener
  useEffect(() => {
    let last = state.get().lastPresenceSnapshot
    return state.subscribe(() => {
      const { lastPresenceSnapshot: presence } = state.get()
      if (presence === last) return
      last = presence
      if (presence) latest.current(presence)
    })
  }, [state])
}
