/*
 * Decides when a computer needs recovering and carries it out over the current client. Requests go
 * to a scheduler that allows one run per computer; a run checks that the link is wanted and
 * possible, probes a silent computer, or rehydrates one that answers according to its topics and
 * open intent. The hooks tie a run to the client, connection epoch and background generation it
 * began with, so it stops once they have moved on. The answer of each run tells the scheduler
 * whether to come back, and the runs under way are published as the recovering computers.
 */
import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import type { Clock } from '@/lib/clock'
import { linkFeatures } from '../../link-features'
import { sendInvokeWithAccessHandling } from '../calls/device-invoke'
import type { LinkClient } from '../connection/link-client'
import type { DeviceLinks } from '../links/device-links'
import type { DevicePresence } from '../presence/device-presence'
import { capturePresenceAvailabilityEpoch, isPresenceAvailabilityEpochCurrent } from '../presence/presence-epochs'
import { responseEvidenceEpochs } from '../presence/response-evidence'
import type { ProviderState } from '../provider-state'
import { revokedDevicesStore } from '../revoked-devices'
import { sessionMirror } from '../session-mirror'
import {
  buildDeviceResponsivenessProbeArgs,
  createDeviceSendCohort,
  DEVICE_RESPONSIVENESS_PROBE_CHANNEL,
  isDeviceProbeDue,
  unresponsiveDevicesStore,
} from '../unresponsive-devices'
import { type PeerRecoveryResult, PeerRecoveryScheduler } from './peer-recovery-scheduler'
import type { RecoveryDiagnostics } from './recovery-diagnostics'
import { type RehydrationHooks, rehydrateDeviceLinkPeer, resolvePeerRecoveryPlan } from './rehydrate-peer'
import { rebuildSessionSnapshot } from './session-snapshot'

const NOTHING_TO_DO = { retry: false }
/** How often it is looked whether a silent computer may be asked again. */
const PROBE_CHECK_MS = 1_000

export interface PeerRecoveryOptions {
  state: ProviderState
  links: DeviceLinks
  presence: DevicePresence
  diagnostics: () => RecoveryDiagnostics | null
  clock?: Clock
}

/** Puts one computer right after an outage: link, subscriptions, session list and the sessions on screen. */
export class PeerRecovery {
  private readonly options: PeerRecoveryOptions
  private readonly scheduler: PeerRecoveryScheduler
  /** The latest run of each computer: one from before a reconnect may end after the next has begun. */
  private readonly runs = new Map<string, object>()

  constructor(options: PeerRecoveryOptions) {
    this.options = options
    // Without a clock in the options the scheduler falls back to its own default.
    this.scheduler = new PeerRecoveryScheduler((deviceId) => this.run(deviceId), options.clock)
  }

  /**
   * These are arrow fields, so they can be handed over as callbacks without losing this.
   */
  request = (deviceId: string): void => this.scheduler.request(deviceId)
  /**
   * Does not interrupt a run under way; the scheduler drops its result, and its entry in runs
   * stays until it ends.
   */
  cancel = (deviceId: string): void => this.scheduler.cancel(deviceId)
  pause = (): void => this.scheduler.pause()

  clear(): void {
    this.scheduler.clear()
    // A run that ends later finds its entry gone and leaves the map alone.
    this.runs.clear()
  }

  /** Every computer that somebody wants something of. */
  requestAll(): void {
    const { topics, openIntents } = this.options.state
    // The set matters: a second request for the same computer would find the first one running and
    // cause another run after it.
    for (const deviceId of new Set([...topics.deviceIds(), ...openIntents.deviceIds()])) this.request(deviceId)
  }

  /** Who has fallen silent is asked from time to time, and caught up with once it answers. */
  followUnresponsive(): () => void {
    let known = unresponsiveDevicesStore.getSnapshot()
    return unresponsiveDevicesStore.subscribe(() => {
      const now = unresponsiveDevicesStore.getSnapshot()
      // Both directions count. From a and b to b and c, the changed ones are a, which answers
      // again, and c, which has fallen silent; b is not asked again.
      const changed = [...new Set([...known, ...now])].filter((deviceId) => known.has(deviceId) !== now.has(deviceId))
      known = now
      // If the change came from a probe inside a run, this marks the job to go again, which is how
      // the full recovery follows the probe.
      for (const deviceId of changed) this.request(deviceId)
    })
  }

  private async run(deviceId: string): Promise<PeerRecoveryResult> {
    const { state } = this.options
    const client = state.client
    // No retry is asked for in these states, so the job ends and a later request has to start it
    // again.
    if (!client || !state.isCurrent(client) || state.isBackground || !this.isWelcome(client, deviceId)) {
      return NOTHING_TO_DO
    }
    // The connection that comes asks again.
    if (!state.isWithinReach(client, deviceId)) return NOTHING_TO_DO
    // A silent computer is only probed, and none of the recovery below is tried on it.
    if (unresponsiveDevicesStore.has(deviceId)) {
      if (isDeviceProbeDue(deviceId)) await this.probe(client, deviceId)
      // While it stays silent, the check repeats every second at an even pace instead of with
      // growing pauses. Once it has answered, this run asks for nothing more.
      return { retry: unresponsiveDevicesStore.has(deviceId), afterMs: PROBE_CHECK_MS }
    }
    // Read before the waiting starts, so that only the wish this run serves is completed. If
    // generation 4 is served and 5 is requested meanwhile, complete(4) changes nothing and 5 stays
    // open.
    const intent = state.openIntents.getGeneration(deviceId)
    const plan = resolvePeerRecoveryPlan(deviceId, state.topics.snapshotDevice(deviceId), intent !== undefined)
    if (!plan) return NOTHING_TO_DO

    // Features are set going on each run, retries included, and are not waited for.
    for (const feature of linkFeatures()) feature.recover?.(deviceId)
    const hooks = this.hooks(client, deviceId)
    // The hooks object is made anew for each run and doubles as its identity.
    this.runs.set(deviceId, hooks)
    this.showRecovering()
    const outcome = await rehydrateDeviceLinkPeer(plan, hooks).finally(() => {
      // An older run that ends late must not remove the entry of the one that took its place.
      if (this.runs.get(deviceId) !== hooks) return
      this.runs.delete(deviceId)
      this.showRecovering()
    })
    // A lasting refusal ends the wish too, or the computer would be asked for ever.
    const isSettled = outcome.linkOpened || (outcome.transientFailures === 0 && !hooks.isCancelled())
    // A wish is left standing if the client was replaced meanwhile, since the new one still has to
    // serve it.
    if (intent !== undefined && isSettled && state.client === client) state.openIntents.complete(deviceId, intent)
    const isIntentLeft = state.openIntents.has(deviceId) && state.isCurrent(client) && this.isWelcome(client, deviceId)
    // Without afterMs the scheduler doubles its pauses from 1 second up to 15: 1, 2, 4, 8, then 15
    // instead of 16.
    return { retry: outcome.transientFailures > 0 || unresponsiveDevicesStore.has(deviceId) || isIntentLeft }
  }

  /** Nobody has said that this computer wants no link or cannot have one. */
  private isWelcome(client: LinkClient, deviceId: string): boolean {
    const { state } = this.options
    return state.isLinkWanted(client, deviceId) && !state.isUnavailable(deviceId) && !state.suppressed.has(deviceId)
  }

  private async probe(client: LinkClient, deviceId: string): Promise<void> {
    const args = buildDeviceResponsivenessProbeArgs()
    // Passed to both the link and the call, which serve a computer marked as unresponsive here.
    const allowProbe = true
    try {
      // Without a link the question would only wait for one.
      if (!client.isLinkReady(deviceId))
        await this.options.links.track(client, deviceId, { allowProbe, refreshSettled: true }).request
      // The answer itself is not used; run looks at the store afterwards to see whether the
      // computer is still silent.
      await sendInvokeWithAccessHandling(client, deviceId, DEVICE_RESPONSIVENESS_PROBE_CHANNEL, args, { allowProbe })
    } catch {
      // The outcome has reached the breaker by itself.
    }
  }

  private hooks(client: LinkClient, deviceId: string): RehydrationHooks {
    const { state, links, presence } = this.options
    // Kept from the start of the run: after a trip to the background and back, isBackground is
    // false again, and only a changed generation shows that the run is old.
    const { backgroundGeneration } = state
    const epoch = state.connectionEpoch(deviceId)
    return {
      // The next connection brings a run of its own; this one must not wake up again on it.
      isCancelled: () =>
        state.isBackground ||
        state.backgroundGeneration !== backgroundGeneration ||
        state.connectionEpoch(deviceId) !== epoch ||
        !state.isCurrent(client) ||
        !state.isWithinReach(client, deviceId) ||
        !this.isWelcome(client, deviceId) ||
        unresponsiveDevicesStore.has(deviceId),
      capturePresenceEpoch: (id) => capturePresenceAvailabilityEpoch(state.presenceEpochs, id),
      isPresenceEpochCurrent: (id, epoch) => isPresenceAvailabilityEpochCurrent(state.presenceEpochs, id, epoch),
      captureResponseEvidenceEpoch: (id) => capturePresenceAvailabilityEpoch(responseEvidenceEpochs, id),
      isResponseEvidenceEpochCurrent: (id, epoch) =>
        isPresenceAvailabilityEpochCurrent(responseEvidenceEpochs, id, epoch),
      createDeviceSendCohort,
      // Opening and subscribing are bound to the client the run began with, not to whichever is
      // current later.
      openLink: (id) => links.track(client, id).request,
      subscribe: (id, topics) => links.confirm(client, id, topics),
      requestSessionsReseed: (id) => sessionMirror().requestReseed(id),
      rebuildSessionSnapshot: (id, sessionId, options) => this.rebuild(client, id, sessionId, options),
      onDeviceReachable: (id) => presence.markReachable(id),
      onDeviceUnavailable: (id) => presence.markUnreachable(id),
      onDeviceRemoteDisabled: (id) => presence.markRemoteDisabled(id),
    }
  }

  /**
   * Loads one session anew. It takes its own epoch when it starts, and its check is narrower than
   * isCancelled: a computer falling silent does not by itself make the rebuild out of date, but a
   * revocation or an explicit close does.
   */
  private rebuild(
    client: LinkClient,
    deviceId: string,
    sessionId: string,
    options: { responsivenessCohort: number },
  ): Promise<void> {
    const { state, diagnostics } = this.options
    const { backgroundGeneration } = state
    const epoch = state.connectionEpoch(deviceId)
    const session = `session:${sessionId}`
    // For session s1 a shared task peer has only session:s1, while other computers have the
    // session list as well.
    const topics = isSharedTaskPeer(deviceId) ? [session] : ['sessions', session]
    // Taken before the rebuild starts, so it stands for the subscription as it was then.
    const subscriptionIdentity = state.acknowledgements.identity(deviceId, topics)
    const isCurrent = () =>
      state.isCurrent(client) &&
      state.isWithinReach(client, deviceId) &&
      state.connectionEpoch(deviceId) === epoch &&
      state.backgroundGeneration === backgroundGeneration &&
      !state.isBackground &&
      !revokedDevicesStore.has(deviceId) &&
      !client.isOutboundExplicitlyClosed(deviceId)
    // Diagnostics are asked for at each rebuild and may be null; the rebuild then goes without a
    // record.
    const record = diagnostics()?.capture(deviceId, epoch)
    return rebuildSessionSnapshot(
      client,
      deviceId,
      sessionId,
      epoch,
      { ...options, subscriptionIdentity, record },
      isCurrent,
    )
  }

  private showRecovering(): void {
    // A new set each time, so that a published one does not change when runs does.
    this.options.state.publish({ recoveringDeviceIds: new Set(this.runs.keys()) })
  }
}
