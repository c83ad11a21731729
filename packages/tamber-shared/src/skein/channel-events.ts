/** What comes over a channel, kept until somebody listens. */
export class ChannelEvents {
  closed = false
  private dataHandler: ((bytes: Uint8Array) => void) | null = null
  private closeHandler: (() => void) | null = null
  private early: Uint8Array[] = []
  private closedEarly = false

  onData(handler: (bytes: Uint8Array) => void): void {
    this.dataHandler = handler
    // The kept pieces are taken out before the loop, so they are replayed once, in the order they
    // came, and a handler set later doesn't get them again.
    const { early } = this
    this.early = []
    for (const bytes of early) handler(bytes)
  }
  onClose(handler: () => void): void {
    this.closeHandler = handler
    if (!this.closedEarly) return
    // Reset so that a handler set later isn't told of the same end; `closed` stays true.
    this.closedEarly = false
    handler()
  }
  data(bytes: Uint8Array): void {
    if (this.dataHandler) this.dataHandler(bytes)
    else this.early.push(bytes)
  }
  close(): void {
    if (this.closed) return
    this.closed = true
    if (this.closeHandler) this.closeHandler()
    else this.closedEarly = true
  }
}
