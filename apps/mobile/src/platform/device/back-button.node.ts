/**
 * Takes a handler but never calls it; unsubscribing does nothing either.
 */
export function subscribeBackButton(_handler: () => boolean): () => void {
  return () => undefined
}
export const subscribeWayOut = subscribeBackButton
