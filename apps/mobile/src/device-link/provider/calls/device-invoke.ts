import { resolveRemoteInvokeTimeoutMs } from 'tamber-shared/invoke-policy'
import { bracketed, CodedError } from '@/lib/coded-error'
import type { InvokeResult } from '../../client/client-types'
import { withAccessRevokedHandling } from '../access-revocation'
import type { LinkClient } from '../connection/link-client'
import { invokeMetricLabel, recordInvokeSent } from '../metering/jank-metrics'
import { isInvokeResultReachabilityEvidence, markRemoteResponseEvidence } from '../presence/response-evidence'
import {
  acquireDeviceSendSlot,
  classifyDeviceSendFailure,
  classifyDeviceSendSuccess,
  settleDeviceSend,
} from './device-send-slots'

export interface SendInvokeOptions {
  /** Sends of one cohort count as one time-out. */
  responsivenessCohort?: number
  /** This call may be the one that finds out whether a silent computer answers again. */
  allowProbe?: boolean
  preSend?: () => void
  background?: boolean
  signal?: AbortSignal
}

export const resolveMobileInvokeTimeoutMs = (channel: string, args: readonly unknown[]): number | undefined =>
  resolveRemoteInvokeTimeoutMs(channel, args)

/** Completes when a request to this computer may be written now. */
export async function ensureOnlineForRequest(client: LinkClient, deviceId: string): Promise<void> {
  const connection = client.connectionFor(deviceId)
  if (connection.getStatus() === 'online' || connection.hasOfflineDirectPath(deviceId)) return
  await connection.waitUntilOnline()
}

/** The host's value; its refusal as an error with the host's code. */
export function unwrapInvoke<Result = unknown>(result: InvokeResult, channel: string): Result {
  if (result.ok) return result.result as Result
  const { code, message } = result.error
  const text = message || `${channel} failed`
  throw new CodedError(code, text.includes(code) ? text : bracketed(code, text))
}

/** One attempt at one call, and everything that its outcome says about the computer. */
export async function sendInvoke<Result = unknown>(
  client: LinkClient,
  deviceId: string,
  channel: string,
  args: unknown[],
  options: SendInvokeOptions = {},
): Promise<Result> {
  const { responsivenessCohort, allowProbe, preSend, background, signal } = options
  recordInvokeSent(invokeMetricLabel(channel, args))
  const ticket = acquireDeviceSendSlot(deviceId, responsivenessCohort, { allowProbe })
  let refusedUnsent = true
  let result: InvokeResult
  try {
    await ensureOnlineForRequest(client, deviceId)
    preSend?.()
    refusedUnsent = false
    result = await client.invoke(deviceId, { channel, args }, resolveMobileInvokeTimeoutMs(channel, args), {
      background,
      signal,
      preSend: () => {
        try {
          preSend?.()
        } catch (error) {
          refusedUnsent = true
          throw error
        }
      },
    })
  } catch (error) {
    settleDeviceSend(deviceId, ticket, refusedUnsent ? 'inconclusive' : classifyDeviceSendFailure(error))
    throw error
  }
  settleDeviceSend(deviceId, ticket, classifyDeviceSendSuccess(channel, ticket.decision === 'probe'))
  if (isInvokeResultReachabilityEvidence(result)) markRemoteResponseEvidence(deviceId)
  return unwrapInvoke<Result>(result, channel)
}

export const sendInvokeWithAccessHandling = <Result = unknown>(
  client: LinkClient,
  deviceId: string,
  channel: string,
  args: unknown[],
  options?: SendInvokeOptions,
): Promise<Result> =>
  withAccessRevokedHandling(deviceId, () => sendInvoke<Result>(client, deviceId, channel, args, options))
