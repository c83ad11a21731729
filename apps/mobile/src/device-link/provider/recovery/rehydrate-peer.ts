/*
 * Runs the recovery of one computer as a chain of guarded steps over hooks that the caller
 * supplies. Link and subscription come one after the other, and a failure there ends the run; the
 * session rebuilds then go out together. Failures don't reach the caller as exceptions from the
 * work: they become a verdict about the computer, a count of passing failures, or nothing.
 */
import { remoteErrorCode } from 'tamber-shared/remote-errors'
import { isTransientRemoteError } from '@/lib/remote-error'
import { type DeviceTopicSnapshot, sessionsOf } from '../links/topic-registry'

/** What to restore on one computer. */
export type PeerRecoveryPlan = DeviceTopicSnapshot

export function resolvePeerRecoveryPlan(
  deviceId: string,
  snapshot: DeviceTopicSnapshot | null,
  openIntentValid: boolean,
): PeerRecoveryPlan | null {
  // An open intent alone is enough for a plan that opens the link and restores no topics. With a
  // snapshot the intent can only switch openLink on, and a copy is made so that the snapshot
  // itself stays as it was.
  if (!snapshot) return openIntentValid ? { deviceId, openLink: true, topics: [] } : null
  return openIntentValid && !snapshot.openLink ? { ...snapshot, openLink: true } : snapshot
}

export interface RehydrationHooks {
  /** True once another outage, a trip to the background or another account has made this run pointless. */
  isCancelled: () => boolean
  capturePresenceEpoch: (deviceId: string) => number
  isPresenceEpochCurrent: (deviceId: string, epoch: number) => boolean
  captureResponseEvidenceEpoch: (deviceId: string) => number
  isResponseEvidenceEpochCurrent: (deviceId: string, epoch: number) => boolean
  createDeviceSendCohort: (deviceId: string) => number
  openLink: (deviceId: string) => Promise<unknown>
  subscribe: (deviceId: string, topics: string[]) => Promise<void>
  requestSessionsReseed: (deviceId: string) => void
  rebuildSessionSnapshot: (
    deviceId: string,
    sessionId: string,
    options: { responsivenessCohort: number },
  ) => Promise<void>
  onDeviceReachable: (deviceId: string) => void
  onDeviceUnavailable: (deviceId: string) => void
  onDeviceRemoteDisabled: (deviceId: string) => void
}

export interface RehydrationOutcome {
  linkOpened: boolean
  transientFailures: number
}

/** Opens the link, subscribes again, and puts right what was missed: first the list of sessions, then those on screen. */
export async function rehydrateDeviceLinkPeer(
  { deviceId, openLink, topics }: PeerRecoveryPlan,
  hooks: RehydrationHooks,
): Promise<RehydrationOutcome> {
  const outcome: RehydrationOutcome = { linkOpened: false, transientFailures: 0 }

  /** False when the run must end here. */
  const step = async (work: () => Promise<unknown>): Promise<boolean> => {
    if (hooks.isCancelled()) return false
    // Both epochs are taken before the work starts, so that news about the computer that arrives
    // meanwhile outranks the result of this call.
    const presence = hooks.capturePresenceEpoch(deviceId)
    const evidence = hooks.captureResponseEvidenceEpoch(deviceId)
    const isPresenceCurrent = () => hooks.isPresenceEpochCurrent(deviceId, presence)
    try {
      await work()
      if (hooks.isCancelled()) return false
      if (isPresenceCurrent()) hooks.onDeviceReachable(deviceId)
      return true
    } catch (error) {
      if (hooks.isCancelled()) return false
      const code = remoteErrorCode(error)
      // A refusal is believed only if neither presence nor a sign of life has moved since the
      // start. An overtaken DEVICE_OFFLINE therefore doesn't mark the computer as away but counts
      // as a passing failure.
      const isVerdictCurrent = isPresenceCurrent() && hooks.isResponseEvidenceEpochCurrent(deviceId, evidence)
      if (code === 'REMOTE_DISABLED' && isVerdictCurrent) hooks.onDeviceRemoteDisabled(deviceId)
      else if (code === 'DEVICE_OFFLINE' && isVerdictCurrent) hooks.onDeviceUnavailable(deviceId)
      else if (code === 'DEVICE_OFFLINE' || isTransientRemoteError(error)) outcome.transientFailures += 1
      return false
    }
  }

  if (openLink) {
    outcome.linkOpened = await step(() => hooks.openLink(deviceId))
    if (!outcome.linkOpened) return outcome
  }
  if (topics.length > 0 && !(await step(() => hooks.subscribe(deviceId, topics)))) return outcome
  // With no link to open and no topics, no step has looked for cancellation yet.
  if (hooks.isCancelled()) return outcome

  if (topics.includes('sessions')) hooks.requestSessionsReseed(deviceId)
  const sessionIds = sessionsOf(topics)
  // All session rebuilds of this run share one cohort instead of each creating its own.
  const responsivenessCohort = hooks.createDeviceSendCohort(deviceId)
  // A failed rebuild resolves to false inside step, so the other sessions still finish and each
  // passing failure adds to the same outcome.
  await Promise.all(
    sessionIds.map((sessionId) =>
      step(() => hooks.rebuildSessionSnapshot(deviceId, sessionId, { responsivenessCohort })),
    ),
  )
  return outcome
}
