/*
 * Packs a scope, a role and a device into one string and unpacks it again. The builders go through
 * peerId, which writes a JSON array and fills it up with tildes; the parsers go through parsePeer,
 * which strips the filling, checks the shape and rebuilds the text for comparison. Both halves
 * must therefore change together. A provider share differs from a shared task by a leading tag.
 */
import { providerShareIdentifier, sharedTaskDeviceId, sharedTaskIdentifier } from '../identifiers.ts'
import { parseJson } from '../read-record.ts'

/**
 * A device that is reached through a shared task or a provider share has an id of its own, which everything above the
 * client treats like any device id. The filling makes it longer than every plain one.
 */
const MIN_LENGTH = 129
const MAX_LENGTH = 2048
const PROVIDER_SHARE_TAG = 'provider-share'

type HostOrGuest = { role: 'host'; deviceId: string } | { role: 'guest'; memberId: string; deviceId: string }
export type SharedTaskPeer = HostOrGuest & { sharedTaskId: string }
export type ProviderSharePeer = HostOrGuest & { shareId: string }

export function sharedTaskHostPeer(sharedTaskId: string, deviceId: string): string {
  return peerId([], sharedTaskId, { role: 'host', deviceId })
}
export function sharedTaskGuestPeer(sharedTaskId: string, memberId: string, deviceId: string): string {
  return peerId([], sharedTaskId, { role: 'guest', memberId, deviceId })
}
export function providerShareHostPeer(shareId: string, deviceId: string): string {
  return peerId([PROVIDER_SHARE_TAG], shareId, { role: 'host', deviceId })
}
export function providerShareGuestPeer(shareId: string, memberId: string, deviceId: string): string {
  return peerId([PROVIDER_SHARE_TAG], shareId, { role: 'guest', memberId, deviceId })
}

export function parseSharedTaskPeer(text: unknown): SharedTaskPeer | null {
  const parsed = parsePeer(text, [])
  return parsed && { sharedTaskId: parsed.scopeId, ...parsed.peer }
}
export function parseProviderSharePeer(text: unknown): ProviderSharePeer | null {
  const parsed = parsePeer(text, [PROVIDER_SHARE_TAG])
  return parsed && { shareId: parsed.scopeId, ...parsed.peer }
}

export const isSharedTaskPeer = (text: unknown): boolean => parseSharedTaskPeer(text) !== null
export const isProviderSharePeer = (text: unknown): boolean => parseProviderSharePeer(text) !== null
export const isScopedPeer = (text: unknown): boolean => isSharedTaskPeer(text) || isProviderSharePeer(text)

/**
 * The array holds the tag if there is one, then scope, role, member and device; a host has null as
 * its member. A non-empty tag also selects the other identifier function.
 */
function peerId(tag: string[], scopeId: string, peer: HostOrGuest): string {
  const identifier = tag.length > 0 ? providerShareIdentifier : sharedTaskIdentifier
  const memberId = peer.role === 'guest' ? identifier(peer.memberId) : null
  const fields = [...tag, identifier(scopeId), peer.role, memberId, sharedTaskDeviceId(peer.deviceId)]
  // Text of 21 characters gets 108 tildes, and text already 129 long gets none.
  return JSON.stringify(fields).padEnd(MIN_LENGTH, '~')
}

function parsePeer(text: unknown, tag: string[]): { scopeId: string; peer: HostOrGuest } | null {
  if (typeof text !== 'string' || text.length < MIN_LENGTH || text.length > MAX_LENGTH) return null
  let end = text.length
  // The JSON ends in a bracket, so trailing tildes can belong to the filling alone.
  while (text[end - 1] === '~') end--
  const fields = parseJson(text.slice(0, end))
  // A shared task has four fields and a provider share five, so neither parser accepts the other's
  // text.
  if (!Array.isArray(fields) || fields.length !== tag.length + 4 || tag.some((part, at) => fields[at] !== part)) {
    return null
  }
  const [scopeId, role, memberId, deviceId] = fields.slice(tag.length)
  // A host must carry null as its member; a guest's member goes through the identifier function
  // when the text is rebuilt.
  if (role !== 'guest' && (role !== 'host' || memberId !== null)) return null
  const peer: HostOrGuest = role === 'host' ? { role, deviceId } : { role, memberId, deviceId }
  // If peerId throws on one of these fields while rebuilding, the text counts as no peer.
  try {
    // One peer, one id: any other spelling would count as a second device.
    return peerId(tag, scopeId, peer) === text ? { scopeId, peer } : null
  } catch {
    return null
  }
}
