/*
 * Takes text that arrived on a direct channel and passes it on as an acknowledgement or as a
 * numbered payload. handleDirectFrame first checks that the path may still be used, then parse
 * limits the size, admit rebuilds the envelope, and the shared checks look at its contents.
 * Acknowledgements go to acks and payload frames to receives, marked 'direct'. A frame that fails
 * a step goes no further.
 */
import { type DeviceLinkEnvelope, isReliableKind, isValidInboundEnvelope } from 'tamber-shared/envelope'
import { isRecord } from 'tamber-shared/is-record'
import { MAX_FRAME_BYTES, PROTOCOL_VERSION } from 'tamber-shared/protocol'
import { byteLength, parseTransportAck, parseTransportPayload } from 'tamber-shared/reliable-frames'
import { isScopedPeer, parseProviderSharePeer } from '@/labels/computers/scoped-peers'
import { parseJson } from '@/lib/read-record'
import type { ClientParts } from '../client-parts'

/** What a direct channel may bring: numbered frames of the one peer at its other end, and their acknowledgements. */
export class DirectFrames {
  private readonly parts: ClientParts

  constructor(parts: ClientParts) {
    this.parts = parts
  }

  handleDirectFrame(peer: string, text: string): void {
    const { acks, connection, log, options, receives, shares } = this.parts
    if (options.transportAllowed?.() === false || connection.isStopped) return
    // This check also acts: a grace that has run out is ended here, which closes the path before
    // the late frame can be processed.
    if (this.parts.direct.hasExpiredGrace(peer)) return
    const local = isScopedPeer(peer) ? shares.localAddress(peer) : connection.selfDeviceId
    if (isScopedPeer(peer) && local === undefined) return
    const name = peer.slice(0, 8)
    const value = parse(text)
    if (value === undefined) {
      log.warn(`dropping invalid direct frame from ${name}`)
      return
    }
    const envelope = local ? admit(value, peer, local) : null
    if (!envelope) {
      log.warn(`dropping disallowed direct frame from ${name}`)
      return
    }
    const { kind } = envelope
    if (!isValidInboundEnvelope(envelope)) {
      log.warn(`dropping invalid direct frame kind=${kind} from ${name}`)
      return
    }
    const ack = parseTransportAck(envelope)
    if (ack) {
      acks.handleTransportAck(peer, { streamId: ack.streamId, ackSeq: ack.ackSeq })
      return
    }
    // A peer with the role guest may send nothing but invoke, and a peer with another role
    // everything but invoke. Peers without a role are not limited here.
    const role = parseProviderSharePeer(peer)?.role
    if (role !== undefined && (role === 'guest') !== (kind === 'invoke')) return
    const frame = parseTransportPayload(envelope.payload)
    if (frame) receives.take(peer, envelope, frame, 'direct')
    else log.warn(`dropping non-reliable direct frame kind=${kind} from ${name}`)
  }
}

/**
 * The length test comes first so that an oversized text can be refused without counting its bytes.
 * The caller treats undefined as invalid.
 */
function parse(text: string): unknown {
  return text.length > MAX_FRAME_BYTES || byteLength(text) > MAX_FRAME_BYTES ? undefined : parseJson(text)
}

/** The envelope rebuilt from what may be said here. Who sent it is known from the channel, never from the frame. */
function admit(value: unknown, peer: string, local: string): DeviceLinkEnvelope | null {
  if (!isRecord(value)) return null
  const { v, kind, id, dst, payload } = value
  if (v !== PROTOCOL_VERSION || typeof kind !== 'string' || !isReliableKind(kind)) return null
  // A direct frame must be addressed to the local end of this channel and may not carry the marks
  // of a shared task or provider share.
  if (value.sharedTask !== undefined || value.providerShare !== undefined || dst !== local) return null
  if (id !== undefined && typeof id !== 'string') return null
  // Fields not named here are lost on purpose of the rebuild, and a missing id stays missing
  // instead of becoming an undefined field.
  return { v: PROTOCOL_VERSION, kind, ...(id === undefined ? {} : { id }), src: peer, dst: local, payload }
}
