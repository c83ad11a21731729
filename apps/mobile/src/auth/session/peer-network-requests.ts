import type { ApiFetchOptions } from '../api-fetch'

/** Who asks the peer network, for requests that it answers in place of the cloud. */
export interface PeerNetworkIdentity {
  deviceId: string
  deviceName: string
  getAccessToken(): Promise<string | null>
}
export type PeerNetworkAnswer = { handled: false } | { handled: true; value: unknown }
export type GuardedFetchOptions = ApiFetchOptions & { assertCurrent: () => void }

/** The peer network's part in authenticated requests; its handlers are loaded when the first such request comes. */
export interface PeerNetworkRequests {
  isMediaReference(key: string): boolean
  requestMedia(path: string, options: GuardedFetchOptions, identity: PeerNetworkIdentity): Promise<PeerNetworkAnswer>
  requestDevices(
    path: string,
    options: GuardedFetchOptions,
    identity: PeerNetworkIdentity,
    fallback: () => Promise<unknown>,
  ): Promise<PeerNetworkAnswer>
}
