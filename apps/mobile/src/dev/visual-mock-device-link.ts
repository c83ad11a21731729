/*
 * Builds a device link context value that reports itself online and answers from constants.
 * Reading the device list succeeds with no devices, opening a link succeeds at once, and every
 * invoke fails.
 */
import { DeviceLinkError } from '@/device-link/client/device-link-error'
import type { DeviceLinkContextValue } from '@/device-link/provider/device-link-types'

const nothing = () => {}

/** For builds that only take pictures: always online, without a network. It has no computers to show yet. */
export async function prepareVisualMockDeviceLinkContext(): Promise<DeviceLinkContextValue> {
  // Shared by openLink and reopenLink, which both resolve to this fixed answer.
  const accept = async () => ({ appVersion: '0.0.0-visual-mock', allowlistHash: 'visual-mock' })
  return {
    status: 'online',
    connectionIssue: null,
    connectionEpoch: 1,
    presenceVersion: 1,
    lastPresenceSnapshot: null,
    recoveringDeviceIds: new Set(),
    rosterVersion: 0,
    providerShareCatalogVersions: new Map(),
    getPresenceAvailability: () => undefined,
    getConnectionState: () => ({ status: 'online', connectionEpoch: 1 }),
    getSubscriptionIdentity: () => 1,
    readDeviceList: async () => ({ devices: [], stale: false, displayBudget: { remainingMs: 0 } }),
    openLink: accept,
    reopenLink: accept,
    closeLink: nothing,
    // Being async, it rejects its promise and does not throw at the caller. The channel in the
    // message tells which request a screen made without a prepared answer.
    invoke: async (_deviceId, channel) => {
      throw new DeviceLinkError('CHANNEL_NOT_ALLOWED', `[CHANNEL_NOT_ALLOWED] no answer is prepared for ${channel}`)
    },
    subscribe: async () => {},
    unsubscribe: async () => {},
    // Returns a function to unsubscribe with, so an effect can clean up as usual.
    onAgentsChanged: () => nothing,
    onRemoteResourceChanged: () => nothing,
  }
}
