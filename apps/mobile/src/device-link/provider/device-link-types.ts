import type { LinkAcceptPayload } from 'tamber-shared/envelope'
import type { RemoteResourceChangedPayload } from 'tamber-shared/remote-resource-requests'
import type { ConnectionIssue, DeviceLinkStatus } from '../client/client-types'

/** What the relay or the directory says of one device. */
export interface PresenceSnapshot {
  deviceId: string
  online: boolean
  remoteControlEnabled?: boolean
  deviceName?: string
  selfName?: string
  deviceInfo?: DeviceInfo
  platform?: string
  appVersion?: string
  busy?: boolean
  /** Milliseconds since the epoch. */
  lastSeenAt?: number
}

export interface DeviceInfo {
  cpuLabel?: string
  memoryGb?: number
  osVersion?: string
  modelLabel?: string
}

/** One device of the account, as the cloud's directory lists it. */
export interface DeviceDirectoryEntry {
  deviceId: string
  name: string
  selfName?: string | null
  deviceInfo?: DeviceInfo | null
  platform?: string | null
  appVersion?: string | null
  lastSeenAt?: string | null
  online: boolean
  busy?: boolean
  remoteControlEnabled: boolean
  isSelf: boolean
}

export interface DeviceDirectoryResult {
  devices: DeviceDirectoryEntry[]
  /** A copy kept from an earlier read: the cloud did not answer in time. */
  stale: boolean
  /** How much longer the list may be shown. */
  displayBudget: { remainingMs: number }
}

export interface DeviceConnectionState {
  status: DeviceLinkStatus
  /** Another number for every period online; work of an older period changes nothing any more. */
  connectionEpoch: number
}

export interface DeviceInvokeOptions {
  /** Runs right before the call is sent; what it throws cancels the call. */
  preSend?: () => void
  background?: boolean
  /** Aborted once nobody waits any more: the call is not sent later, and what was not delivered is withdrawn. */
  signal?: AbortSignal
}

export type DeviceInvoke = <Result = unknown>(
  deviceId: string,
  channel: string,
  args?: unknown[],
  options?: DeviceInvokeOptions,
) => Promise<Result>

/** What is known of the user's computers and the way to them. */
export interface DeviceLinkState {
  status: DeviceLinkStatus
  connectionIssue: ConnectionIssue | null
  connectionEpoch: number
  presenceVersion: number
  lastPresenceSnapshot: PresenceSnapshot | null
  recoveringDeviceIds: ReadonlySet<string>
  /** Only tells that something changed: drop what was derived from the list of devices. */
  rosterVersion: number
  providerShareCatalogVersions: ReadonlyMap<string, number>
  /** Unknown until the relay of the shared tasks has greeted. */
  sharedTaskAvailable?: boolean
  sharedTaskConnection?: DeviceConnectionState
}

/** They keep their identity while the client does. */
export interface DeviceLinkOperations {
  /** True: online with remote control on; false: requests are refused at once; undefined: nobody has said yet. */
  getPresenceAvailability(deviceId: string): boolean | undefined
  getConnectionState(deviceId: string): DeviceConnectionState
  /** A number while the computer has acknowledged every topic, another one after each new acknowledgement. */
  getSubscriptionIdentity(deviceId: string, topics: readonly string[]): number | null
  readDeviceList(options?: { fresh?: boolean }): Promise<DeviceDirectoryResult>
  openLink(deviceId: string): Promise<LinkAcceptPayload>
  reopenLink(deviceId: string): Promise<LinkAcceptPayload>
  closeLink(deviceId: string): void
  invoke: DeviceInvoke
  /** `owner` names who wants the topics; the last owner to leave ends the subscription. */
  subscribe(owner: string, deviceId: string, topics: readonly string[]): Promise<void>
  unsubscribe(owner: string, deviceId: string, topics: readonly string[]): Promise<void>
  onAgentsChanged(listener: (deviceId: string) => void): () => void
  onRemoteResourceChanged(listener: (deviceId: string, change: RemoteResourceChangedPayload) => void): () => void
}

export interface DeviceLinkContextValue extends DeviceLinkState, DeviceLinkOperations {}
