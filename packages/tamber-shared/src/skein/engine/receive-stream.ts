/** No honest sender leaves so many pieces behind a gap. */
const MAX_PIECES = 16_384

/** What the other side says on one stream, put back in order. */
export class ReceiveStream {
  readonly id: number
  /** Up to where the other side may send. */
  granted: number
  /** The furthest byte that came. */
  highest = 0
  private next = 0
  private taken = 0
  private end: number | null = null
  private isEndTold = false
  /** Behind a gap, by offset. */
  private pieces: { offset: number; data: Uint8Array }[] = []
  private ready: Uint8Array[] = []

  constructor(id: number, granted: number) {
    this.id = id
    this.granted = granted
  }

  /** False when the sender breaks what was agreed. */
  receive(offset: number, data: Uint8Array, isLast: boolean): boolean {
    const end = offset + data.length
    if (end > this.granted || (this.end !== null && (end > this.end || (isLast && end !== this.end)))) return false
    if (isLast) {
      if (end < this.highest) return false
      this.end = end
    }
    this.highest = Math.max(this.highest, end)
    if (end <= this.next) return true
    if (offset > this.next) return this.hold(offset, data)
    this.deliver(offset, data)
    let piece = this.pieces[0]
    while (piece && piece.offset <= this.next) {
      this.pieces.shift()
      this.deliver(piece.offset, piece.data)
      piece = this.pieces[0]
    }
    return true
  }

  private hold(offset: number, data: Uint8Array): boolean {
    const { pieces } = this
    let at = pieces.length
    while (at > 0 && (pieces[at - 1]?.offset ?? 0) > offset) at--
    const before = pieces[at - 1]
    if (before && before.offset + before.data.length >= offset + data.length) return true
    pieces.splice(at, 0, { offset, data })
    return pieces.length <= MAX_PIECES
  }
  private deliver(offset: number, data: Uint8Array): void {
    const fresh = data.subarray(this.next - offset)
    if (offset + data.length <= this.next) return
    this.ready.push(fresh)
    this.next += fresh.length
  }

  /** What is complete and in order, once. */
  take(): Uint8Array[] {
    const { ready } = this
    this.ready = []
    for (const { length } of ready) this.taken += length
    return ready
  }
  /** True once, when all was taken that will ever come. */
  takeEnd(): boolean {
    if (this.isEndTold || this.end === null || this.taken < this.end) return false
    this.isEndTold = true
    return true
  }
  /** A new limit, when the old one comes near. */
  renewGrant(window: number): boolean {
    if (this.end !== null || this.granted - this.taken > window / 2) return false
    this.granted = this.taken + window
    return true
  }
}
