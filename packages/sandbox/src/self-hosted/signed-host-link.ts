/*
 * Wraps a relay link so that routed frames are signed on their way out and verified on their way
 * in. Each connection keeps its own queues of frames for peers whose challenge is not ready:
 * sending to such a peer holds the frame and sends a signed handshake request, and a verified
 * frame from the peer releases its queue once the challenge is ready. Frames of other kinds, or
 * without a peer's address, pass through as they are.
 */
import { randomUUID } from 'node:crypto'
import type { HostRelayLink } from 'computer/types'
import { type DeviceLinkEnvelope, RELAY_AUTH_CHANNEL, ROUTED_KINDS } from 'tamber-shared/envelope'
import type { RelayFrameAuthenticator } from 'tamber-shared/own-relay/relay-frame-authenticator'
import { PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { type RelayAuthHandshake, relayAuthHandshake } from 'tamber-shared/relay-auth'
import type { Members } from './members.ts'

/**
 * Counts for each peer by itself: the 257th frame held for one peer pushes out its oldest.
 */
const MAX_HELD = 256

/** A computer's way to a relay that it doesn't trust: its frames leave signed, and only signed ones come in. */
export function createSignedHostLink(
  relay: HostRelayLink,
  authenticator: RelayFrameAuthenticator,
  members: Pick<Members, 'onDismiss'>,
): HostRelayLink {
  return {
    connect() {
      const connection = relay.connect()
      const held = new Map<string, DeviceLinkEnvelope[]>()

      // Signs at the moment of writing, so a held frame gets its signature when it is released,
      // not when it was queued.
      const write = (envelope: DeviceLinkEnvelope) =>
        connection.send({ ...envelope, auth: authenticator.sign(envelope) })
      const greet = (dst: string, type: RelayAuthHandshake, id: string = randomUUID()) => {
        const payload = { channel: RELAY_AUTH_CHANNEL, payload: { type } }
        write({ v: PROTOCOL_VERSION, kind: 'push', id, dst, payload })
      }
      const release = (peer: string) => {
        // Until the challenge is ready the queue stays untouched, and a later verified frame tries
        // again.
        if (authenticator.peerChallenge(peer) !== 'ready') return
        const frames = held.get(peer) ?? []
        held.delete(peer)
        for (const frame of frames) write(frame)
      }
      /** Whether the frame may be handed to the computer. */
      const admit = (envelope: DeviceLinkEnvelope) => {
        const { kind, src } = envelope
        if (!ROUTED_KINDS.has(kind) || !src) return true
        const verdict = authenticator.verify(envelope)
        // A frame of the wrong session is dropped like other failed ones, but its sender is also
        // asked for a new handshake.
        if (verdict === 'wrong-session') greet(src, 'request')
        if (verdict !== 'ok') return false
        const handshake = relayAuthHandshake(envelope)
        // The response carries the id of the request and goes out before the held frames do.
        if (handshake === 'request') greet(src, 'response', envelope.id)
        release(src)
        // Handshake frames end here; the computer gets none of them.
        return handshake === null
      }

      return {
        deviceId: connection.deviceId,
        get isOpen() {
          return connection.isOpen
        },
        send(envelope) {
          const { dst, kind } = envelope
          if (!dst || !ROUTED_KINDS.has(kind)) connection.send(envelope)
          else if (authenticator.peerChallenge(dst) === 'ready') write(envelope)
          else {
            held.set(dst, [...(held.get(dst) ?? []), envelope].slice(-MAX_HELD))
            greet(dst, 'request')
          }
        },
        onEnvelope(listener) {
          // A device that was put out is on no direct path any more, either.
          const stopClosing = members.onDismiss((src) =>
            listener({ v: PROTOCOL_VERSION, kind: 'link-close', src, payload: { reason: 'revoked' } }),
          )
          // The dismissal subscription ends with the connection too, even if the listener was
          // never unsubscribed.
          connection.onClose(stopClosing)
          const stop = connection.onEnvelope((envelope) => {
            if (admit(envelope)) listener(envelope)
          })
          return () => {
            stopClosing()
            stop()
          }
        },
        onClose: (listener) => connection.onClose(listener),
        close: (code, reason) => connection.close(code, reason),
      }
    },
  }
}
