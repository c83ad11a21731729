/**
 * Turns an aborted signal into the cancellation error that callers throw or reject with.
 */
export const cancelled = () => new Error('Update download cancelled')
export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw cancelled()
}
