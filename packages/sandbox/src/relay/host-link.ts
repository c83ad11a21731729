/*
 * Joins a computer and the relay within one process while keeping the manners of a socket. Both
 * directions pass through JSON text and setImmediate, so neither side shares objects with the
 * other or is called back while it is still sending. One open flag serves both ends: once it
 * falls, frames still waiting are dropped.
 */
import { createConnectionListeners } from 'computer/link/connection-listeners'
import type { HostConnection, HostRelayLink } from 'computer/types'
import type { Member, RelayLink, Wire } from './relay-link.ts'

/** Connects a computer of this process as if by a socket: as text, and never within the call that sent it. */
export function createHostRelayLink(
  member: () => Member,
  connect: (member: Member, wire: Wire) => RelayLink | null,
): HostRelayLink {
  return {
    connect(): HostConnection {
      const { subscriptions, tell, tellEnd } = createConnectionListeners()
      let open = true
      // Works once per connection, whichever side ends it first; later calls change nothing, so
      // the end is told a single time.
      const end = (code: number, reason: string) => {
        if (!open) return
        open = false
        setImmediate(() => tellEnd(code, reason))
      }
      const wire: Wire = {
        send(text) {
          setImmediate(() => {
            if (open) tell(JSON.parse(text))
          })
        },
        close: end,
        bufferedBytes: () => 0,
      }
      // Asked anew at each connect, so a reconnecting computer appears with its current identity.
      const identity = member()
      const link = connect(identity, wire)
      // A relay that takes no connection looks like a broken one. The end is told only after
      // connect has returned, which leaves the caller time to subscribe.
      if (!link) end(1006, 'relay is away')
      return {
        deviceId: identity.deviceId,
        get isOpen() {
          return open
        },
        send(envelope) {
          // Turned into text at once, so changes the sender makes to the envelope afterwards do
          // not travel along.
          const text = JSON.stringify(envelope)
          setImmediate(() => {
            if (open) link?.receive(text)
          })
        },
        ...subscriptions,
        // The relay's link is told only when the computer closes; an end that comes from the
        // relay's side runs through the wire and does not report back to it.
        close(code = 1000, reason = '') {
          if (!open) return
          end(code, reason)
          link?.closed()
        },
      }
    },
  }
}
