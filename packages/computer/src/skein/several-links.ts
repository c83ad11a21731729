import type { Clock, Timer } from 'tamber-shared/clock'
import {
  type DeviceLinkEnvelope,
  type HelloPayload,
  type PresenceChangedPayload,
  type RelayErrorPayload,
  ROUTED_KINDS,
} from 'tamber-shared/envelope'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { createConnectionListeners } from '../link/connection-listeners.ts'
import type { HostConnection, HostRelayLink } from '../types.ts'

const RECONNECT_MS = 1_000

interface Way {
  link: HostRelayLink
  connection: HostConnection | null
  reconnection: Timer | null
}

/**
 * Several ways to phones as if they were one: an answer goes back by the way on which the phone spoke last, and the end of
 * one way ends nothing on the others.
 */
export function joinLinks(deviceId: string, links: HostRelayLink[], clock: Clock): HostRelayLink {
  return {
    connect() {
      const { subscriptions, tell, tellEnd } = createConnectionListeners()
      const ways: Way[] = links.map((link) => ({ link, connection: null, reconnection: null }))
      const wayTo = new Map<string, Way>()
      let hello: Partial<HelloPayload> | null = null
      let isOpen = true

      function open(way: Way): void {
        const connection = way.link.connect()
        way.connection = connection
        connection.onEnvelope((envelope) => receive(way, envelope))
        connection.onClose(() => {
          way.connection = null
          if (!isOpen) return
          for (const [phone, used] of wayTo) if (used === way) forget(phone)
          way.reconnection = clock.setTimeout(() => open(way), RECONNECT_MS)
        })
        if (hello) connection.send({ v: PROTOCOL_VERSION, kind: 'hello', payload: hello })
      }
      function forget(phone: string): void {
        wayTo.delete(phone)
        tell({ v: PROTOCOL_VERSION, kind: 'presence-changed', payload: { deviceId: phone, online: false } })
      }
      /** What one way says about a phone that speaks on another one is of no interest. */
      function receive(way: Way, envelope: DeviceLinkEnvelope): void {
        const { kind, src, payload } = envelope
        // Only what phones sign themselves: a relay could lure answers onto a way that it reads along.
        if (src && ROUTED_KINDS.has(kind)) wayTo.set(src, way)
        const subject =
          kind === 'presence-changed'
            ? (payload as PresenceChangedPayload).deviceId
            : kind === 'relay-error'
              ? (payload as RelayErrorPayload).dst
              : undefined
        const used = subject && wayTo.get(subject)
        if (!used || used === way) tell(envelope)
      }

      // As on a socket, nothing arrives before this call has returned.
      clock.setTimeout(() => {
        if (isOpen) for (const way of ways) open(way)
      }, 0)
      return {
        deviceId,
        get isOpen() {
          return isOpen
        },
        send(envelope) {
          const { kind, dst, payload } = envelope
          if (kind === 'hello' || kind === 'presence-set') hello = { ...hello, ...(payload as Partial<HelloPayload>) }
          const [first] = ways
          const chosen = dst ? [wayTo.get(dst) ?? first] : ways
          for (const way of chosen) way?.connection?.send(envelope)
        },
        ...subscriptions,
        close(code = 1000, reason = '') {
          if (!isOpen) return
          isOpen = false
          for (const { connection, reconnection } of ways) {
            clock.clearTimeout(reconnection)
            connection?.close(code, reason)
          }
          tellEnd(code, reason)
        },
      }
    },
  }
}
