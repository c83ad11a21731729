import type { DeviceLinkOperations } from '@/device-link/provider/device-link-types'
import { purgeDeviceMirrors } from '@/device-link/provider/device-mirrors'

/** The user takes no part in the task any more: nothing of it stays, neither in the lists nor on disk. */
export function forgetSharedTaskPeer(peer: string, { closeLink }: Pick<DeviceLinkOperations, 'closeLink'>): void {
  closeLink(peer)
  purgeDeviceMirrors(peer)
}
