import type { ProviderState } from '../provider-state'
import { invalidatePeerLinkState } from './link-close'

/**
 * The link to a computer is gone, and with it all that the computer had confirmed. True when somebody here still counts
 * on it: the wish outlives the link.
 */
export function loseLink(state: ProviderState, deviceId: string): boolean {
  const isMissed = state.openLinks.has(deviceId) || state.topics.snapshotDevice(deviceId) !== null
  invalidatePeerLinkState(deviceId, state.openLinks, state.acknowledgements)
  return isMissed && state.client !== null && state.isLinkWanted(state.client, deviceId) && !state.isBackground
}
