import { ICE_BATCH_SIZE, MAX_ICE_CANDIDATES } from 'tamber-shared/remote-desktop/video-path'

/** How long the computer may take for each step before it can answer an offer. */
export const REMOTE_DESKTOP_OFFER_BUDGET = {
  captureReadyMs: 10_000,
  platformStatusMs: 8_000,
  platformHandshakeMs: 13_000,
  sourcesMs: 5_000,
  hostMs: 18_000,
}
export const REMOTE_DESKTOP_INVOKE_MS =
  Object.values(REMOTE_DESKTOP_OFFER_BUDGET).reduce((sum, ms) => sum + ms, 0) + 5_000

/** Times and sizes of an attempt to get live video, for the viewer page. */
export const REMOTE_DESKTOP_NETWORK = {
  iceConfigMs: 8_000,
  iceConfigBridgeMs: 500,
  maxCandidates: MAX_ICE_CANDIDATES,
  batchSize: ICE_BATCH_SIZE,
  pollMs: 250,
  exchangeMs: 30_000,
  disconnectedMs: 5_000,
  answerMs: REMOTE_DESKTOP_INVOKE_MS + 2_000,
  connectMs: 15_000,
  legacyGatherMs: 5_000,
  stableMs: 30_000,
  retryMs: [1_000, 3_000, 8_000],
}
export type DesktopNetwork = typeof REMOTE_DESKTOP_NETWORK
