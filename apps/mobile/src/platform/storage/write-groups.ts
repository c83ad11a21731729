interface HoldableStream {
  cork(): void
  uncork(): void
  /** Bytes that it holds. */
  readonly writableLength: number
}

const MAX_GROUP_BYTES = 65_536

/**
 * Passes on together what one turn wrote, as the sockets of phones and browsers do, which send on a thread of their own.
 * Many small messages cost one call of the system instead of one each.
 */
export class WriteGroups {
  private readonly stream: HoldableStream
  private isHolding = false

  constructor(stream: HoldableStream) {
    this.stream = stream
  }

  add(write: () => void): void {
    if (!this.isHolding) {
      this.isHolding = true
      this.stream.cork()
      queueMicrotask(() => this.passOn())
    }
    write()
    if (this.stream.writableLength >= MAX_GROUP_BYTES) this.passOn()
  }

  private passOn(): void {
    if (!this.isHolding) return
    this.isHolding = false
    this.stream.uncork()
  }
}
