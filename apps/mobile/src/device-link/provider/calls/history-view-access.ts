import { HOST } from 'tamber-shared/channels'
import type { LinkAcceptPayload } from 'tamber-shared/envelope'
import { DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1 } from 'tamber-shared/protocol'
import { DeviceLinkError } from '../../client/device-link-error'

const HISTORY_VIEW_CHANNELS: ReadonlySet<string> = new Set([
  HOST.messagesView.channel,
  HOST.messagesWorkDetails.channel,
  HOST.messagesViewIntent.channel,
])

/** Only hosts that announce history views are asked for them; older ones would refuse in words that nobody can match. */
export async function invokeWithHistoryViewCapability<Result>(
  channel: string,
  openLink: () => Promise<LinkAcceptPayload>,
  invoke: () => Promise<Result>,
): Promise<Result> {
  if (HISTORY_VIEW_CHANNELS.has(channel)) {
    const { capabilities } = await openLink()
    if (!capabilities?.includes(DEVICE_LINK_CAPABILITY_HISTORY_VIEW_V1)) {
      throw new DeviceLinkError('CHANNEL_NOT_ALLOWED', '[CHANNEL_NOT_ALLOWED] History view is unavailable')
    }
  }
  return invoke()
}
