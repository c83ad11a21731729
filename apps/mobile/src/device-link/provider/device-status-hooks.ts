import { useStore } from '@/lib/use-store'
import { type LocalNetworkStatus, localNetworkStore } from './local-network-store'
import { revokedDevicesStore } from './revoked-devices'
import { unresponsiveDevicesStore } from './unresponsive-devices'

const network = { get: () => localNetworkStore.getSnapshot().status, subscribe: localNetworkStore.subscribe }
const revoked = { get: revokedDevicesStore.getSnapshot, subscribe: revokedDevicesStore.subscribe }
const unresponsive = { get: unresponsiveDevicesStore.getSnapshot, subscribe: unresponsiveDevicesStore.subscribe }

/** The phone's own network. */
export const useLocalNetworkStatus = (): LocalNetworkStatus => useStore(network)
/** Computers that took this phone's access away. */
export const useRevokedDevices = (): ReadonlySet<string> => useStore(revoked)
/** Computers that are online but do not answer. */
export const useUnresponsiveDevices = (): ReadonlySet<string> => useStore(unresponsive)
