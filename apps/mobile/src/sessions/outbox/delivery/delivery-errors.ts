import { DeviceLinkError } from '@/device-link/client/device-link-error'
import { errorCode, errorMessage } from '@/lib/coded-error'
import { isAutoRecoveringRemoteError } from '@/lib/remote-error'

const SUPERSEDED = ['OUTBOX_OWNER_CHANGED', 'OUTBOX_STALE_WRITE', 'OUTBOX_SESSION_DISABLED', 'SUPERSEDED']

/** Somebody else has taken over the record or the phone: nothing is wrong with the input. */
export const isSupersededDelivery = (error: unknown): boolean =>
  SUPERSEDED.includes(errorCode(error) ?? errorMessage(error))

/** A file on its way to the computer is dropped when the app is left or the link changes. */
const PASSING = ['DEVICE_OFFLINE', 'FILE_PEER_CANCELLED']

/** Something on the phone itself is in the way for now. */
export class DeliveryDelayedError extends Error {}

/** The road or a service is in trouble; what the computer itself refused stays refused. */
export function isPassingDeliveryError(error: unknown): boolean {
  if (error instanceof DeliveryDelayedError || error instanceof DeviceLinkError || isAutoRecoveringRemoteError(error))
    return true
  if (PASSING.includes(errorCode(error) ?? '')) return true
  const { status } = Object(error) as { status?: unknown }
  return typeof status === 'number' && (status === 0 || status === 408 || status === 429 || status >= 500)
}
