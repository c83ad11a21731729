/*
 * Finds the live connection through which a shared task's files pass. One lookup starts from a
 * peer id and also says who receives, the other from the slot and network of a media key. Both
 * look for a route in the book of the current state and then for its connection. Null means that
 * no route matches, while a retired or unconnected route throws, so the two cases stay apart.
 */
import { skeinMediaBinding } from 'tamber-shared/skein'
import type { PortableSkeinClient } from 'tamber-shared/skein/client/signed-client'
import type { SkeinEngine } from 'tamber-shared/skein/engine/engine-types'
import type { SkeinMediaKey } from 'tamber-shared/skein/media-keys'
import { sharingMediaSlot } from 'tamber-shared/skein/sharing/media-slot'
import { MobileSkeinEngine } from '@/device-link/skein/skein-engine'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { CodedError } from '@/lib/coded-error'
import { routeKey } from './sharing-records'
import { currentSharingState, type SkeinSharingLive } from './sharing-state'

/** Through what files of a shared task pass, while the phone is connected there. */
export interface SharingMediaSource {
  api: PortableSkeinClient
  slot: string
  binding: string
  newEngine(guard: () => void): Promise<SkeinEngine>
}
export interface SharingMediaTarget extends SharingMediaSource {
  /** By which its network knows the computer. */
  recipient: string
  transportKey: string
  sharedTaskId: string
}

const sourceOf = ({ api, native, signer }: SkeinSharingLive, slot: string): SharingMediaSource => ({
  ...{ api, slot, binding: skeinMediaBinding(slot) },
  // UDP is switched off after the spread, so it overrides the connection's own setting. The
  // engine's check covers both the caller and the signer.
  newEngine: (guard) =>
    MobileSkeinEngine.create({ ...native, udp: false }, () => {
      guard()
      signer.assertCurrent()
    }),
})

/** Null for whatever is no task of somebody else's network. */
export function mobileSkeinSharingMediaTarget(peerId: string): SharingMediaTarget | null {
  const peer = parseSharedTaskPeer(peerId)
  const state = currentSharingState()
  if (!peer || !state) return null
  state.guard()
  const { sharedTaskId } = peer
  // The kind is compared too, since a route's key consists of kind and id, and the id alone may
  // occur twice.
  const route = state.book.routes.find(({ kind, resourceId }) => kind === 'shared-task' && resourceId === sharedTaskId)
  if (!route) return null
  const live = state.live.get(routeKey(route))
  // A retired route ends in the error below, not in null.
  const target = route.retired ? null : live?.socket?.scopedPeerTarget(peerId)
  if (!live || !target) throw new CodedError('SKEIN_MEDIA_PEER_UNAVAILABLE')
  const { relayId: recipient, transportKey } = target
  return { ...sourceOf(live, sharingMediaSlot(route)), recipient, transportKey, sharedTaskId }
}

/** Null for media of the phone's own network. */
export function mobileSkeinSharingMediaSource({
  slot,
  networkId,
  sharedTask,
}: Pick<SkeinMediaKey, 'slot' | 'networkId' | 'sharedTask'>): SharingMediaSource | null {
  const state = currentSharingState()
  if (!state) return null
  state.guard()
  // Routes don't store their slot, so it is worked out for each one in the network and compared.
  const route = state.book.routes.find((one) => one.networkId === networkId && sharingMediaSlot(one) === slot)
  if (!route) return null
  if (route.retired || (sharedTask && sharedTask.sharedTaskId !== route.resourceId))
    throw new CodedError('SKEIN_MEDIA_SCOPE_MISMATCH')
  const live = state.live.get(routeKey(route))
  // No socket is needed here, unlike for a target, because the computer is not looked up.
  if (!live) throw new CodedError('SKEIN_MEDIA_SOURCE_UNAVAILABLE')
  return sourceOf(live, slot)
}
