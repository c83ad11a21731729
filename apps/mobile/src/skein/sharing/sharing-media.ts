import { skeinMediaBinding } from 'tamber-shared/skein'
import type { SkeinMediaKey } from 'tamber-shared/skein/media-keys'
import { sharingMediaSlot } from 'tamber-shared/skein/sharing/media-slot'
import { parseSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { CodedError } from '@/lib/coded-error'
import { routeKey } from './sharing-records'
import { currentSharingState, type SkeinSharingLive } from './sharing-state'

/** Through what files of a shared task pass, while the phone is connected there. */
export interface SharingMediaSource extends SkeinSharingLive {
  slot: string
  binding: string
}
export interface SharingMediaTarget extends SharingMediaSource {
  /** By which its network knows the computer. */
  recipient: string
  transportKey: string
  sharedTaskId: string
}

/** Null for whatever is no task of somebody else's network. */
export function mobileSkeinSharingMediaTarget(peerId: string): SharingMediaTarget | null {
  const peer = parseSharedTaskPeer(peerId)
  const state = currentSharingState()
  if (!peer || !state) return null
  state.guard()
  const { sharedTaskId } = peer
  const route = state.book.routes.find(({ kind, resourceId }) => kind === 'shared-task' && resourceId === sharedTaskId)
  if (!route) return null
  const live = state.live.get(routeKey(route))
  const target = route.retired ? null : live?.socket?.scopedPeerTarget(peerId)
  if (!live || !target) throw new CodedError('SKEIN_MEDIA_PEER_UNAVAILABLE')
  const slot = sharingMediaSlot(route)
  const { relayId: recipient, transportKey } = target
  return { ...live, slot, binding: skeinMediaBinding(slot), recipient, transportKey, sharedTaskId }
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
  const route = state.book.routes.find((one) => one.networkId === networkId && sharingMediaSlot(one) === slot)
  if (!route) return null
  if (route.retired || (sharedTask && sharedTask.sharedTaskId !== route.resourceId))
    throw new CodedError('SKEIN_MEDIA_SCOPE_MISMATCH')
  const live = state.live.get(routeKey(route))
  if (!live) throw new CodedError('SKEIN_MEDIA_SOURCE_UNAVAILABLE')
  return { ...live, slot, binding: skeinMediaBinding(slot) }
}
