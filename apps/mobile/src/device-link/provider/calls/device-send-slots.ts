import { INVOKE_TIMEOUT } from 'tamber-shared/protocol'
import { DeviceLinkError } from '../../client/device-link-error'
import { type LocalNetworkSnapshot, localNetworkStore } from '../local-network-store'
import { revokedDevicesStore } from '../revoked-devices'
import {
  createDeviceUnresponsiveError,
  DEVICE_RESPONSIVENESS_PROBE_CHANNEL,
  deviceBreaker,
} from '../unresponsive-devices'
import type { SendOutcome, SendTicket } from './responsiveness-breaker'

/** An answer here comes from a part of the host that runs even while the rest hangs. */
export const BREAKER_NEUTRAL_INVOKE_CHANNELS: ReadonlySet<string> = new Set([
  'device-link:media:fetch',
  'device-link:voice:credential-sync',
  'device-link:voice:dictionary-learning',
  'device-link:voice:transcribe',
])
const LINK_OPEN_ANSWERS: ReadonlySet<string> = new Set(['DEVICE_OFFLINE', 'REMOTE_DISABLED', 'VERSION_MISMATCH'])

interface SendCircumstances {
  wasActive: boolean
  lifecycleEpoch: number
  network: LocalNetworkSnapshot
}

let isAppActive = true
let lifecycleEpoch = 0
const circumstances = new WeakMap<SendTicket, SendCircumstances>()

/** Called on every change of the app's state: a wait that spans a trip to the background proves nothing. */
export function noteAppLifecycleState(state: string): void {
  const active = state === 'active'
  if (active === isAppActive) return
  isAppActive = active
  lifecycleEpoch += 1
}

/** Every send to a computer takes a slot first and settles it in the end, whatever happens between. */
export function acquireDeviceSendSlot(
  deviceId: string,
  cohort?: number,
  options: { allowProbe?: boolean } = {},
): SendTicket {
  const ticket = deviceBreaker.acquire(deviceId, cohort, options)
  if (ticket.decision === 'reject') throw createDeviceUnresponsiveError(deviceId)
  circumstances.set(ticket, { wasActive: isAppActive, lifecycleEpoch, network: localNetworkStore.getSnapshot() })
  return ticket
}

export function settleDeviceSend(deviceId: string, ticket: SendTicket, outcome: SendOutcome): void {
  const isFair = outcome !== 'timeout' || countsAgainstDevice(deviceId, ticket)
  deviceBreaker.settle(deviceId, ticket, isFair ? outcome : 'inconclusive')
}

function countsAgainstDevice(deviceId: string, ticket: SendTicket): boolean {
  if (revokedDevicesStore.has(deviceId)) return false
  const then = circumstances.get(ticket)
  if (!then) return true
  return (
    then.wasActive &&
    then.lifecycleEpoch === lifecycleEpoch &&
    then.network.status !== 'unavailable' &&
    then.network === localNetworkStore.getSnapshot()
  )
}

const linkErrorCode = (error: unknown): string | null => (error instanceof DeviceLinkError ? error.code : null)

export function classifyDeviceSendFailure(error: unknown): SendOutcome {
  return linkErrorCode(error) === INVOKE_TIMEOUT ? 'timeout' : 'inconclusive'
}

export function classifyDeviceSendSuccess(channel: string, isProbe = false): SendOutcome {
  if (isProbe && channel !== DEVICE_RESPONSIVENESS_PROBE_CHANNEL) return 'inconclusive'
  return BREAKER_NEUTRAL_INVOKE_CHANNELS.has(channel) ? 'inconclusive' : 'responded'
}

export function classifyLinkOpenFailure(error: unknown): SendOutcome {
  return LINK_OPEN_ANSWERS.has(linkErrorCode(error) ?? '') ? 'responded' : classifyDeviceSendFailure(error)
}
