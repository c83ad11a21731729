import { getActiveSelfHostedRelay, waitForSelfHostedRelayRoute } from '@/auth/self-hosted-relay'
import { Generation } from '@/lib/owner-guard'
import type { DeviceLinkSocket } from '../../client/client-types'
import { DeviceLinkError } from '../../client/device-link-error'
import { loadExistingMobileSkeinModeIdentity } from '../../skein/identity/identity'
import {
  isMobileSkeinActive,
  mobileSkeinRequiresEncryption,
  waitForMobileSkeinPreferences,
} from '../../skein/skein-preferences'
import { openMobileSkeinSocket } from '../../skein/skein-runtime'

/** The client connects only with a token in hand; the peer network's socket authenticates by itself. */
const PEER_NETWORK_TOKEN = 'peer-network-own-login'

export interface ClientRouteOptions {
  /** Account, relay route and peer-network settings are still those the client was built for. */
  isCurrent: () => boolean
  deviceId: string | null
  deviceName: string
  getAccessToken: () => Promise<string | null>
  openRelaySocket: (url: string, headers: { authorization: string }) => DeviceLinkSocket
  /** False while another window of the browser has this device's place at the relay. */
  mayConnect?: () => boolean
}

const ownerChanged = () => new DeviceLinkError('SKEIN_OWNER_CHANGED', 'SKEIN_OWNER_CHANGED')

/** How one client reaches its relay. Nothing leaves the phone once the account or the route has changed. */
export function createClientRoute(options: ClientRouteOptions) {
  const { isCurrent, deviceId, deviceName, getAccessToken, openRelaySocket, mayConnect = () => true } = options
  const attempts = new Generation()
  let runsOverPeerNetwork = false

  const whenRouteIsKnown = async () => {
    await waitForMobileSkeinPreferences()
    await waitForSelfHostedRelayRoute()
    return isCurrent() && mayConnect()
  }

  /** The account's own, which no relay but the service's may see. */
  const getServiceToken = async (): Promise<string | null> => {
    if (!(await whenRouteIsKnown())) return null
    if (deviceId) await loadExistingMobileSkeinModeIdentity(deviceId).catch(() => undefined)
    if (!isCurrent()) return null
    const token = await getAccessToken()
    return isCurrent() ? token : null
  }

  const getRelayToken = async (): Promise<string | null> => {
    if (!(await whenRouteIsKnown())) return null
    const relay = getActiveSelfHostedRelay()
    return relay ? relay.credential : getServiceToken()
  }

  const openSeparateSocket = async (url: string, headers: { authorization: string }): Promise<DeviceLinkSocket> => {
    if (!isCurrent()) throw ownerChanged()
    return openRelaySocket(url, headers)
  }

  return {
    /** For a connection to the service beside the main one. */
    getServiceToken,
    /** For a connection to the relay beside the peer network's. */
    getRelayToken,
    openSeparateSocket,
    runsOverPeerNetwork: () => runsOverPeerNetwork,

    async getMainToken(): Promise<string | null> {
      if (!(await whenRouteIsKnown())) return null
      return isMobileSkeinActive() || mobileSkeinRequiresEncryption() ? PEER_NETWORK_TOKEN : getRelayToken()
    },

    async openMainSocket(url: string, headers: { authorization: string }): Promise<DeviceLinkSocket> {
      if (!isCurrent()) throw ownerChanged()
      const attempt = attempts.next()
      runsOverPeerNetwork = false
      if (isMobileSkeinActive()) {
        if (!deviceId) throw new DeviceLinkError('SKEIN_DEVICE_ID_REQUIRED', 'SKEIN_DEVICE_ID_REQUIRED')
        const socket = await openMobileSkeinSocket({ deviceId, deviceName, getAccessToken })
        if (!isCurrent() || !attempt.isCurrent()) {
          socket?.close()
          throw ownerChanged()
        }
        if (socket) {
          runsOverPeerNetwork = true
          return socket
        }
      }
      if (mobileSkeinRequiresEncryption()) {
        throw new DeviceLinkError('SKEIN_ENCRYPTED_IDENTITY_REQUIRED', 'SKEIN_ENCRYPTED_IDENTITY_REQUIRED')
      }
      return openSeparateSocket(url, headers)
    },
  }
}
export type ClientRoute = ReturnType<typeof createClientRoute>
