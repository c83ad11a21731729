import type { LinkAcceptPayload } from 'tamber-shared/envelope'
import { createStore } from '@/lib/store'
import type { LinkClient, LinkConnection } from './connection/link-client'
import type { DeviceConnectionState, DeviceLinkState } from './device-link-types'
import { SubscriptionAcknowledgements } from './links/subscription-acknowledgements'
import { DeviceLinkTopicRegistry, sessionsOf } from './links/topic-registry'
import type { AvailabilityMap, OfflineVerdicts, PresenceTrackedRequest } from './presence/presence-availability'
import { createPresenceAvailabilityEpochs } from './presence/presence-epochs'
import { PeerRecoveryOpenIntentRegistry } from './recovery/peer-recovery-intents'
import { revokedDevicesStore } from './revoked-devices'
import { sessionMirror } from './session-mirror'

/** What screens see change. */
export interface PublishedState extends DeviceLinkState {
  /** Moves with every acknowledgement, so that screens ask again for the identity of theirs. */
  acknowledgementVersion: number
}

const INITIAL: PublishedState = {
  status: 'stopped',
  connectionIssue: null,
  connectionEpoch: 0,
  presenceVersion: 0,
  lastPresenceSnapshot: null,
  recoveringDeviceIds: new Set(),
  rosterVersion: 0,
  providerShareCatalogVersions: new Map(),
  acknowledgementVersion: 0,
}

/** The book that all parts of the provider keep together. */
export class ProviderState {
  client: LinkClient | null = null
  /** Whether the client still belongs to the signed-in account and its present route. */
  isScopeCurrent: () => boolean = () => false
  isBackground = false
  /** One more at each move to the background: confirmations and rebuilds begun before are void. */
  backgroundGeneration = 0

  readonly published = createStore<PublishedState>(INITIAL)
  readonly topics = new DeviceLinkTopicRegistry()
  readonly acknowledgements = new SubscriptionAcknowledgements((gained, lost) => {
    for (const sessionId of sessionsOf(lost)) sessionMirror().noteLiveStreamInterrupted(sessionId)
    for (const sessionId of sessionsOf(gained)) sessionMirror().noteLiveStreamStarted(sessionId)
    this.publish(({ acknowledgementVersion }) => ({ acknowledgementVersion: acknowledgementVersion + 1 }))
  })
  readonly availability: AvailabilityMap = new Map()
  readonly verdicts: OfflineVerdicts = new Map()
  readonly recoveryPending = new Set<string>()
  readonly presenceEpochs = createPresenceAvailabilityEpochs()
  readonly openLinks = new Map<string, PresenceTrackedRequest<LinkAcceptPayload>>()
  readonly openIntents = new PeerRecoveryOpenIntentRegistry()
  /** Computers that closed their link on purpose. */
  readonly suppressed = new Set<string>()
  private readonly epochs = new Map<LinkConnection, number>()
  private lastEpoch = 0

  publish(change: Partial<PublishedState> | ((state: PublishedState) => Partial<PublishedState>)): void {
    this.published.set((state) => ({ ...state, ...(typeof change === 'function' ? change(state) : change) }))
  }

  raisePresenceVersion(): void {
    this.publish(({ presenceVersion }) => ({ presenceVersion: presenceVersion + 1 }))
  }

  /** The number of the connection's new period online; no two periods of any connections share one. */
  openEpoch(connection: LinkConnection): number {
    this.lastEpoch += 1
    this.epochs.set(connection, this.lastEpoch)
    return this.lastEpoch
  }

  epochOf(connection: LinkConnection): number {
    return this.epochs.get(connection) ?? this.published.get().connectionEpoch
  }

  /** The client is gone. Numbers that screens compare go on, so that the next client's news is news to them. */
  reset(): void {
    this.epochs.clear()
    this.published.set(({ connectionEpoch, presenceVersion, rosterVersion, acknowledgementVersion }) => ({
      ...INITIAL,
      connectionEpoch,
      presenceVersion: presenceVersion + 1,
      rosterVersion: rosterVersion + 1,
      acknowledgementVersion,
    }))
  }

  isCurrent(client: LinkClient): boolean {
    return this.client === client && this.isScopeCurrent()
  }

  connectionEpoch(deviceId: string): number {
    return this.connectionState(deviceId).connectionEpoch
  }

  connectionState(deviceId: string): DeviceConnectionState {
    const { status, connectionEpoch } = this.published.get()
    const connection = this.client?.connectionFor(deviceId)
    if (!connection || connection === this.client) return { status, connectionEpoch }
    return { status: connection.getStatus(), connectionEpoch: this.epochOf(connection) }
  }

  isUnavailable(deviceId: string): boolean {
    return this.availability.get(deviceId) === false
  }

  /** The relay that carries the computer's traffic is up, or a direct path stands in for it. */
  isWithinReach(client: LinkClient, deviceId: string): boolean {
    const connection = client.connectionFor(deviceId)
    return connection.getStatus() === 'online' || connection.hasOfflineDirectPath(deviceId)
  }

  /** Neither taken away from this phone nor closed by it. */
  isLinkWanted(client: LinkClient, deviceId: string): boolean {
    return !revokedDevicesStore.has(deviceId) && !client.isOutboundExplicitlyClosed(deviceId)
  }

  /** The devices known here whose traffic this connection carries. */
  peersOf(client: LinkClient, connection: LinkConnection): string[] {
    const known = new Set([
      ...this.topics.deviceIds(),
      ...this.availability.keys(),
      ...this.openLinks.keys(),
      ...this.acknowledgements.keys(),
      ...this.openIntents.deviceIds(),
      ...this.suppressed,
    ])
    return [...known].filter((deviceId) => client.connectionFor(deviceId) === connection)
  }
}
