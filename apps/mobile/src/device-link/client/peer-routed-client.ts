/*
 * Puts a choice of connection in front of the client's operations on a peer. Each override takes
 * the peer id from its first argument, asks routed for it, and calls the same method on the
 * connection it gets or, on null, the inherited one. Callers therefore need not know which
 * connection serves a peer.
 */
import { DeviceLinkClient } from './client'

/**
 * Reads the parameter tuple off the base method, so the overrides follow its signature without
 * repeating it.
 */
type Args<Name extends keyof DeviceLinkClient> = DeviceLinkClient[Name] extends (...args: infer All) => unknown
  ? All
  : never

/** Hands each operation on one peer to the connection that serves it. */
export abstract class PeerRoutedClient extends DeviceLinkClient {
  /** Null: this connection serves the peer itself. */
  abstract routed(peerId: string): DeviceLinkClient | null

  /** Opens the link on this connection, whoever serves the peer. */
  protected openPrimaryLink(...args: Args<'openLink'>): ReturnType<DeviceLinkClient['openLink']> {
    // Calling super goes past the override below. With this.openLink the call could end up on
    // another connection.
    return super.openLink(...args)
  }

  override openLink(...args: Args<'openLink'>): ReturnType<DeviceLinkClient['openLink']> {
    // The fallback fits only methods whose result is neither null nor undefined. If the other
    // connection returned one of those, the operation would run here a second time.
    return this.routed(args[0])?.openLink(...args) ?? super.openLink(...args)
  }
  override invoke(...args: Args<'invoke'>): ReturnType<DeviceLinkClient['invoke']> {
    return this.routed(args[0])?.invoke(...args) ?? super.invoke(...args)
  }
  override closeLink(...args: Args<'closeLink'>): void {
    const other = this.routed(args[0])
    // A void method returns undefined, so the short form with ?? would run the operation on both
    // connections. The branch keeps it to one.
    if (other) other.closeLink(...args)
    else super.closeLink(...args)
  }
  override sendLinkAccept(...args: Args<'sendLinkAccept'>): void {
    const other = this.routed(args[0])
    if (other) other.sendLinkAccept(...args)
    else super.sendLinkAccept(...args)
  }
  override sendInvokeResult(...args: Args<'sendInvokeResult'>): void {
    const other = this.routed(args[0])
    if (other) other.sendInvokeResult(...args)
    else super.sendInvokeResult(...args)
  }
  override sendPush(...args: Args<'sendPush'>): void {
    const other = this.routed(args[0])
    if (other) other.sendPush(...args)
    else super.sendPush(...args)
  }
  override noteRemoteControlEnabled(peerId: string): void {
    const other = this.routed(peerId)
    if (other) other.noteRemoteControlEnabled(peerId)
    else super.noteRemoteControlEnabled(peerId)
  }
  override noteRemoteControlDisabled(peerId: string): void {
    const other = this.routed(peerId)
    if (other) other.noteRemoteControlDisabled(peerId)
    else super.noteRemoteControlDisabled(peerId)
  }
  override hasPendingRequestsTo(peerId: string): boolean {
    // A false from the other connection stands, because ?? gives way only to null and undefined.
    // With || this connection would be asked too and could answer true for a peer that it does not
    // serve.
    return this.routed(peerId)?.hasPendingRequestsTo(peerId) ?? super.hasPendingRequestsTo(peerId)
  }
  override isOutboundExplicitlyClosed(peerId: string): boolean {
    return this.routed(peerId)?.isOutboundExplicitlyClosed(peerId) ?? super.isOutboundExplicitlyClosed(peerId)
  }
  override isLinkReady(peerId: string): boolean {
    return this.routed(peerId)?.isLinkReady(peerId) ?? super.isLinkReady(peerId)
  }
  override hasOfflineDirectPath(peerId: string): boolean {
    return this.routed(peerId)?.hasOfflineDirectPath(peerId) ?? super.hasOfflineDirectPath(peerId)
  }
  override peekOfflineDirectPath(peerId: string): boolean {
    return this.routed(peerId)?.peekOfflineDirectPath(peerId) ?? super.peekOfflineDirectPath(peerId)
  }
}
