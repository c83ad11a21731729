import { isScopedPeer, isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { type Clock, systemClock } from '@/lib/clock'
import type { LinkClient, LinkConnection } from '../connection/link-client'
import type { PresenceSnapshot } from '../device-link-types'
import { markOfflineDeviceMirrors, purgeDisabledDeviceMirrors, restoreDeviceMirrors } from '../device-mirrors'
import type { ProviderState } from '../provider-state'
import { suspendRemoteProjectAliases } from '../remote-project-aliases'
import { clearDeviceResponsivenessTrackingFor } from '../unresponsive-devices'
import { createOfflineMirrorWipeQueue } from './offline-mirror-wipes'
import {
  type OfflineVerdict,
  reconcileAvailabilityAfterInboundFrame,
  reconcileOfflineVerdictAfterResponse,
  resetPresenceAvailabilityForConnection,
  updatePresenceAvailability,
} from './presence-availability'
import {
  capturePresenceAvailabilityEpoch,
  markPresenceAvailabilityEpoch,
  resetPresenceAvailabilityEpochs,
} from './presence-epochs'
import {
  clearPresenceWipeTimer,
  clearPresenceWipeTimers,
  extendPresenceWipeTimerFloor,
  type PresenceWipeHooks,
  type PresenceWipeTimers,
  schedulePresenceWipeTimer,
} from './presence-wipe-timers'
import { responseEvidenceEpochs } from './response-evidence'

/** A computer that leaves keeps its place on screen this long: most are back within seconds. */
export const PRESENCE_WIPE_DELAY_MS = 10_000
/** Presence of all devices arrives within this time after a connection came up. */
const RECONNECT_WIPE_FLOOR_MS = 8_000

export interface PresenceEffects {
  /** The computer is back: catch up with it. */
  recover: (deviceId: string) => void
  cancelRecovery: (deviceId: string) => void
  wakeCatalog: (deviceId: string) => void
  cancelCatalog: (deviceId: string) => void
}

/** Whether requests may go to each computer, and what becomes of its copies on the phone when they may not. */
export class DevicePresence {
  /** Computers that presence says are offline, held online by a direct path; what presence said counts when it ends. */
  private readonly heldByDirectPath = new Map<string, PresenceSnapshot>()
  private readonly state: ProviderState
  private readonly effects: PresenceEffects
  private readonly timers: PresenceWipeTimers = new Map()
  private readonly wipes: ReturnType<typeof createOfflineMirrorWipeQueue>
  private readonly hooks: PresenceWipeHooks

  constructor(state: ProviderState, effects: PresenceEffects, clock: Clock = systemClock) {
    this.state = state
    this.effects = effects
    this.wipes = createOfflineMirrorWipeQueue(markOfflineDeviceMirrors, clock)
    this.hooks = {
      now: clock.now,
      setTimer: clock.setTimeout,
      clearTimer: clock.clearTimeout,
      isConfirmationInFlight: (deviceId) => state.openLinks.get(deviceId)?.pending === true,
      deferWipe: this.wipes.enqueue,
      wipe: (deviceId) => markOfflineDeviceMirrors([deviceId]),
    }
  }

  /** `isKnown`: the phone has been opening its link since the connection stands, so only the book must follow. */
  apply(client: LinkClient, record: PresenceSnapshot, { isKnown = false } = {}): void {
    const { state } = this
    const { deviceId, online, remoteControlEnabled } = record
    const isDisabledNow = online && remoteControlEnabled === false
    const wasDisabled = state.verdicts.get(deviceId)?.kind === 'disabled'
    const isHeldByDirectPath = !online && client.connectionFor(deviceId).hasOfflineDirectPath(deviceId)
    const effective = isHeldByDirectPath
      ? {
          ...record,
          online: true,
          remoteControlEnabled: isScopedPeer(deviceId) || (!state.isUnavailable(deviceId) && !wasDisabled),
        }
      : record

    markPresenceAvailabilityEpoch(state.presenceEpochs, deviceId)
    if (isHeldByDirectPath) this.heldByDirectPath.set(deviceId, record)
    else {
      this.heldByDirectPath.delete(deviceId)
      if (!isKnown) state.openLinks.delete(deviceId)
    }
    const { available, recovered } = updatePresenceAvailability(state.availability, effective, state.recoveryPending)
    state.publish(({ presenceVersion }) => ({
      lastPresenceSnapshot: effective,
      presenceVersion: presenceVersion + 1,
    }))

    if (available) {
      state.verdicts.delete(deviceId)
      this.keepMirrors(deviceId)
      restoreDeviceMirrors(deviceId)
      if (!recovered) return
      // Its user has switched remote control on again, or it has started anew: the farewell of before counts no more.
      state.suppressed.delete(deviceId)
      if (isKnown) this.effects.wakeCatalog(deviceId)
      else this.comeBack(deviceId)
      return
    }
    suspendRemoteProjectAliases(deviceId)
    this.condemn(deviceId, isDisabledNow || wasDisabled ? 'disabled' : 'presence')
    this.effects.cancelRecovery(deviceId)
    if (isDisabledNow) {
      this.effects.cancelCatalog(deviceId)
      this.keepMirrors(deviceId)
      purgeDisabledDeviceMirrors(deviceId)
    } else if (wasDisabled) this.keepMirrors(deviceId)
    else this.startWipe(deviceId)
  }

  /** The last way to the computer is gone. */
  noteRouteLost(client: LinkClient, deviceId: string): void {
    const record = this.heldByDirectPath.get(deviceId)
    if (record) this.apply(client, record)
  }

  /** The computer answered: that lifts what recovery concluded from its silence, never what presence said. */
  noteResponse(deviceId: string): void {
    const { availability, recoveryPending, verdicts } = this.state
    if (this.state.client && isSharedTaskPeer(deviceId)) this.state.raisePresenceVersion()
    const epoch = capturePresenceAvailabilityEpoch(responseEvidenceEpochs, deviceId)
    if (!reconcileOfflineVerdictAfterResponse(availability, recoveryPending, verdicts, deviceId, epoch)) return
    this.keepMirrors(deviceId)
    this.comeBack(deviceId)
  }

  /** A frame that only a running computer sends. */
  noteSignOfLife(deviceId: string): void {
    const { availability, recoveryPending, verdicts } = this.state
    reconcileAvailabilityAfterInboundFrame(availability, recoveryPending, verdicts, deviceId)
    this.keepMirrors(deviceId)
  }

  comeBack(deviceId: string): void {
    this.effects.wakeCatalog(deviceId)
    this.effects.recover(deviceId)
  }

  /** A fresh connection knows nothing yet, except that a switched-off computer stays switched off until it says so. */
  resetFor(client: LinkClient, connection: LinkConnection): void {
    const { availability, recoveryPending, verdicts } = this.state
    const belongs = (deviceId: string) => client.connectionFor(deviceId) === connection
    for (const deviceId of [...this.heldByDirectPath.keys()].filter(belongs)) this.heldByDirectPath.delete(deviceId)
    for (const deviceId of resetPresenceAvailabilityForConnection(availability, recoveryPending, belongs)) {
      if (!isScopedPeer(deviceId) && verdicts.get(deviceId)?.kind === 'disabled') {
        availability.set(deviceId, false)
        recoveryPending.delete(deviceId)
      } else verdicts.delete(deviceId)
      extendPresenceWipeTimerFloor(this.timers, availability, deviceId, RECONNECT_WIPE_FLOOR_MS, this.hooks)
    }
  }

  /** Recovery did not reach the computer. */
  markUnreachable(deviceId: string): void {
    suspendRemoteProjectAliases(deviceId)
    if (isSharedTaskPeer(deviceId)) {
      this.state.acknowledgements.delete(deviceId)
      clearDeviceResponsivenessTrackingFor(deviceId)
      this.state.raisePresenceVersion()
      return
    }
    this.state.availability.set(deviceId, false)
    this.condemn(deviceId, 'offline')
    this.startWipe(deviceId)
  }

  markRemoteDisabled(deviceId: string): void {
    this.keepMirrors(deviceId)
    this.state.availability.set(deviceId, false)
    this.condemn(deviceId, 'disabled')
    purgeDisabledDeviceMirrors(deviceId)
  }

  markReachable(deviceId: string): void {
    this.keepMirrors(deviceId)
    restoreDeviceMirrors(deviceId)
  }

  /** Ends the countdown after which an absent computer's copies are marked offline. */
  keepMirrors(deviceId: string): void {
    clearPresenceWipeTimer(this.timers, deviceId, this.hooks.clearTimer)
  }

  clear(): void {
    const { availability, presenceEpochs, recoveryPending, verdicts } = this.state
    clearPresenceWipeTimers(this.timers, this.hooks.clearTimer)
    this.wipes.clear()
    this.heldByDirectPath.clear()
    availability.clear()
    recoveryPending.clear()
    verdicts.clear()
    resetPresenceAvailabilityEpochs(presenceEpochs)
    resetPresenceAvailabilityEpochs(responseEvidenceEpochs)
  }

  private condemn(deviceId: string, kind: OfflineVerdict['kind']): void {
    const { recoveryPending, verdicts, acknowledgements } = this.state
    const responseEvidenceEpoch = capturePresenceAvailabilityEpoch(responseEvidenceEpochs, deviceId)
    verdicts.set(deviceId, { kind, responseEvidenceEpoch })
    recoveryPending.add(deviceId)
    clearDeviceResponsivenessTrackingFor(deviceId)
    acknowledgements.delete(deviceId)
  }

  private startWipe(deviceId: string): void {
    schedulePresenceWipeTimer(this.timers, this.state.availability, deviceId, PRESENCE_WIPE_DELAY_MS, this.hooks)
  }
}
