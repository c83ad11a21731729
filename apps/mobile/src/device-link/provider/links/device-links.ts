import type { LinkAcceptPayload } from 'tamber-shared/envelope'
import { HEAVY_TOPIC_PREFIX } from 'tamber-shared/protocol'
import { log } from '@/lib/log'
import { DeviceLinkError } from '../../client/device-link-error'
import { withAccessRevokedHandling } from '../access-revocation'
import type { LinkClient } from '../connection/link-client'
import { getOrCreatePresenceTrackedRequest, type PresenceTrackedRequest } from '../presence/presence-availability'
import { responseEvidenceEpochs } from '../presence/response-evidence'
import type { ProviderState } from '../provider-state'
import type { RecoveryDiagnostics } from '../recovery/recovery-diagnostics'
import { invalidatePeerLinkState, liftRehydrateSuppressionOnExplicitOpen } from './link-close'
import {
  type ControllerIdentity,
  sendOpenLink,
  sendSubscribeWithAccessHandling,
  sendUnsubscribe,
} from './link-requests'
import { sharedTaskTopics } from './shared-task-topics'
import {
  markHeldRemoteTopicsSubscribed,
  markRemoteTopicsUnsubscribed,
  topicsMissingRemoteAck,
} from './subscription-acknowledgements'
import { normalizeDeviceLinkTopics } from './topic-registry'
import { confirmTrackedSubscription, releaseTrackedSubscription } from './tracked-subscriptions'

export interface OpenTrackedLinkOptions {
  allowProbe?: boolean
  /** Opens again although an earlier opening succeeded. */
  refreshSettled?: boolean
  /** Only to fetch answers that the computer still owes: ends as soon as that has no purpose any more. */
  recoversPendingReplies?: boolean
}

export interface DeviceLinksOptions {
  identity: () => ControllerIdentity
  diagnostics: () => RecoveryDiagnostics | null
  /** The list of sessions is live again, or no longer. */
  onSessionsSubscribed: (deviceId: string) => void
  onTopicsReleased: (deviceId: string, topics: string[]) => void
  /** A computer that had closed its link on purpose takes this phone back: what screens follow there is not live yet. */
  onWelcomeAgain: (deviceId: string) => void
}

/** Links and subscriptions: what the screens want is kept apart from what each computer has confirmed. */
export class DeviceLinks {
  private readonly state: ProviderState
  private readonly options: DeviceLinksOptions

  constructor(state: ProviderState, options: DeviceLinksOptions) {
    this.state = state
    this.options = options
  }

  /** Throws when the computer is known to be out of reach. */
  checkAvailable = (deviceId: string): void => {
    if (!this.state.isUnavailable(deviceId)) return
    const isDisabled = this.state.verdicts.get(deviceId)?.kind === 'disabled'
    throw new DeviceLinkError(isDisabled ? 'REMOTE_DISABLED' : 'DEVICE_OFFLINE', 'remote device is unavailable')
  }

  /** The device's one link opening: callers share it, and a successful one stands until the link is lost. */
  track(
    client: LinkClient,
    deviceId: string,
    options: OpenTrackedLinkOptions = {},
  ): PresenceTrackedRequest<LinkAcceptPayload> {
    const { allowProbe, refreshSettled, recoversPendingReplies = false } = options
    const { state } = this
    const isStillOwed = recoversPendingReplies ? this.pendingReplyTest(client, deviceId) : () => true
    const checkAvailable = () => {
      if (!isStillOwed()) throw new DeviceLinkError('NOT_CONNECTED', 'pending reply recovery is no longer current')
      this.checkAvailable(deviceId)
    }
    const open = async () => {
      const accept = await withAccessRevokedHandling(deviceId, () =>
        sendOpenLink(client, deviceId, this.options.identity(), {
          allowProbe,
          checkAvailable,
          skipSendSlot: recoversPendingReplies,
        }),
      )
      if (state.suppressed.has(deviceId)) {
        liftRehydrateSuppressionOnExplicitOpen(state.suppressed, deviceId)
        this.options.onWelcomeAgain(deviceId)
      }
      return accept
    }
    return getOrCreatePresenceTrackedRequest(
      state.openLinks,
      state.presenceEpochs,
      responseEvidenceEpochs,
      deviceId,
      open,
      { retainSuccessful: true, refreshSettled },
    )
  }

  /** What somebody opens is kept open: recovery opens it again after an outage. */
  async open(client: LinkClient, deviceId: string, options?: OpenTrackedLinkOptions): Promise<LinkAcceptPayload> {
    this.state.topics.trackOpenLink(deviceId)
    return this.track(client, deviceId, options).request
  }

  close(client: LinkClient, deviceId: string): void {
    const { state } = this
    state.topics.untrackOpenLink(deviceId)
    state.openIntents.cancel(deviceId)
    invalidatePeerLinkState(deviceId, state.openLinks, state.acknowledgements)
    client.closeLink(deviceId, 'user')
  }

  async subscribe(client: LinkClient, owner: string, deviceId: string, topics: readonly string[]): Promise<void> {
    const wanted = sharedTaskTopics(deviceId, topics)
    this.state.topics.trackSubscribe(owner, deviceId, wanted)
    await this.confirm(client, deviceId, wanted)
  }

  /** Asks the computer for those of the topics that are wanted and not yet acknowledged. */
  confirm(client: LinkClient, deviceId: string, topics: readonly string[]): Promise<void> {
    const { state } = this
    const { acknowledgements, topics: registry } = state
    const startedGeneration = state.backgroundGeneration
    const mayAsk = () => !state.isUnavailable(deviceId) && !state.isBackground
    const record = this.options.diagnostics()?.capture(deviceId, state.connectionEpoch(deviceId))
    return confirmTrackedSubscription({
      share: { scope: client, deviceId },
      isCurrent: () => mayAsk() && state.backgroundGeneration === startedGeneration && state.client === client,
      generation: () => this.generation(deviceId, topics),
      missing: () =>
        topicsMissingRemoteAck(acknowledgements, deviceId, topics).filter((topic) =>
          registry.hasTopic(deviceId, topic),
        ),
      send: async (missing) => {
        // A computer pushes over a link, and forgets what it was asked for before the link stood.
        if (!client.isLinkReady(deviceId)) await this.track(client, deviceId, { refreshSettled: true }).request
        const isWanted = () => mayAsk() && missing.every((topic) => registry.hasTopic(deviceId, topic))
        return sendSubscribeWithAccessHandling(client, deviceId, this.options.identity(), missing, isWanted)
      },
      acknowledge: (confirmed) => {
        const marked = markHeldRemoteTopicsSubscribed(acknowledgements, registry, deviceId, confirmed)
        if (marked.length === 0) return
        record?.('subscription', 'applied', marked.length)
        log('debug', 'recovery', 'subscription acknowledged', { topicCount: marked.length })
        if (marked.includes('sessions')) this.options.onSessionsSubscribed(deviceId)
      },
    })
  }

  async unsubscribe(
    client: LinkClient | null,
    owner: string,
    deviceId: string,
    topics: readonly string[],
  ): Promise<void> {
    const { state } = this
    const { acknowledgements, topics: registry } = state
    const given = sharedTaskTopics(deviceId, topics)
    const released = registry.untrackSubscribe(owner, deviceId, given)
    // A computer may still push what nobody here remembers having asked for.
    const unowned = given.filter((topic) => !topic.startsWith('fs-watch:') && !registry.hasTopic(deviceId, topic))
    const ended = [...new Set(normalizeDeviceLinkTopics([...released, ...unowned]))]
    acknowledgements.release(deviceId, released)
    if (ended.length > 0) this.options.onTopicsReleased(deviceId, ended)
    if (!client || ended.length === 0 || state.isUnavailable(deviceId)) return
    await releaseTrackedSubscription({
      share: { scope: client, deviceId },
      topics: ended,
      generation: (topic) => this.generation(deviceId, [topic]),
      send: (sent) =>
        sendUnsubscribe(
          client,
          deviceId,
          sent,
          (topic) => state.client === client && !state.isUnavailable(deviceId) && !registry.hasTopic(deviceId, topic),
        ),
    })
  }

  /** Stops what streams while nobody looks. The screens keep their hold, so recovery asks for it again. */
  releaseHeavyTopics(client: LinkClient): Promise<void>[] {
    const { acknowledgements, topics } = this.state
    return topics.snapshot().flatMap(({ deviceId, topics: held }) => {
      const heavy = held.filter((topic) => topic.startsWith(HEAVY_TOPIC_PREFIX))
      if (heavy.length === 0) return []
      markRemoteTopicsUnsubscribed(acknowledgements, deviceId, heavy)
      const isOnline = client.connectionFor(deviceId).getStatus() === 'online'
      return isOnline ? [sendUnsubscribe(client, deviceId, heavy)] : []
    })
  }

  private generation(deviceId: string, topics: readonly string[]): string {
    const { acknowledgements, backgroundGeneration } = this.state
    const acknowledged = acknowledgements.generation(deviceId, topics)
    return [backgroundGeneration, this.state.connectionEpoch(deviceId), acknowledged].join(':')
  }

  private pendingReplyTest(client: LinkClient, deviceId: string): () => boolean {
    const { state } = this
    const epoch = state.connectionEpoch(deviceId)
    const { backgroundGeneration } = state
    return () =>
      state.client === client &&
      state.connectionEpoch(deviceId) === epoch &&
      state.backgroundGeneration === backgroundGeneration &&
      !state.isBackground &&
      state.isWithinReach(client, deviceId) &&
      state.isLinkWanted(client, deviceId) &&
      !state.suppressed.has(deviceId) &&
      client.hasPendingRequestsTo(deviceId)
  }
}
