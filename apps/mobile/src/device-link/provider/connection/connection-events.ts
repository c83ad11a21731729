import { SHARED_TASK_RELAY_CAPABILITY } from 'tamber-shared/protocol'
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import type { DeviceLinkStatus } from '../../client/client-types'
import { resetMobilePeer } from '../../media/peer-hooks'
import { resetRemoteProjectOrderPushFence } from '../host-project-order'
import type { DeviceLinks } from '../links/device-links'
import { liftRehydrateSuppressionForNewConnection } from '../links/link-close'
import { loseLink } from '../links/lost-link'
import type { DevicePresence } from '../presence/device-presence'
import { markPresenceAvailabilityEpoch } from '../presence/presence-epochs'
import type { ProviderState } from '../provider-state'
import type { PeerRecovery } from '../recovery/peer-recovery'
import { suspendRemoteProjectAliases } from '../remote-project-aliases'
import type { LinkClient, LinkConnection } from './link-client'

export interface ConnectionEventParts {
  state: ProviderState
  links: DeviceLinks
  presence: DevicePresence
  recovery: PeerRecovery
  cancelCatalog: (deviceId: string) => void
}

/** What a connection that came or went means for the computers behind it. */
export class ConnectionEvents {
  private readonly parts: ConnectionEventParts

  constructor(parts: ConnectionEventParts) {
    this.parts = parts
  }

  /** The account's own connection. */
  onMainStatus(client: LinkClient, status: DeviceLinkStatus): void {
    const { state, presence } = this.parts
    if (status !== 'online') {
      state.publish({ status })
      this.invalidatePeers(client, client)
      return
    }
    const belongs = (deviceId: string) => client.connectionFor(deviceId) === client
    presence.resetFor(client, client)
    liftRehydrateSuppressionForNewConnection(state.suppressed, belongs)
    state.publish({ status, connectionEpoch: state.openEpoch(client), ...this.sharedTasks(client, client) })
    this.recoverPeers(client, client)
  }

  /** The connection beside it that serves shared tasks and provider shares, while there is one. */
  onSeparateStatus(client: LinkClient, status: DeviceLinkStatus): void {
    const { state } = this.parts
    const connection = client.crossAccountConnection()
    if (!connection) return
    const connectionEpoch = status === 'online' ? state.openEpoch(connection) : state.epochOf(connection)
    state.publish({ sharedTaskConnection: { status, connectionEpoch } })
    if (status !== 'online') {
      this.invalidatePeers(client, connection)
      return
    }
    state.publish(this.sharedTasks(client, connection))
    this.forgetVerdicts(client, connection)
    this.recoverPeers(client, connection)
  }

  /** What was found out about computers over the last connection says nothing about this one. */
  private forgetVerdicts(client: LinkClient, connection: LinkConnection): void {
    const { state } = this.parts
    for (const deviceId of state.peersOf(client, connection).filter(isSharedTaskPeer)) {
      markPresenceAvailabilityEpoch(state.presenceEpochs, deviceId)
      if (state.isUnavailable(deviceId)) state.recoveryPending.add(deviceId)
      state.availability.delete(deviceId)
      state.verdicts.delete(deviceId)
      state.suppressed.delete(deviceId)
    }
  }

  /** A connection that serves one shared task or provider share alone. */
  onScopedStatus(client: LinkClient, connection: LinkConnection, status: DeviceLinkStatus): void {
    const { state } = this.parts
    if (status === 'online') {
      state.openEpoch(connection)
      this.forgetVerdicts(client, connection)
    }
    // Screens ask for the state of the one connection that they depend on.
    state.raisePresenceVersion()
    if (status === 'online') this.recoverPeers(client, connection)
    else this.invalidatePeers(client, connection)
  }

  /** One computer's link went down while its connection stands. Nothing else would open it again. */
  onLinkLost(client: LinkClient, deviceId: string): void {
    const { state, recovery } = this.parts
    if (client.isLinkReady(deviceId) || !state.isWithinReach(client, deviceId)) return
    resetMobilePeer(deviceId)
    if (!loseLink(state, deviceId)) return
    state.openIntents.request(deviceId)
    recovery.request(deviceId)
  }

  /** The computer speaks on a link that the phone does not have. False: one is being opened, or nobody wants it. */
  onStaleLink(client: LinkClient, deviceId: string): boolean {
    const { state } = this.parts
    const isMissing = !client.isLinkReady(deviceId) && state.openLinks.get(deviceId)?.pending !== true
    if (!isMissing || state.suppressed.has(deviceId) || !state.topics.snapshotDevice(deviceId)) return false
    this.onLinkLost(client, deviceId)
    return true
  }

  /** Fetches what computers still owe us: without a link their answers would wait for the next call. */
  recoverPendingReplies(client: LinkClient, connection: LinkConnection): void {
    const { state, links } = this.parts
    for (const deviceId of state.peersOf(client, connection)) {
      if (!client.hasPendingRequestsTo(deviceId) || client.isLinkReady(deviceId)) continue
      links
        .track(client, deviceId, { recoversPendingReplies: true, refreshSettled: true })
        .request.catch(() => undefined)
    }
  }

  private recoverPeers(client: LinkClient, connection: LinkConnection): void {
    this.recoverPendingReplies(client, connection)
    for (const deviceId of this.parts.state.peersOf(client, connection)) {
      resetRemoteProjectOrderPushFence(deviceId)
      suspendRemoteProjectAliases(deviceId)
      this.parts.recovery.request(deviceId)
    }
  }

  private invalidatePeers(client: LinkClient, connection: LinkConnection): void {
    const { state, recovery, cancelCatalog } = this.parts
    const peers = state.peersOf(client, connection)
    const lost = peers.filter((deviceId) => !connection.hasOfflineDirectPath(deviceId))
    for (const deviceId of lost) {
      cancelCatalog(deviceId)
      state.openLinks.delete(deviceId)
      state.acknowledgements.delete(deviceId)
      recovery.cancel(deviceId)
    }
    if (!client.hasOnlineConnection() && lost.length === peers.length) recovery.pause()
  }

  /** Known once the relay that carries shared tasks has greeted; a lost connection changes nothing about it. */
  private sharedTasks(client: LinkClient, connection: LinkConnection): { sharedTaskAvailable?: boolean } {
    const isCarrier = connection === (client.crossAccountConnection() ?? client)
    return isCarrier ? { sharedTaskAvailable: connection.hasServerCapability(SHARED_TASK_RELAY_CAPABILITY) } : {}
  }
}
