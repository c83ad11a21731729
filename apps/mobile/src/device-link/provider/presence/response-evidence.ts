import { Listeners } from '@/lib/listeners'
import type { InvokeResult } from '../../client/client-types'
import {
  createPresenceAvailabilityEpochs,
  markPresenceAvailabilityEpoch,
  type PresenceAvailabilityEpochs,
} from './presence-epochs'

/** When each computer last gave a sign of life. One book for the process: the calls that note it know no provider. */
export const responseEvidenceEpochs: PresenceAvailabilityEpochs = createPresenceAvailabilityEpochs()
const handlers = new Listeners<[deviceId: string]>()

export function markRemoteResponseEvidence(deviceId: string): void {
  markPresenceAvailabilityEpoch(responseEvidenceEpochs, deviceId)
  handlers.emit(deviceId)
}

export function onRemoteResponseEvidence(handler: (deviceId: string) => void): () => void {
  return handlers.add(handler)
}

/** Any answer shows that the computer runs, except those that a relay or a switched-off host gives in its place. */
export function isInvokeResultReachabilityEvidence(result: InvokeResult): boolean {
  return result.ok || (result.error.code !== 'REMOTE_DISABLED' && result.error.code !== 'ACCESS_REVOKED')
}
