import { DL_SUBSCRIBE_CHANNEL, DL_UNSUBSCRIBE_CHANNEL } from 'tamber-shared/channels'
import type { LinkAcceptPayload } from 'tamber-shared/envelope'
import { MOBILE_CONTROLLER_CAPABILITIES, PROTOCOL_VERSION } from 'tamber-shared/protocol'
import type { InvokeResult } from '../../client/client-types'
import { withAccessRevokedHandling } from '../access-revocation'
import { ensureOnlineForRequest, unwrapInvoke } from '../calls/device-invoke'
import {
  acquireDeviceSendSlot,
  classifyDeviceSendFailure,
  classifyLinkOpenFailure,
  settleDeviceSend,
} from '../calls/device-send-slots'
import type { SendTicket } from '../calls/responsiveness-breaker'
import type { LinkClient } from '../connection/link-client'
import { isInvokeResultReachabilityEvidence, markRemoteResponseEvidence } from '../presence/response-evidence'

/** How the phone introduces itself to a computer. */
export interface ControllerIdentity {
  controllerName: string
  appVersion: string
}

export interface OpenLinkOptions {
  allowProbe?: boolean
  /** Throws when the computer must not be asked now; runs before anything happens and once more before the frame goes. */
  checkAvailable?: () => void
  skipSendSlot?: boolean
}

/** A computer that runs accepts at once. The offer travels only once, so a lost one must not hold up the next for long. */
const LINK_OPEN_TIMEOUT_MS = 15_000

export async function sendOpenLink(
  client: LinkClient,
  deviceId: string,
  identity: ControllerIdentity,
  { allowProbe = false, checkAvailable, skipSendSlot = false }: OpenLinkOptions = {},
): Promise<LinkAcceptPayload> {
  checkAvailable?.()
  const ticket = skipSendSlot ? null : acquireDeviceSendSlot(deviceId, undefined, { allowProbe })
  await whenReachable(client, deviceId, ticket)
  try {
    checkAvailable?.()
    const offer = { ...identity, protocolVersion: PROTOCOL_VERSION, capabilities: MOBILE_CONTROLLER_CAPABILITIES }
    const accept = await client.openLink(deviceId, offer, LINK_OPEN_TIMEOUT_MS)
    if (ticket) settleDeviceSend(deviceId, ticket, 'inconclusive')
    markRemoteResponseEvidence(deviceId)
    return accept
  } catch (error) {
    if (ticket) settleDeviceSend(deviceId, ticket, classifyLinkOpenFailure(error))
    throw error
  }
}

/** False when the guard stopped it before anything was sent. */
export async function sendSubscribe(
  client: LinkClient,
  deviceId: string,
  identity: ControllerIdentity,
  topics: readonly string[],
  guard?: () => boolean,
): Promise<boolean> {
  const { controllerName } = identity
  const request = () =>
    guard && !guard() ? null : { topics, controllerName, capabilities: MOBILE_CONTROLLER_CAPABILITIES }
  return sendTopicRequest(client, deviceId, DL_SUBSCRIBE_CHANNEL, request)
}

const NOT_SENT = new Error('subscribe-not-sent')

export async function sendSubscribeWithAccessHandling(
  client: LinkClient,
  deviceId: string,
  identity: ControllerIdentity,
  topics: readonly string[],
  guard?: () => boolean,
): Promise<boolean> {
  try {
    // A request that was never sent must not count as regained access, so it leaves the handling as a failure.
    return await withAccessRevokedHandling(deviceId, async () => {
      if (!(await sendSubscribe(client, deviceId, identity, topics, guard))) throw NOT_SENT
      return true
    })
  } catch (error) {
    if (error === NOT_SENT) return false
    throw error
  }
}

export async function sendUnsubscribe(
  client: LinkClient,
  deviceId: string,
  topics: readonly string[],
  keep: (topic: string) => boolean = () => true,
): Promise<void> {
  await sendTopicRequest(client, deviceId, DL_UNSUBSCRIBE_CHANNEL, () => {
    const left = topics.filter(keep)
    return left.length > 0 ? { topics: left } : null
  })
}

async function sendTopicRequest(
  client: LinkClient,
  deviceId: string,
  channel: string,
  /** Asked once the computer is within reach, when it can see the latest state; null: nothing to send. */
  buildRequest: () => object | null,
): Promise<boolean> {
  const ticket = acquireDeviceSendSlot(deviceId)
  await whenReachable(client, deviceId, ticket)
  const request = buildRequest()
  if (!request) {
    settleDeviceSend(deviceId, ticket, 'inconclusive')
    return false
  }
  let result: InvokeResult
  try {
    result = await client.invoke(deviceId, { channel, args: [request] })
  } catch (error) {
    settleDeviceSend(deviceId, ticket, classifyDeviceSendFailure(error))
    throw error
  }
  settleDeviceSend(deviceId, ticket, 'inconclusive')
  if (isInvokeResultReachabilityEvidence(result)) markRemoteResponseEvidence(deviceId)
  unwrapInvoke(result, channel)
  return true
}

async function whenReachable(client: LinkClient, deviceId: string, ticket: SendTicket | null): Promise<void> {
  try {
    await ensureOnlineForRequest(client, deviceId)
  } catch (error) {
    if (ticket) settleDeviceSend(deviceId, ticket, 'inconclusive')
    throw error
  }
}
