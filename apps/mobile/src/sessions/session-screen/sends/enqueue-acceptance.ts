/*
 * Settles an enqueue of unknown outcome by reading the input queue afresh and looking for the
 * client id there or in the store's evidence.
 */
import type { QueuedTextMessage } from 'tamber-shared/records'
import type { MobileTamberTransport } from '@/device-link/provider/host-transport'
import { remoteSessionStore as store } from '../../store/remote-session-store'

/**
 * Whether the computer took an input although its answer was lost. `since` is the queue evidence from before the
 * attempt.
 */
export async function readAuthoritativeEnqueueAcceptance(
  transport: MobileTamberTransport,
  sessionId: string,
  clientId: string,
  since: Parameters<typeof store.hasAuthoritativeQueuedItemSince>[2],
): Promise<boolean> {
  // Both epochs are taken before the request, so the store can judge whether the projection is
  // still current when it arrives.
  const epoch = store.captureInputProjectionAuthorityEpoch(sessionId)
  const remoteEpoch = store.captureInputProjectionRemoteEpoch(sessionId)
  // A function, because the evidence may come in during the request.
  const wasSeen = () => store.hasAuthoritativeQueuedItemSince(sessionId, clientId, since)
  try {
    const projection = await transport.input.getProjection(sessionId)
    const accepted =
      (projection.pendingQueue as QueuedTextMessage[]).some((item) => item.clientId === clientId) || wasSeen()
    store.setInputProjectionIfCurrent(sessionId, projection, epoch, remoteEpoch, accepted ? clientId : undefined)
    return accepted
  } catch {
    // A failed read doesn't throw; the evidence in the store alone decides.
    return wasSeen()
  }
}
