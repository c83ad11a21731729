/** Above this much unsent data a direct channel is left to drain before more is written. */
export const DIRECT_PATH_HIGH_WATER_BYTES = 1_048_576
/** How long a direct path to one's own computer outlives the relay connection that set it up. */
export const DIRECT_PATH_SIGNALING_GRACE_MS = 1_800_000
/** How long a peer of a provider share may use a direct path after a link was accepted. */
export const PROVIDER_SHARE_DIRECT_LEASE_MS = 1_800_000
