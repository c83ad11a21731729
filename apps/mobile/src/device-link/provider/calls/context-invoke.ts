import { isSharedTaskPeer } from '@/labels/computers/scoped-peers'
import { DeviceLinkError } from '../../client/device-link-error'
import { tryMobilePeerInvoke } from '../../media/peer-hooks'
import { withAccessRevokedHandling } from '../access-revocation'
import type { LinkClient } from '../connection/link-client'
import type { DeviceInvokeOptions } from '../device-link-types'
import type { DeviceLinks } from '../links/device-links'
import type { ProviderState } from '../provider-state'
import { sendInvokeWithAccessHandling, unwrapInvoke } from './device-invoke'
import { invokeWithHistoryViewCapability } from './history-view-access'
import { isLowPriorityRead, type LowPriorityReadGate } from './low-priority-reads'

export interface ContextInvokeParts {
  state: ProviderState
  links: DeviceLinks
  lowPriorityReads: LowPriorityReadGate
}

/** One call as a screen makes it. What may change while it waits is tested again at each step, last before it is written. */
export async function invokeOnDevice<Result>(
  { state, links, lowPriorityReads }: ContextInvokeParts,
  client: LinkClient,
  deviceId: string,
  channel: string,
  args: unknown[],
  { preSend, background, signal }: DeviceInvokeOptions = {},
): Promise<Result> {
  const check = () => {
    if (state.client !== client) throw new DeviceLinkError('NOT_CONNECTED', 'link changed')
    links.checkAvailable(deviceId)
    preSend?.()
  }
  check()

  const openLink = async () => {
    const link = links.track(client, deviceId)
    const accept = await link.request
    check()
    if (state.openLinks.get(deviceId) !== link)
      throw new DeviceLinkError('NOT_CONNECTED', 'history link was superseded')
    return accept
  }
  const call = async (): Promise<Result> => {
    const answer = isSharedTaskPeer(deviceId) ? null : await tryMobilePeerInvoke(deviceId, channel, args)
    check()
    if (answer) return withAccessRevokedHandling(deviceId, async () => unwrapInvoke<Result>(answer, channel))
    return sendInvokeWithAccessHandling<Result>(client, deviceId, channel, args, { preSend: check, background, signal })
  }
  const send = () => invokeWithHistoryViewCapability(channel, openLink, call)

  if (!isLowPriorityRead(channel)) return send()
  // A caller's own check and signal belong to that caller alone.
  const key = preSend || signal ? null : JSON.stringify([deviceId, channel, args, background ?? null])
  return lowPriorityReads.run(key, async () => {
    // While it waited for its turn, the direct way may have become another account's.
    check()
    return send()
  })
}
