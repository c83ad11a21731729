/*
 * Checks over the device link that a stored input may still go to its session. It reads the
 * resource first and the session second, and returns quietly when both fit. Its own refusals are
 * thrown errors whose bracketed prefix tells a failed precondition from a device that is still
 * busy.
 */
import { HOST } from 'tamber-shared/channels'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { i18n } from '@/i18n/i18n'
import { asRecord } from '@/lib/read-record'
import { getRemoteResource } from '@/resources/read-remote-resource'
import { conversationSessionId } from '@/resources/remote-collection-rows'
import type { OutboxRecord } from './outbox-record'

const changed = (what: string) => new Error(`[PRECONDITION_FAILED] Resource ${what}`)

/** The input goes out only while its resource is ready and still talks through this session. */
export async function validateOutboxResourceBinding(
  invoke: DeviceInvoke,
  deviceId: string,
  sessionId: string,
  expected: NonNullable<OutboxRecord['resourceRef']>,
): Promise<void> {
  const item = await getRemoteResource(invoke, { deviceId, deviceName: deviceId }, expected, i18n.language)
  const invitation = item.blocks?.find(({ id, primitive }) => id === 'invitation' && primitive === 'status')
  const stage = invitation?.data?.stage
  if (stage === 'failed') throw changed('preparation failed')
  // A resource without an invitation block has no stage and passes here as ready.
  if (stage !== undefined && stage !== 'ready') throw new Error('[DEVICE_LINK_BUSY] Resource preparing')
  if (conversationSessionId({ item }) !== sessionId) throw changed('conversation changed')
  const session = asRecord(await invoke(deviceId, HOST.getSession.channel, [sessionId]))
  const isBot = expected.kind !== 'bot' || session?.source === 'bot'
  // The id test comes first and also catches a missing session, so the plain read of status after
  // it cannot fail. The bot source is demanded only for a resource of kind bot.
  if (session?.id !== sessionId || session.status !== 'active' || !isBot) throw changed('conversation unavailable')
}
