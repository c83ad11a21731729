import type { DeviceLinkClient } from '../../client/client'
import type { RoutedDeviceLinkClient } from '../../client/routed-client'

/** One connection to a relay, as far as the app's view of the computers needs it. */
export type LinkConnection = Pick<
  DeviceLinkClient,
  'getStatus' | 'hasServerCapability' | 'waitUntilOnline' | 'hasOfflineDirectPath'
>

/** The part of the client that this folder uses; every operation goes to the connection that serves the peer. */
export interface LinkClient
  extends LinkConnection,
    Pick<
      RoutedDeviceLinkClient,
      | 'start'
      | 'stop'
      | 'connectAllNow'
      | 'restartConnections'
      | 'notifyNetworkChanged'
      | 'hasOnlineConnection'
      | 'onStatusChange'
      | 'onConnectionIssue'
      | 'onFrame'
      | 'onPresenceChanged'
      | 'onPeerRouteStateChanged'
      | 'onPeerTransportReset'
      | 'onStaleLink'
      | 'onSeparateCrossAccountStatus'
      | 'onScopedStatus'
      | 'registerScopedConnection'
      | 'openLink'
      | 'closeLink'
      | 'isLinkReady'
      | 'isOutboundExplicitlyClosed'
      | 'invoke'
      | 'hasPendingRequestsTo'
      | 'noteRemoteControlEnabled'
      | 'noteRemoteControlDisabled'
    > {
  connectionFor(deviceId: string): LinkConnection
  crossAccountConnection(): LinkConnection | null
}
