import type { InvokeResult } from '../client/client-types'
import {
  createPresenceAvailabilityEpochs,
  markPresenceAvailabilityEpoch,
  type PresenceAvailabilityEpochs,
} from './presence-epochs'

/** When each computer last gave a sign of life. One book for the process: the calls that note it know no provider. */
export const responseEvidenceEpochs: PresenceAvailabilityEpochs = createPresenceAvailabilityEpochs()
const handlers = new Set<(deviceId: string) => void>()

export function markRemoteResponseEvidence(deviceId: string): void {
  markPresenceAvailabilityEpoch(responseEvidenceEpochs, deviceId)
  for (const handler of [...handlers]) handler(deviceId)
}

export function onRemoteResponseEvidence(handler: (deviceId: string) => void): () => void {
  handlers.add(handler)
  return () => void handlers.delete(handler)
}

/** Any answer shows that the computer runs, except those that a relay or a switched-off host gives in its place. */
export function isInvokeResultReachabilityEvidence(result: InvokeResult): boolean {
  return result.ok || (result.error.code !== 'REMOTE_DISABLED' && result.error.code !== 'ACCESS_REVOKED')
}
