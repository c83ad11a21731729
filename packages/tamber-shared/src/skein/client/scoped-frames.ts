import type { DeviceLinkEnvelope, ProviderShareScope, ScopeRole, SharedTaskScope } from '../../envelope.ts'
import { isRecord } from '../../is-record.ts'
import { parseTransportAck, TRANSPORT_META_KEY } from '../../reliable-frames.ts'
import { parseProviderShareScope, parseSharedTaskScope } from '../../routing-scopes.ts'
import { parseProviderSharePeer, parseSharedTaskPeer } from '../../sharing/scoped-peers.ts'
import { delegationEndpointCertificate, type SkeinDelegation } from '../delegations.ts'

/** Who speaks: the guest of a shared task or provider share, or the side of its host. */
export type DelegatedSide = 'guest' | 'host'
export interface DelegatedPeerTarget {
  relayId: string
  transportKey: string
  delegation: SkeinDelegation
}

const KINDS: Record<DelegatedSide, ReadonlySet<string>> = {
  guest: new Set(['link-open', 'link-close', 'invoke', 'push']),
  host: new Set(['link-accept', 'link-close', 'invoke-result', 'push']),
}

/** By this id a host knows the guest of a delegation. */
export const guestRelayId = ({ id }: SkeinDelegation): string => `guest:${id}`
export const isGuestRelayId = (peerId: string): boolean => peerId.startsWith('guest:')

/** The envelope as the delegation lets it pass, with sender and scope as they are, not as they were claimed; else null. */
export function scopedFrame(
  delegation: SkeinDelegation,
  envelope: DeviceLinkEnvelope,
  side: DelegatedSide,
  endpoint: string = delegation.hostDeviceId,
): DeviceLinkEnvelope | null {
  const { guestDeviceId, resourceId, scope } = delegation
  const { kind, dst } = envelope
  if (!scope || !delegationEndpointCertificate(delegation, endpoint) || !KINDS[side].has(kind)) return null
  const isTask = delegation.kind === 'shared-task'
  if ((isTask ? envelope.providerShare : envelope.sharedTask) !== undefined) return null
  const target = scopeTargetOf(delegation, envelope)
  if (!target) return null
  const guest: ScopeRole = { role: 'guest', memberId: scope.memberId }
  const host: ScopeRole = { role: 'host' }

  if (side === 'host') {
    if (!isMember(target, scope.memberId) || dst !== guestDeviceId) return null
  } else {
    if (target.role !== 'host' || dst !== endpoint) return null
    if (kind === 'push' && !isAcknowledgement(envelope)) return null
  }
  const [source, receiver] = side === 'host' ? [host, guest] : [guest, host]
  const roles = { source, target: receiver }
  return {
    ...envelope,
    src: side === 'host' ? endpoint : guestDeviceId,
    ...(isTask
      ? { sharedTask: { sharedTaskId: resourceId, ...roles } }
      : { providerShare: { shareId: resourceId, ...roles } }),
  }
}

/** Where a peer of the delegation's resource is reached by whoever plays this side; null when it is none of its peers. */
export function delegatedPeerTarget(
  delegation: SkeinDelegation,
  peerId: string,
  side: DelegatedSide,
): DelegatedPeerTarget | null {
  const { scope, resourceId, guestDeviceId, guestTransportKey } = delegation
  const task = delegation.kind === 'shared-task' ? parseSharedTaskPeer(peerId) : null
  const share = delegation.kind === 'provider-share' ? parseProviderSharePeer(peerId) : null
  const peer = task ?? share
  if (!scope || !peer || (task?.sharedTaskId ?? share?.shareId) !== resourceId || peer.role === side) return null
  if (peer.role === 'guest') {
    if (peer.memberId !== scope.memberId || peer.deviceId !== guestDeviceId) return null
    return { relayId: guestRelayId(delegation), transportKey: guestTransportKey, delegation }
  }
  const certificate = delegationEndpointCertificate(delegation, peer.deviceId)
  return certificate ? { relayId: peer.deviceId, transportKey: certificate.transportKey, delegation } : null
}

/** Whether a host's envelope goes to the guest of this delegation. */
export function frameMatchesDelegation(delegation: SkeinDelegation, envelope: DeviceLinkEnvelope): boolean {
  const { scope, guestDeviceId } = delegation
  const target = scopeTargetOf(delegation, envelope)
  return !!scope && !!target && isMember(target, scope.memberId) && envelope.dst === guestDeviceId
}

function scopeTargetOf(
  delegation: SkeinDelegation,
  { sharedTask, providerShare }: DeviceLinkEnvelope,
): ScopeRole | null {
  const scope: SharedTaskScope | ProviderShareScope | null =
    delegation.kind === 'shared-task'
      ? parseSharedTaskScope(sharedTask, false)
      : parseProviderShareScope(providerShare, false)
  if (!scope) return null
  const resourceId = 'sharedTaskId' in scope ? scope.sharedTaskId : scope.shareId
  return resourceId === delegation.resourceId ? scope.target : null
}

const isMember = (role: ScopeRole, memberId: string): boolean => role.role === 'guest' && role.memberId === memberId

/** The one push that a guest may send. */
const isAcknowledgement = (envelope: DeviceLinkEnvelope): boolean =>
  isRecord(envelope.payload) &&
  !Object.hasOwn(envelope.payload, TRANSPORT_META_KEY) &&
  parseTransportAck(envelope) !== null
