import type { HostConnection, HostRelayLink } from 'computer/types'
import type { DeviceLinkEnvelope } from 'tamber-shared/envelope'
import type { Member, RelayLink, Wire } from './relay-link.ts'

/** Connects a computer of this process as if by a socket: as text, and never within the call that sent it. */
export function createHostRelayLink(
  member: () => Member,
  connect: (member: Member, wire: Wire) => RelayLink | null,
): HostRelayLink {
  return {
    connect(): HostConnection {
      const envelopeListeners = new Set<(envelope: DeviceLinkEnvelope) => void>()
      const closeListeners = new Set<(code: number, reason: string) => void>()
      let open = true
      const end = (code: number, reason: string) => {
        if (!open) return
        open = false
        setImmediate(() => {
          for (const listener of closeListeners) listener(code, reason)
        })
      }
      const wire: Wire = {
        send(text) {
          setImmediate(() => {
            if (!open) return
            const envelope = JSON.parse(text) as DeviceLinkEnvelope
            for (const listener of envelopeListeners) listener(envelope)
          })
        },
        close: end,
        bufferedBytes: () => 0,
      }
      const identity = member()
      const link = connect(identity, wire)
      if (!link) end(1006, 'relay is away')
      return {
        deviceId: identity.deviceId,
        get isOpen() {
          return open
        },
        send(envelope) {
          const text = JSON.stringify(envelope)
          setImmediate(() => {
            if (open) link?.receive(text)
          })
        },
        onEnvelope(listener) {
          envelopeListeners.add(listener)
          return () => envelopeListeners.delete(listener)
        },
        onClose(listener) {
          closeListeners.add(listener)
          return () => closeListeners.delete(listener)
        },
        close(code = 1000, reason = '') {
          if (!open) return
          end(code, reason)
          link?.closed()
        },
      }
    },
  }
}
