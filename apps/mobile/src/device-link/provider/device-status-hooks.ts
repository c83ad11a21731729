import { useStore } from '@/lib/use-store'
import { type LocalNetworkStatus, localNetworkStore } from './local-network-store'
import { revokedDevicesStore } from './revoked-devices'
import { unresponsiveDevicesStore } from './unresponsive-devices'

const network = { get: () => localNetworkStore.getSnapshot().status, subscribe: localNetworkStore.subscribe }

/** The phone's own network. */
export const useLocalNetworkStatus = (): LocalNetworkStatus => useStore(network)
/** Computers that took this phone's access away. */
export const useRevokedDevices = (): ReadonlySet<string> => useStore(revokedDevicesStore.ids)
/** Computers that are online but do not answer. */
export const useUnresponsiveDevices = (): ReadonlySet<string> => useStore(unresponsiveDevicesStore.ids)
