/*
 * Keeps the listeners of one connection and splits access to them: others sign up through the
 * subscriptions, while whoever runs the connection passes on envelopes and the end.
 */
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import type { HostConnection } from '../types.ts'

/** Who follows a connection, whatever it runs over. */
export function createConnectionListeners() {
  // A Set holds the same function once, so signing up twice still means one call per envelope, and
  // one removal ends it.
  const listeners = new Set<(envelope: DeviceLinkEnvelope) => void>()
  const closeListeners = new Set<(code: number, reason: string) => void>()
  const subscriptions: Pick<HostConnection, 'onEnvelope' | 'onClose'> = {
    onEnvelope(listener) {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
    onClose(listener) {
      closeListeners.add(listener)
      return () => closeListeners.delete(listener)
    },
  }
  return {
    subscriptions,
    tell(envelope: DeviceLinkEnvelope): void {
      for (const listener of listeners) listener(envelope)
    },
    tellEnd(code: number, reason: string): void {
      for (const listener of closeListeners) listener(code, reason)
    },
  }
}
