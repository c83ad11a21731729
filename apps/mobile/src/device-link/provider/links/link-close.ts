import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import { asRecord, readText } from '@/lib/read-record'
import type { SubscriptionAcknowledgements } from './subscription-acknowledgements'

/** The sender gave up on lost frames: it is there, and the link may be opened again at once. */
export const TRANSPORT_TIMEOUT = 'transport-timeout'

/** True when the frame closed a link; the handler has been told by then. */
export function handlePeerLinkCloseFrame(
  envelope: DeviceLinkEnvelope,
  onClosed: (deviceId: string, reason: string | undefined) => void,
): boolean {
  if (envelope.kind !== 'link-close' || !envelope.src) return false
  onClosed(envelope.src, readText(asRecord(envelope.payload)?.reason) ?? undefined)
  return true
}

/** A computer that closed its link on purpose is not opened again by recovery, only by a new connection or by the user. */
export function updateRehydrateSuppressionOnLinkClose(
  suppressed: Set<string>,
  deviceId: string,
  reason: string | undefined,
): void {
  if (reason === TRANSPORT_TIMEOUT) suppressed.delete(deviceId)
  else suppressed.add(deviceId)
}

export function liftRehydrateSuppressionForNewConnection(
  suppressed: Set<string>,
  belongs: (deviceId: string) => boolean = () => true,
): void {
  for (const deviceId of [...suppressed]) if (belongs(deviceId)) suppressed.delete(deviceId)
}

export function liftRehydrateSuppressionOnExplicitOpen(suppressed: Set<string>, deviceId: string): void {
  suppressed.delete(deviceId)
}

export function invalidatePeerLinkState(
  deviceId: string,
  openLinks: Map<string, unknown>,
  acknowledgements: SubscriptionAcknowledgements,
): void {
  openLinks.delete(deviceId)
  acknowledgements.delete(deviceId)
}
