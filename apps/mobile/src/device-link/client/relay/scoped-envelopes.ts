/*
 * Translates envelopes between the app's form, where `src` and `dst` may be scoped peer ids, and
 * the relay's form, with plain device ids and a `sharedTask` or `providerShare` scope beside them.
 * Outbound, `dst` decides: a provider share peer is tried first, then a shared task peer, and an
 * envelope to a plain device passes unchanged. Inbound, the scope member that is present decides,
 * and its roles serve to rebuild the scoped ids. Encoding throws on a bad envelope, while
 * decodeScopedEnvelope answers null.
 */
import {
  type DeviceLinkEnvelope,
  type ProviderShareScope,
  ROUTED_KINDS,
  type ScopeRole,
  type SharedTaskScope,
} from 'tamber-shared/envelope'
import { sharedTaskDeviceId } from 'tamber-shared/identifiers'
import { isRecord } from 'tamber-shared/is-record'
import { PROVIDER_SHARE_RELAY_CAPABILITY, SHARED_TASK_RELAY_CAPABILITY } from 'tamber-shared/protocol'
import { parseProviderShareScope, parseSharedTaskScope } from 'tamber-shared/routing-scopes'
import {
  parseProviderSharePeer,
  parseSharedTaskPeer,
  providerShareGuestPeer,
  providerShareHostPeer,
  sharedTaskGuestPeer,
  sharedTaskHostPeer,
} from '@/labels/computers/scoped-peers'
import { DeviceLinkError } from '../device-link-error'

/** Which scopes the current relay routes, by its hello-ack. */
export interface ScopeSupport {
  sharedTask: boolean
  providerShare: boolean
}

/** The form that goes on the wire: a plain device id, with the scope beside it. Throws what cannot be sent. */
export function encodeScopedEnvelope(envelope: DeviceLinkEnvelope, support: ScopeSupport): DeviceLinkEnvelope {
  const shared = encodeProviderShareEnvelope(envelope, support.providerShare)
  if (shared) return shared
  // The scope on the wire is derived from a scoped `dst`, so one that the caller set beside any
  // other `dst` is refused and not passed on.
  if (envelope.providerShare !== undefined) {
    throw new DeviceLinkError('BAD_REQUEST', 'provider share scope requires a scoped local peer')
  }
  return encodeSharedTaskEnvelope(envelope, support.sharedTask)
}

/** The phone's form of an inbound envelope, with scoped peer ids; null for a scope that is invalid or was not agreed. */
export function decodeScopedEnvelope(envelope: DeviceLinkEnvelope, support: ScopeSupport): DeviceLinkEnvelope | null {
  try {
    // With both scopes set this branch is taken, and decodeProviderShareEnvelope then returns
    // null, so the frame is dropped and not read as one of the two.
    if (envelope.providerShare !== undefined) return decodeProviderShareEnvelope(envelope, support.providerShare)
    if (envelope.sharedTask !== undefined) return decodeSharedTaskEnvelope(envelope, support.sharedTask)
    // Without a scope the ids must be plain. The results are not used: the calls are here to
    // throw, which the catch turns into null. Without them a frame whose `src` is already written
    // as a scoped peer id would pass for that peer.
    if (envelope.src !== undefined) sharedTaskDeviceId(envelope.src)
    if (envelope.dst !== undefined) sharedTaskDeviceId(envelope.dst)
    if (envelope.kind === 'relay-error' && isRecord(envelope.payload) && envelope.payload.dst !== undefined) {
      sharedTaskDeviceId(envelope.payload.dst)
    }
    return envelope
  } catch {
    return null
  }
}

/** Null when the envelope goes to no peer of a provider share. */
export function encodeProviderShareEnvelope(
  envelope: DeviceLinkEnvelope,
  supported: boolean,
): DeviceLinkEnvelope | null {
  const peer = parseProviderSharePeer(envelope.dst)
  if (!peer) return null
  assertSendable(envelope, supported, 'provider share', PROVIDER_SHARE_RELAY_CAPABILITY)
  // `src` and both scopes are left out of the copy, so what the caller put there does not reach
  // the relay; the new scope comes from the peer id alone.
  const { src, sharedTask, providerShare, ...rest } = envelope
  return { ...rest, dst: peer.deviceId, providerShare: { shareId: peer.shareId, target: roleOf(peer) } }
}

/** The envelope itself when it goes to no peer of a shared task. */
export function encodeSharedTaskEnvelope(envelope: DeviceLinkEnvelope, supported: boolean): DeviceLinkEnvelope {
  const peer = parseSharedTaskPeer(envelope.dst)
  if (!peer) {
    if (envelope.sharedTask !== undefined) {
      throw new DeviceLinkError('BAD_REQUEST', 'shared scope requires a scoped local peer')
    }
    // Called for its throw on an id that is not plain. Otherwise the same object goes out, with
    // its `src` untouched.
    if (envelope.dst !== undefined) sharedTaskDeviceId(envelope.dst)
    return envelope
  }
  assertSendable(envelope, supported, 'shared task', SHARED_TASK_RELAY_CAPABILITY)
  const { src, sharedTask, ...rest } = envelope
  return { ...rest, dst: peer.deviceId, sharedTask: { sharedTaskId: peer.sharedTaskId, target: roleOf(peer) } }
}

/**
 * May throw on a bad device id, besides returning null; it is the catch in decodeScopedEnvelope
 * that makes null of both. The same holds for decodeSharedTaskEnvelope.
 */
export function decodeProviderShareEnvelope(
  envelope: DeviceLinkEnvelope,
  supported: boolean,
): DeviceLinkEnvelope | null {
  if (!supported || envelope.sharedTask !== undefined) return null
  // The second argument is false for a relay-error, the one kind that withScopedPeers accepts
  // without a source.
  const scope = parseProviderShareScope(envelope.providerShare, envelope.kind !== 'relay-error')
  return scope && withScopedPeers(envelope, scope, (role, deviceId) => providerSharePeer(scope, role, deviceId))
}

export function decodeSharedTaskEnvelope(envelope: DeviceLinkEnvelope, supported: boolean): DeviceLinkEnvelope | null {
  if (!supported) return null
  const scope = parseSharedTaskScope(envelope.sharedTask, envelope.kind !== 'relay-error')
  return scope && withScopedPeers(envelope, scope, (role, deviceId) => sharedTaskPeer(scope, role, deviceId))
}

/**
 * Puts scoped ids back in place of the plain ones. `peerOf` makes a peer id from a role and a
 * device id, which lets both types of scope share this code. The scope member stays on the result.
 */
function withScopedPeers(
  envelope: DeviceLinkEnvelope,
  scope: { target: ScopeRole; source?: ScopeRole },
  peerOf: (role: ScopeRole, deviceId: string) => string,
): DeviceLinkEnvelope | null {
  // Here the target role belongs to `payload.dst`, and the envelope's own `src` and `dst` stay as
  // they are. With target guest m1 in share s1, 'phone' becomes the guest peer of s1, m1 and
  // 'phone'.
  if (envelope.kind === 'relay-error') {
    const { payload } = envelope
    if (!isRecord(payload)) return null
    return { ...envelope, payload: { ...payload, dst: peerOf(scope.target, sharedTaskDeviceId(payload.dst)) } }
  }
  if (!ROUTED_KINDS.has(envelope.kind) || !scope.source) return null
  return {
    ...envelope,
    src: peerOf(scope.source, sharedTaskDeviceId(envelope.src)),
    dst: peerOf(scope.target, sharedTaskDeviceId(envelope.dst)),
  }
}

function providerSharePeer(scope: ProviderShareScope, role: ScopeRole, deviceId: string): string {
  return role.role === 'host'
    ? providerShareHostPeer(scope.shareId, deviceId)
    : providerShareGuestPeer(scope.shareId, role.memberId, deviceId)
}
function sharedTaskPeer(scope: SharedTaskScope, role: ScopeRole, deviceId: string): string {
  return role.role === 'host'
    ? sharedTaskHostPeer(scope.sharedTaskId, deviceId)
    : sharedTaskGuestPeer(scope.sharedTaskId, role.memberId, deviceId)
}

/**
 * Copies the members of the role alone. A parsed peer also holds its device id and the id of its
 * share or task, which would otherwise end up inside `target`.
 */
function roleOf(peer: ScopeRole): ScopeRole {
  return peer.role === 'host' ? { role: 'host' } : { role: 'guest', memberId: peer.memberId }
}

function assertSendable(envelope: DeviceLinkEnvelope, supported: boolean, scope: string, capability: string): void {
  // Support is checked before the kind, so a ping to a scope that the relay does not route fails
  // with VERSION_MISMATCH, not BAD_REQUEST.
  if (!supported) throw new DeviceLinkError('VERSION_MISMATCH', `${scope} routing requires ${capability}`)
  if (!ROUTED_KINDS.has(envelope.kind)) throw new DeviceLinkError('BAD_REQUEST', `invalid ${scope} frame kind`)
}
