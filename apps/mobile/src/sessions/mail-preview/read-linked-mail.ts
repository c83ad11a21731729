import { parseRemoteResourceRef } from 'tamber-shared/remote-resource-requests'
import type { DeviceInvoke } from '@/device-link/provider/device-link-types'
import { sleep } from '@/lib/clock'
import { asRecord, matches, readText, type UnknownRecord } from '@/lib/read-record'
import { getRemoteResource } from '@/resources/read-remote-resource'
import { type MailMessage, type MailReaderChoice, parseMailMessage, parseMailReaderChoices } from './mail-message'

const PRIMITIVE = 'mail-message'
/** Nobody waits longer for a link to open. */
const PATIENCE_MS = 3_000

export interface MailPlace {
  deviceId: string
  sessionId: string
}
export interface LinkedMail {
  /** Null when the computer gave none. */
  message: MailMessage | null
  /** Why there is none, where the computer says it. */
  reason: 'unavailable' | 'notReady' | null
  /** The card of a draft that answers this mail. */
  draftCallId: string | null
  providerId: string | null
  providers: MailReaderChoice[]
}

async function readBlock(
  invoke: DeviceInvoke,
  { deviceId, sessionId }: MailPlace,
  url: string,
  query?: string,
): Promise<UnknownRecord | null> {
  const id = JSON.stringify([sessionId, url, query !== undefined])
  const ref = parseRemoteResourceRef({ collectionId: 'mail-messages', kind: 'message', id })
  // No computer takes a name as long as some addresses are.
  if (!ref) return null
  const mail = await getRemoteResource(invoke, { deviceId, deviceName: deviceId }, ref, '', [PRIMITIVE], query)
  return asRecord(mail.blocks?.[0]?.data)
}

/** Whether the computer can show what lies at the address as a mail. */
export async function isLinkedMail(invoke: DeviceInvoke, place: MailPlace, url: string): Promise<boolean> {
  if (!url.startsWith('https://')) return false
  const asked = readBlock(invoke, place, url).then(
    (data) => data?.supported === true,
    () => false,
  )
  return Promise.race([asked, sleep(PATIENCE_MS).then(() => false)])
}

/** Opens the mail, which marks it as read. */
export async function readLinkedMail(
  invoke: DeviceInvoke,
  place: MailPlace,
  url: string,
  wantedProvider?: string,
): Promise<LinkedMail> {
  const query = wantedProvider === undefined ? 'open' : JSON.stringify({ opened: true, providerId: wantedProvider })
  const data = await readBlock(invoke, place, url, query)
  const providerId = readText(data?.providerId)
  const isWanted = wantedProvider === undefined || providerId === wantedProvider
  const message = isWanted ? parseMailMessage(data?.message) : null
  const isNotReady = data?.error === 'MAIL_PROVIDER_NOT_READY'
  return {
    ...{ message, providerId, providers: parseMailReaderChoices(data?.providers) },
    reason: data?.supported === false ? 'unavailable' : isNotReady ? 'notReady' : null,
    draftCallId: message && matches(/^[a-zA-Z0-9_-]{1,128}$/, data?.draftCallId) ? data.draftCallId : null,
  }
}
