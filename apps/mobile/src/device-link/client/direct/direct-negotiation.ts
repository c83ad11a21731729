/*
 * Builds the negotiator of direct paths when the options supply both a runtime and a factory, and
 * connects it with the rest of the client. Its callbacks read peer records, shares and the
 * connection at the time of each call, and a channel it opens goes to attachDirectPath. In the
 * other direction it hears of activity, ready links, incoming signals and forgotten peers. Without
 * a negotiator these notices do nothing.
 */
import { createRequestId, DIRECT_LINK_SIGNAL } from 'tamber-shared/envelope'
import { PROTOCOL_VERSION, PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY } from 'tamber-shared/protocol'
import { isProviderSharePeer, isScopedPeer, parseProviderSharePeer } from '@/labels/computers/scoped-peers'
import type { ClientParts } from '../client-parts'
import type { DirectNegotiator } from '../client-types'
import { isSendReady } from '../streams/peer-transport'

/** Lends the negotiator of direct paths what it needs of this client, and passes on what it must hear. */
export class DirectNegotiation {
  private readonly parts: ClientParts
  private readonly negotiator: DirectNegotiator | null

  constructor(parts: ClientParts) {
    this.parts = parts
    const { createDirectNegotiator, directRuntime } = parts.options
    // The last alternative turns a missing runtime or factory into null, which is what exists
    // compares with.
    this.negotiator =
      (directRuntime &&
        createDirectNegotiator?.({
          runtime: directRuntime,
          identity: () => parts.connection.selfDeviceId,
          // A scoped peer that does not parse as a provider share has no device id to offer and
          // gives null.
          peerDeviceId: (peer) => (isScopedPeer(peer) ? (parseProviderSharePeer(peer)?.deviceId ?? null) : peer),
          kind: (peer) => (isProviderSharePeer(peer) ? 'share' : 'device'),
          isBusy: (peer) => this.isBusy(peer),
          canSignal: (peer) => this.canSignal(peer),
          streams: (peer) => this.streams(peer),
          id: createRequestId,
          signal: (peer, signal) => this.signal(peer, signal),
          attach: (peer, channel) => parts.direct.attachDirectPath(peer, channel),
          diagnostic: (peer, diagnostic) => parts.directDiagnostics.logDirectDiagnostic(peer, diagnostic),
        })) ||
      null
  }

  get exists(): boolean {
    return this.negotiator !== null
  }

  noteActivity(peer: string): void {
    this.negotiator?.activity(peer)
  }

  /** After the current event: the link that just became ready is still being set up. */
  noteReady(peer: string): void {
    if (this.negotiator) queueMicrotask(() => this.negotiator?.ready(peer))
  }

  receiveSignal(peer: string, signal: unknown): void {
    // For a scoped peer the lease comes first: without one its signals never reach the negotiator.
    if (isScopedPeer(peer) && !this.parts.shares.hasProviderShareDirectLease(peer)) return
    this.negotiator?.receive(peer, signal)
  }

  forget(peer: string): void {
    this.negotiator?.forget(peer)
  }

  clear(): void {
    this.negotiator?.clear()
    // The runtime is suspended even when no negotiator was built from it.
    this.parts.options.directRuntime?.suspend?.()
  }

  /**
   * One reason is enough: unacknowledged entries, open requests, a stream still receiving, the
   * word of the options, or a direct path that is being kept through a relay outage.
   */
  private isBusy(peer: string): boolean {
    const { direct, options, peers, requests } = this.parts
    const record = peers.find(peer)
    const isReceiving = [...(record?.receive.values() ?? [])].some(
      (stream) => stream.deliveringSeq !== null || stream.bufferedBytes > 0,
    )
    return (
      options.isPeerBusy?.(peer) === true ||
      (record?.pending.size ?? 0) > 0 ||
      requests.to(peer).length > 0 ||
      isReceiving ||
      direct.hasRetainedDirectPathReadOnly(peer)
    )
  }

  /**
   * Signals travel through the relay, so it must be online. A provider share also needs a server
   * that announces the capability for them.
   */
  private canSignal(peer: string): boolean {
    const { connection, options } = this.parts
    if (options.directRuntimeEnabled?.() === false || !connection.isOnline) return false
    return !isProviderSharePeer(peer) || connection.hasServerCapability(PROVIDER_SHARE_DIRECT_SIGNAL_CAPABILITY)
  }

  /**
   * Gives the stream ids of both ends, and null until the link is ready in both directions and the
   * peer's stream id is known.
   */
  private streams(peer: string): { local: string; remote: string } | null {
    const { connection, direct, options, peers, shares } = this.parts
    const record = peers.find(peer)
    if (options.directRuntimeEnabled?.() === false || connection.isStopped) return null
    if (isScopedPeer(peer) && !shares.hasProviderShareDirectLease(peer)) return null
    if (!direct.isSupported(peer) || !isSendReady(record) || !record.receiveReady || !record.remoteStreamId) return null
    return { local: record.streamId, remote: record.remoteStreamId }
  }

  private signal(peer: string, signal: unknown): void {
    const { relay, shares } = this.parts
    const id = shares.signalId(peer)
    // Null stops the signal, while another falsy id merely leaves the field out of the envelope.
    if (id === null) return
    const payload = { channel: DIRECT_LINK_SIGNAL, payload: signal }
    try {
      relay.sendBestEffort({ v: PROTOCOL_VERSION, kind: 'push', ...(id ? { id } : {}), dst: peer, payload })
    } catch (error) {
      // The id is given up first, since no signal went out under it; the error then goes on to the
      // caller.
      shares.forgetSignal(id)
      throw error
    }
  }
}
