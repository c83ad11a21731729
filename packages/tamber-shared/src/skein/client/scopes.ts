import type { DeviceLinkEnvelope } from '../../envelope.ts'
import type { Roster } from './roster.ts'
import {
  type DelegatedPeerTarget,
  delegatedPeerTarget,
  frameMatchesDelegation,
  isGuestRelayId,
  scopedFrame,
} from './scoped-frames.ts'

interface Address {
  frame: DeviceLinkEnvelope
  target?: string
}

/** What may pass between this device and others: everything within the account, and with guests what they were let into. */
export class Scopes {
  private readonly roster: Roster
  private readonly deviceId: string
  /** This device itself is the guest. */
  private readonly isGuest: boolean

  constructor(roster: Roster, deviceId: string, isGuest: boolean) {
    this.roster = roster
    this.deviceId = deviceId
    this.isGuest = isGuest
  }

  /** Whom the envelope goes to and what of it may go there; null when nothing may. */
  address(envelope: DeviceLinkEnvelope): Address | null {
    const { dst, sharedTask, providerShare } = envelope
    const { ownDelegation, delegations } = this.roster
    if (this.isGuest) {
      const frame = ownDelegation && scopedFrame(ownDelegation, envelope, 'guest', dst)
      return frame && { frame, target: frame.dst }
    }
    if (!sharedTask && !providerShare) return { frame: envelope, target: dst }
    for (const [target, delegation] of delegations) {
      if (!this.roster.isAuthorized(target) || !frameMatchesDelegation(delegation, envelope)) continue
      const frame = scopedFrame(delegation, envelope, 'host', this.deviceId)
      return frame && { frame, target }
    }
    return null
  }

  /** The envelope as the other side's rights let it leave; null when they don't. */
  outgoing(peerId: string, envelope: DeviceLinkEnvelope): DeviceLinkEnvelope | null {
    const { ownDelegation, delegations } = this.roster
    if (this.isGuest) return ownDelegation && scopedFrame(ownDelegation, envelope, 'guest', peerId)
    const guest = delegations.get(peerId)
    if (guest) return scopedFrame(guest, envelope, 'host', this.deviceId)
    return isGuestRelayId(peerId) ? null : envelope
  }

  /** The same for what comes in; undefined for a device of the same account, which has no such limits. */
  incoming(peerId: string, envelope: DeviceLinkEnvelope): DeviceLinkEnvelope | null | undefined {
    const { ownDelegation, delegations } = this.roster
    if (this.isGuest) return ownDelegation && scopedFrame(ownDelegation, envelope, 'host', peerId)
    const guest = delegations.get(peerId)
    if (guest) return scopedFrame(guest, envelope, 'guest', this.deviceId)
    return isGuestRelayId(peerId) ? null : undefined
  }

  /** Where a peer of a shared task or provider share is reached. */
  targetOf(peerId: string): DelegatedPeerTarget | null {
    const { roster } = this
    if (this.isGuest) {
      const target = roster.ownDelegation && delegatedPeerTarget(roster.ownDelegation, peerId, 'guest')
      return target && roster.isAuthorized(target.relayId) ? target : null
    }
    for (const [id, delegation] of roster.delegations) {
      const target = roster.isAuthorized(id) && delegatedPeerTarget(delegation, peerId, 'host')
      if (target) return target
    }
    return null
  }
}
